/** A record as the register screen sees it: any message, of which it needs the `id` alone. */
export type CrudRecord = object;

export interface Identified {
  id?: string | number | null;
}

/** The identifier as text; empty for a record that was never saved. */
export const idOf = (record: CrudRecord | null | undefined): string => {
  const id = (record as Identified | null | undefined)?.id;
  return id == null ? "" : String(id);
};

/** The member at a path such as "pessoa.nome". A member whose own name holds dots wins. */
export function memberAt(record: CrudRecord | null | undefined, path: string): unknown {
  if (record == null) return undefined;
  if (Object.hasOwn(record, path)) return (record as Record<string, unknown>)[path];
  let value: unknown = record;
  for (const member of path.split(".")) {
    if (value == null || typeof value !== "object") return undefined;
    value = (value as Record<string, unknown>)[member];
  }
  return value;
}
