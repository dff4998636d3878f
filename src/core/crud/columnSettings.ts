import type { GridColumn } from "@/core/services/BaseService";

/** Place, width and visibility of a column, as the user has chosen them. */
export interface ColumnChoice {
  field: string;
  visible?: boolean;
  position?: number;
  width?: number;
}

const LAST = 999;

/** The columns in the user's order, hidden and sized as the user left them. Columns added since then come last. */
export function arrangeColumns<Column extends GridColumn>(
  columns: readonly Column[],
  choices: readonly ColumnChoice[] = [],
): Column[] {
  if (choices.length === 0) return [...columns];
  const choice = new Map(choices.map((entry) => [entry.field, entry]));
  const placeOf = (column: Column) => choice.get(column.name)?.position ?? LAST;
  return columns
    .map((column) => {
      const own = choice.get(column.name);
      return own
        ? { ...column, visible: own.visible ?? column.visible, ...(own.width && { width: own.width, isSized: true }) }
        : column;
    })
    .toSorted((a, b) => placeOf(a) - placeOf(b));
}

/** Moves an entry of the list to another place. */
export function moveEntry<Entry>(list: readonly Entry[], from: number, to: number): Entry[] {
  const moved = list.toSpliced(from, 1);
  return moved.toSpliced(Math.max(0, Math.min(to, moved.length)), 0, list[from]);
}
