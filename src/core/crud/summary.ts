import { type AnyRecord, readPath } from "@/core/services/records";
import type { GridColumn } from "@/core/services/BaseService";

/** One figure below the list. */
export interface SummaryItem {
  field?: string;
  /** "sum" when missing. */
  operation?: "sum" | "count" | "avg" | "min" | "max";
  /** Taken instead of the member at `field`. */
  value?: (row: AnyRecord) => unknown;
  type?: string;
  decimals?: number;
  locale?: string;
  currency?: string;
  /** Replaces all formatting. */
  formatter?: (value: number) => string;
}

const isEmpty = (value: unknown) => value == null || value === "";

export function summaryValue(item: SummaryItem, rows: readonly AnyRecord[]): number {
  const { field, operation = "sum" } = item;
  if (operation === "count") {
    return field ? rows.filter((row) => !isEmpty(readPath(row, field))).length : rows.length;
  }
  const numbers = rows
    .map((row) => (item.value ? item.value(row) : field ? readPath(row, field) : undefined))
    // Number("") and Number(null) are 0, which would pull an average down.
    .map((value) => (isEmpty(value) ? Number.NaN : Number(value)))
    .filter(Number.isFinite);
  if (numbers.length === 0) return 0;
  if (operation === "min") return numbers.reduce((least, number) => Math.min(least, number));
  if (operation === "max") return numbers.reduce((most, number) => Math.max(most, number));
  const sum = numbers.reduce((total, number) => total + number, 0);
  return operation === "avg" ? sum / numbers.length : sum;
}

export function summaryText(item: SummaryItem, value: number, columns: readonly GridColumn[] = []): string {
  if (item.formatter) return item.formatter(value);
  const type =
    item.type ??
    (item.operation === "count" ? "integer" : columns.find((column) => column.name === item.field)?.type) ??
    "number";
  const number = Number.isFinite(value) ? value : 0;
  const digits = type === "integer" ? 0 : Number.isInteger(item.decimals) ? item.decimals! : 2;
  // As money stands in the cells above: the minus beside the digits.
  const text = number
    .toLocaleString(item.locale || "pt-BR", {
      minimumFractionDigits: digits,
      maximumFractionDigits: digits,
      ...((type === "currency" || type === "money") && { style: "currency", currency: item.currency || "BRL" }),
    })
    .replace(/^-(\D+)/, "$1-");
  return type === "percent" || type === "%" ? `${text}%` : text;
}

/** The summary row: the figures of a column stand in it together, one without a field in the first column. */
export function summaryRow(
  items: readonly SummaryItem[],
  rows: readonly AnyRecord[],
  columns: readonly GridColumn[],
): Record<string, string> {
  const row: Record<string, string> = {};
  for (const item of items) {
    const field = item.field ?? columns[0]?.name ?? "";
    row[field] = [row[field], summaryText(item, summaryValue(item, rows), columns)].filter(Boolean).join(" · ");
  }
  return row;
}
