/**
 * Captions, types and formats of a record's fields, defined once for lists, filters, files and the history, and for forms:
 * `:caption="tagFields.name.caption"`. Plain data for client and gateway: `export const tagFields = { name: { caption: "Nome" }, … } satisfies
 * Fields<TagJson>;`
 */
import { formatDatetime } from "../format/dates.ts";
import { unitPriceText } from "../format/numbers.ts";

export interface Field {
  caption: string;
  /** Type of the value; a text when missing. "number" is whole unless it has `decimals`; a "unit-price" has two to four. */
  type?: "number" | "currency" | "unit-price" | "%" | "date" | "datetime" | "boolean";
  decimals?: number;
  /** Coded values with their captions. */
  options?: readonly { readonly value: string; readonly label: string }[];
  /** Formats a text for people, such as a CPF with its punctuation. */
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

/** Key for the message of a table in the schema, `[OF]: "bomba.Bomba"`, from which forms take the lengths of texts. */
export const OF = Symbol("of");

export type Fields<Record> = { readonly [Path in FieldPath<Record>]?: Field } & { readonly [OF]?: string };

export type FieldTable = Readonly<Record<string, Field>>;

/** Some fields of a table, in this order, each with settings of the place that uses it. */
export type Chosen<Table extends FieldTable, Own> = { readonly [Path in keyof Table]?: Own };

export const chosenFields = <Table extends FieldTable, Own extends object>(
  fields: Table,
  chosen: Chosen<Table, Own>,
): [path: string, field: Field, own: Own][] =>
  Object.entries(chosen as Record<string, Own>).map(([path, own]) => [path, fields[path]!, own]);

/** The member at a path; for a list, that of its first row. */
export const valueAt = (record: object, path: string): unknown =>
  path.split(".").reduce<unknown>((value, part) => {
    const member = (value as Record<string, unknown> | null | undefined)?.[part.replace("[*]", "")];
    return part.endsWith("[*]") ? (member as unknown[] | undefined)?.[0] : member;
  }, record);

/** The caption of a coded value, or the value itself if there is none. */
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
    case "unit-price":
      return unitPriceText(value);
    case "%":
      return `${Number(value).toLocaleString("pt-BR", digits(field.decimals ?? 2))}%`;
    case "number":
      return Number(value).toLocaleString("pt-BR", digits(field.decimals ?? 0));
    default:
      return String(value);
  }
}

/** Captions and coded values for the history of a record, by the names of the members. */
export function historyTextsOf(fields: FieldTable): Record<string, string> {
  const texts: Record<string, string> = {};
  // If a nested member has the same name as one of the record itself, the record's own counts.
  const inOrder = Object.entries(fields).sort(([one], [other]) => other.split(".").length - one.split(".").length);
  for (const [path, { caption, options = [] }] of inOrder) {
    for (const { value, label } of options) texts[value] = label;
    texts[path.split(".").at(-1)!] = caption;
  }
  return texts;
}
