import { lengths } from "#schema/lengths.ts";
import { OF, type FieldTable } from "./fields";

/** How long a text may be, as the schema says; nothing where the table doesn't name its message. */
export const lengthOf = (table: FieldTable, name: string): number | undefined =>
  lengths[(table as { readonly [OF]?: string })[OF] ?? ""]?.[name];
