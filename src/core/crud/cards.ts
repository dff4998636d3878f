import { columnFormat, columnName, columnTitle, formatValue, valueAt } from "@/core/kit/grid/columns";
import { columnPriority, linkColumn } from "./columnPriority";
import type { AnyRecord, GridColumn } from "./service";

const MOST_LINES = 3;

interface CardColumns {
  title?: GridColumn;
  /** An amount, which stands at the right of the title. */
  amount?: GridColumn;
  others: GridColumn[];
}

/** What of a row a phone shows: the column that names it, an amount, and a few more in their order. */
export function cardColumns(columns: readonly GridColumn[]): CardColumns {
  const shown = columns.filter(({ visible }) => visible !== false);
  const title = shown.find(({ name }) => name === linkColumn(shown));
  const amounts = shown.filter((column) => column !== title && (column.type === "currency" || column.type === "money"));
  // What a row is about comes before what follows from it, such as a balance or what is still owed.
  const amount =
    amounts.find(({ onCard }) => onCard) ??
    amounts.find((column) => /^(valor|total)$/i.test(columnTitle(column))) ??
    amounts.find((column) => /total$/i.test(columnTitle(column))) ??
    amounts.at(-1);
  const others = shown.filter((column) => column !== title && column !== amount && columnPriority(column) < 999);
  const named = others.filter(({ onCard }) => onCard);
  return {
    title,
    amount,
    others: [...others.filter(({ onCard }) => !onCard).slice(0, Math.max(0, MOST_LINES - named.length)), ...named],
  };
}

/** What names the row, or what is missing of it: "Sem número". */
export const cardTitle = (column: GridColumn, row: AnyRecord): string =>
  cardText(column, row) || `Sem ${columnTitle(column).toLowerCase()}`;

/** The value of a column as text. A mark for "yes" says what is so; a "no" says nothing. */
export function cardText(column: GridColumn, row: AnyRecord): string {
  const value = column.calculateCellValue ? column.calculateCellValue(row) : valueAt(row, columnName(column));
  if (column.type === "boolean") return value === true ? columnTitle(column) : "";
  const valueText = formatValue(value, columnFormat(column).display);
  return column.customizeText?.({ value, valueText }) ?? valueText;
}

/** A column's text with its caption, for places where nothing else tells what a plain number counts or what "Não" denies. */
export function captionedText(column: GridColumn, row: AnyRecord): string {
  const text = cardText(column, row);
  const title = columnTitle(column);
  return title && /^((R\$\s)?-?[\d.,]+|Sim|Não)$/.test(text) ? `${title}: ${text}` : text;
}
