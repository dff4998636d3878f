import { formatCep, formatDocument, formatPhone } from "@/core/format/text";

/** One field of a change set. */
export interface FieldChange {
  field: string;
  old?: unknown;
  new?: unknown;
}

export interface ChangeSet {
  changes?: FieldChange[] | null;
}

type ChangeKind = "changed" | "added" | "removed";

export const changesOf = (set: ChangeSet | null | undefined): FieldChange[] =>
  Array.isArray(set?.changes) ? set.changes : [];

/** Whether a field was added, changed or removed. An empty text is a value, so an emptied field counts as changed. */
export function kindOf(change: FieldChange): ChangeKind {
  if (change.old == null && change.new != null) return "added";
  return change.old != null && change.new == null ? "removed" : "changed";
}

export function changeText(value: unknown): string {
  if (value == null || value === "") return "-";
  if (typeof value === "boolean") return value ? "Sim" : "Não";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

type Members = Record<string, unknown>;

const isObject = (value: unknown): value is Members => typeof value === "object" && value !== null;
/** Whether a value is empty or a default, such as 0 or an empty object. */
const isBlank = (value: unknown) => !value || (isObject(value) && Object.keys(value).length === 0);
const nameOf = (row: unknown) => (isObject(row) ? (row.name ?? row.nome ?? row.value ?? row.descricao) : undefined);

/** A list of plain values, or of tags, as texts; nothing for any other list. */
function textsOf(value: unknown): unknown[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  const texts = value.map((row) => (isObject(row) ? row.value : row));
  return texts.every((text) => text != null && !isObject(text)) ? texts : undefined;
}

/** The members of an object, or the rows of a list by their ids, so that moved rows are still compared with themselves. */
function membersOf(value: unknown): Members {
  if (!Array.isArray(value)) return isObject(value) ? value : {};
  return Object.fromEntries(value.map((row, index) => [isObject(row) && row.id ? `id ${row.id}` : String(index), row]));
}

/** Whether the field is an id beside which the name has changed too; the id is left out then. */
const isNamed = (field: string, fields: readonly string[]) => {
  const stem = /^(.+)Id$/.exec(field)?.[1];
  return (
    field === "id" || (stem !== undefined && fields.some((other) => other === `${stem}Nome` || other === `${stem}Name`))
  );
};

const written: [RegExp, (text: string) => string][] = [
  [/^cpfCnpj$/i, formatDocument],
  [/^(zipCode|cep|endCep)$/i, formatCep],
  [/^(phone|telefone|celular|whatsapp)$/i, formatPhone],
];
/** Formats documents, phone numbers and the like as forms do. */
function asWritten(field: string, value: unknown): unknown {
  const format = typeof value === "string" && written.find(([names]) => names.test(field))?.[1];
  return format ? format(value as string) : value;
}

/**
 * Changes as people read them: what changed inside lists and parts of the record stands by itself, under its captions. A
 * field without a caption is the system's own, and left out.
 */
export function explainChanges(
  changes: readonly FieldChange[],
  captionOf: (field: string) => string,
  place: string[] = [],
): FieldChange[] {
  const fields = changes.map(({ field }) => field);
  return changes.flatMap(({ field, old, new: next }): FieldChange[] => {
    if (isNamed(field, fields) || field === "createdAt" || field === "updatedAt") return [];
    if ((old == null && isBlank(next)) || JSON.stringify(old) === JSON.stringify(next)) return [];
    const [oldTexts, newTexts] = [textsOf(old), textsOf(next)];
    const isRow = /^(\d+|id .*)$/.test(field);
    const position = Number(field) + 1 || "";
    const caption = isRow ? String(nameOf(next) ?? nameOf(old) ?? position) : captionOf(field);
    if (field && !isRow && !caption) return [];
    const path = [...place, caption];
    const isLeaf = oldTexts || newTexts || (!isObject(old) && !isObject(next));
    if (isLeaf)
      return [
        {
          field: path.filter(Boolean).join(" › "),
          old: oldTexts ?? asWritten(field, old),
          new: newTexts ?? asWritten(field, next),
        },
      ];
    const [before, after] = [membersOf(old), membersOf(next)];
    const inner = [...new Set([...Object.keys(before), ...Object.keys(after)])].map((key) => ({
      field: key,
      old: before[key],
      new: after[key],
    }));
    return explainChanges(inner, captionOf, path);
  });
}
