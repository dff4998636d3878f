import { toRaw } from "vue";
import { plainText } from "../fields/options";
import { columnFormat, columnName, formatValue, valueAt } from "./columns";
import type { GridColumn } from "./types";

let created = 0;
const keysOfNewRows = new WeakMap<object, string>();

/** The key of a row; for an unsaved row without one, a generated key. */
export function rowKey(row: object, keyField: string): string {
  const key = valueAt(row, keyField);
  if (key != null && key !== "") return String(key);
  const own = toRaw(row);
  if (!keysOfNewRows.has(own)) keysOfNewRows.set(own, `new-${++created}`);
  return keysOfNewRows.get(own)!;
}

/** Sets the key of a row that has none in its members. */
export const setRowKey = (row: object, key: string) => void keysOfNewRows.set(row, key);

/** Removes duplicates: a record that moved while the list was loaded page by page comes twice. */
export function uniqueRows<Row extends object>(rows: readonly Row[] | null | undefined, keyField: string): Row[] {
  const seen = new Set<string>();
  return [...(rows ?? [])].filter((row) => row && seen.size < seen.add(rowKey(row, keyField)).size);
}

export const cellValue = (row: object, column: GridColumn): unknown =>
  column.calculateCellValue ? column.calculateCellValue(row) : valueAt(row, columnName(column));

/** The text that the cell shows. */
export function shownText(row: object, column: GridColumn): string {
  const value = cellValue(row, column);
  const valueText = formatValue(value, columnFormat(column).display);
  return column.customizeText?.({ value, valueText }) ?? valueText;
}

const cellText = (row: object, column: GridColumn) => plainText(shownText(row, column));

/** Rows whose shown texts hold the searched words anywhere, and each filter text in its own column. */
export function filterRows<Row extends object>(
  rows: Row[],
  columns: readonly GridColumn[],
  filters: Readonly<Record<string, string>>,
  search = "",
): Row[] {
  const words = plainText(search).split(/\s+/).filter(Boolean);
  const active = columns.filter((column) => filters[columnName(column)]?.trim());
  if (!words.length && !active.length) return rows;
  return rows.filter((row) => {
    if (!active.every((column) => cellText(row, column).includes(plainText(filters[columnName(column)].trim()))))
      return false;
    if (!words.length) return true;
    const text = columns.map((column) => cellText(row, column)).join("\n");
    return words.every((word) => text.includes(word));
  });
}

const collator = new Intl.Collator("pt-BR", { numeric: true, sensitivity: "base" });

/** Compares two cell values: numbers by size, texts by Brazilian collation, empty ones first. */
export function compareValues(a: unknown, b: unknown): number {
  const [left, right] = [a ?? "", b ?? ""];
  if (typeof left === "number" && typeof right === "number") return left - right;
  return collator.compare(String(left), String(right));
}
