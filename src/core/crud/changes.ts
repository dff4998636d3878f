/** One field of a change set. */
export interface FieldChange {
  field: string;
  old?: unknown;
  new?: unknown;
}

export interface ChangeSet {
  changes?: FieldChange[] | null;
}

export type ChangeKind = "changed" | "added" | "removed";

export const changesOf = (set: ChangeSet | null | undefined): FieldChange[] => (Array.isArray(set?.changes) ? set.changes : []);

/** An empty text is a value: what was emptied is changed, not removed. */
export function kindOf(change: FieldChange): ChangeKind {
  if (change.old == null && change.new != null) return "added";
  return change.old != null && change.new == null ? "removed" : "changed";
}

export function changeText(value: unknown): string {
  if (value == null || value === "") return "-";
  if (typeof value === "boolean") return value ? "Sim" : "Não";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}
