import { type AnyRecord, readPath } from "@/core/services/records";
import type { GridColumn } from "@/core/services/BaseService";
import { formataDinheiro } from "@/core/format/numbers";
import { LOCAL } from "@/core/money/currencies";
import { fromCents, toCents } from "@/core/money/money";

/** A total or another figure below the list. */
export interface SummaryItem {
  field?: string;
  /** How the values are summarised; "sum" when missing. */
  operation?: "sum" | "count" | "avg" | "min" | "max";
  /** Reads the value from the row, instead of the member at `field`. */
  value?: (row: AnyRecord) => unknown;
  type?: string;
  decimals?: number;
  locale?: string;
  currency?: string;
  /** Formats the figure, instead of the column's format. */
  formatter?: (value: number) => string;
  /** Makes the whole text from the rows, such as amounts in several currencies. */
  text?: (rows: readonly AnyRecord[]) => string;
  /** People pay by this figure: the list loads the rest of its rows for it, unless there are very many. */
  ofAll?: boolean;
}

/** Whether a row counts: not if it was cancelled or replaced, or is a note that the authority has not accepted. */
const counts = ({ situacao, status }: AnyRecord) =>
  !/CANCEL|DENEGAD|INUTILIZAD|SUBSTITU|MESCLA|DIGITADA|REJEITADA|INCONSISTENTE|PROCESSANDO/.test(
    String(situacao ?? status ?? ""),
  );

/** The sum of an amount, each currency by itself: "R$ 350,90 + $ 10,00". */
export const moneySum = (field: string, currencyField = "tipoMoeda"): SummaryItem => ({
  field,
  text(rows) {
    const sums = new Map<string, number>();
    for (const row of rows) {
      const cents = counts(row) ? toCents(readPath(row, field) as number) : 0;
      const currency = String(row[currencyField] || LOCAL);
      if (cents) sums.set(currency, (sums.get(currency) ?? 0) + cents);
    }
    return [...sums].map(([currency, cents]) => formataDinheiro(fromCents(cents), currency)).join(" + ");
  },
});

/** How many rows the figures cover. */
function coverage(rows: readonly AnyRecord[], isAll: boolean): string {
  if (!isAll) return `Soma das ${rows.length.toLocaleString("pt-BR")} primeiras linhas`;
  const left = rows.filter(counts).length;
  return `Soma de ${left} ${left === 1 ? "linha" : "linhas"}`;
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
  // Put the minus beside the digits, as in the cells above.
  const text = number
    .toLocaleString(item.locale || "pt-BR", {
      minimumFractionDigits: digits,
      maximumFractionDigits: digits,
      ...((type === "currency" || type === "money") && { style: "currency", currency: item.currency || "BRL" }),
    })
    .replace(/^-(\D+)/, "$1-");
  return type === "percent" || type === "%" ? `${text}%` : text;
}

/** The summary row. Figures without a field of their own are in the first column. */
export function summaryRow(
  items: readonly SummaryItem[],
  rows: readonly AnyRecord[],
  columns: readonly GridColumn[],
  isAll = true,
): Record<string, string> {
  const row: Record<string, string> = {};
  for (const item of items) {
    const field = item.field ?? columns[0]?.name ?? "";
    const text = item.text ? item.text(rows) : summaryText(item, summaryValue(item, rows), columns);
    row[field] = [row[field], text].filter(Boolean).join(" · ");
  }
  const roomy = columns.find(({ name, width }) => width === "*" && !(name in row));
  if (roomy && rows.length > 0 && items.some(({ text }) => text)) row[roomy.name] = coverage(rows, isAll);
  return row;
}
