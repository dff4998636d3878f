/**
 * What a record's fields are called and how people read them, each said once. Lists, filters, files and the history take
 * it from here, and forms may: `:caption="tagFields.name.caption"`. Plain data, for client and gateway:
 *
 *     export const tagFields = { name: { caption: "Nome" }, … } satisfies Fields<TagJson>;
 */
import { formatDatetime } from "../format/dates.ts";

export interface Field {
  caption: string;
  /** Missing: a text. "number" is whole unless it has `decimals`. */
  type?: "number" | "currency" | "%" | "date" | "datetime" | "boolean";
  decimals?: number;
  /** The coded values with their words. */
  options?: readonly { readonly value: string; readonly label: string }[];
  /** How people read a text, such as a CPF with its points. */
  show?: (value: string) => string;
  /** The register from which filters choose: a screen's name and the member that names its records. */
  lookup?: { readonly screen: string; readonly name: string; readonly filter?: Record<string, string> };
}

type Own<Record> = keyof Record & string;

type Inner<Key extends string, Value> = Value extends readonly (infer Item)[]
  ? Item extends object
    ? `${Key}[*].${Own<Item>}`
    : never
  : Value extends object
    ? string extends keyof Value
      ? never
      : `${Key}.${Own<Value>}`
    : never;

/** Members of a record and of what it holds: "name", "cliente.limiteCredito", "address[*].city". */
export type FieldPath<Record> =
  Own<Record> | { [Key in Own<Record>]-?: Inner<Key, NonNullable<Record[Key]>> }[Own<Record>];

/** Under it a table names its message in the schema, `[OF]: "bomba.Bomba"`; forms then know the lengths from there. */
export const OF = Symbol("of");

export type Fields<Record> = { readonly [Path in FieldPath<Record>]?: Field } & { readonly [OF]?: string };

export type FieldTable = Readonly<Record<string, Field>>;

/** For some fields of a table, what a place says about them itself. Their order is the order there. */
export type Chosen<Table extends FieldTable, Own> = { readonly [Path in keyof Table]?: Own };

export const chosenFields = <Table extends FieldTable, Own extends object>(
  fields: Table,
  chosen: Chosen<Table, Own>,
): [path: string, field: Field, own: Own][] =>
  Object.entries(chosen as Record<string, Own>).map(([path, own]) => [path, fields[path]!, own]);

/** The member at a path; of a list, its first row's. */
export const valueAt = (record: object, path: string): unknown =>
  path.split(".").reduce<unknown>((value, part) => {
    const member = (value as Record<string, unknown> | null | undefined)?.[part.replace("[*]", "")];
    return part.endsWith("[*]") ? (member as unknown[] | undefined)?.[0] : member;
  }, record);

/** The words for a coded value; the value itself where the field has none for it. */
export const labelOf = ({ options }: Field, value: unknown): string =>
  options?.find((option) => option.value === String(value))?.label ?? String(value ?? "");

/** A value as people read it. */
export function showField(field: Field, value: unknown): string {
  if (value == null || value === "") return "";
  if (field.options) return (Array.isArray(value) ? value : [value]).map((one) => labelOf(field, one)).join(", ");
  if (field.show) return field.show(String(value));
  const digits = (decimals: number) => ({ minimumFractionDigits: decimals, maximumFractionDigits: decimals });
  switch (field.type) {
    case "boolean":
      return value === true || value === "true" ? "Sim" : "Não";
    case "date":
      return formatDatetime(value as string, "DD/MM/YYYY");
    case "datetime":
      return formatDatetime(value as string, "DD/MM/YYYY HH:mm");
    case "currency":
      return `R$ ${Number(value).toLocaleString("pt-BR", digits(field.decimals ?? 2))}`;
    case "%":
      return `${Number(value).toLocaleString("pt-BR", digits(field.decimals ?? 2))}%`;
    case "number":
      return Number(value).toLocaleString("pt-BR", digits(field.decimals ?? 0));
    default:
      return String(value);
  }
}

/** Captions and coded values as the history of a record asks for them: by the member's own name. */
export function historyTextsOf(fields: FieldTable): Record<string, string> {
  const texts: Record<string, string> = {};
  // A member of the record itself comes before one of the same name inside it.
  const inOrder = Object.entries(fields).sort(([one], [other]) => other.split(".").length - one.split(".").length);
  for (const [path, { caption, options = [] }] of inOrder) {
    for (const { value, label } of options) texts[value] = label;
    texts[path.split(".").at(-1)!] = caption;
  }
  return texts;
}
