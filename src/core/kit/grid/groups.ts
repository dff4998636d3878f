import { columnTitle } from "./columns";
import { cellValue, compareValues, setRowKey, shownText } from "./rows";
import type { GridColumn } from "./types";

/** The header line of a group of rows. */
export class GroupRow {
  readonly groupKey: string;
  readonly level: number;
  readonly caption: string;
  readonly isFolded: boolean;

  constructor(groupKey: string, level: number, caption: string, isFolded: boolean) {
    this.groupKey = groupKey;
    this.level = level;
    this.caption = caption;
    this.isFolded = isFolded;
    setRowKey(this, groupKey);
  }
}

/** The columns whose values group the rows, the outermost first. */
export function groupingColumns(columns: readonly GridColumn[]): GridColumn[] {
  return columns
    .filter(({ groupIndex, allowGrouping }) => groupIndex != null && groupIndex >= 0 && allowGrouping !== false)
    .toSorted((a, b) => a.groupIndex! - b.groupIndex!);
}

export interface Grouping<Row extends object> {
  /** All rows with their group headers; also folded ones, so that they stay selected. */
  rows: (Row | GroupRow)[];
  /** Sort position of each visible row. Rows of a group share one, and are sorted among themselves. */
  places: Map<object, number>;
}

function groupText(row: object, column: GridColumn): string {
  if (column.type === "boolean") return String(cellValue(row, column)) === "true" ? "Sim" : "Não";
  return shownText(row, column) || "não informado";
}

/** Groups rows whose texts in a column are equal; the groups are sorted by value. */
export function groupRows<Row extends object>(
  rows: readonly Row[],
  by: readonly GridColumn[],
  folded: ReadonlySet<string>,
): Grouping<Row> {
  const grouping: Grouping<Row> = { rows: [], places: new Map() };
  const { places } = grouping;

  function add(members: readonly Row[], path: readonly string[], isHidden: boolean) {
    const column = by[path.length];
    if (!column) {
      const place = places.size;
      for (const row of members) {
        grouping.rows.push(row);
        if (!isHidden) places.set(row, place);
      }
      return;
    }
    const groups = new Map<string, Row[]>();
    for (const row of members) {
      const text = groupText(row, column);
      const group = groups.get(text);
      if (group) group.push(row);
      else groups.set(text, [row]);
    }
    const valueOf = ([, [first]]: [string, Row[]]) => cellValue(first!, column);
    for (const [text, group] of [...groups].toSorted((a, b) => compareValues(valueOf(a), valueOf(b)))) {
      const inner = [...path, text];
      const key = `group-${JSON.stringify(inner)}`;
      const isFolded = folded.has(key);
      const line = new GroupRow(key, path.length, `${columnTitle(column)}: ${text} (${group.length})`, isFolded);
      grouping.rows.push(line);
      if (!isHidden) places.set(line, places.size);
      add(group, inner, isHidden || isFolded);
    }
  }
  add(rows, [], false);
  return grouping;
}
