import { columnFormat, columnName, columnTitle, formatValue, valueAt } from "@/core/kit/grid/columns";
import { columnPriority, linkColumn } from "./columnPriority";
import type { AnyRecord, GridColumn } from "./service";

const MOST_LINES = 3;

interface CardColumns {
  title?: GridColumn;
  /** A column with an amount, shown at the right of the title. */
  amount?: GridColumn;
  others: GridColumn[];
}

/** The columns of a phone's card: the one that names the record, an amount, and a few more. */
export function cardColumns(columns: readonly GridColumn[]): CardColumns {
  const shown = columns.filter(({ visible }) => visible !== false);
  const title = shown.find(({ onCard }) => onCard === "title") ?? shown.find(({ name }) => name === linkColumn(shown));
  const amounts = shown.filter(
    (column) => column !== title && ["currency", "money", "unit-price"].includes(column.type ?? ""),
  );
  // Prefer the amount of the record itself to one derived from it, such as a balance or the rest of a debt.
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

/** Title of a card; without a value it says what is missing: "Sem número". */
export const cardTitle = (column: GridColumn, row: AnyRecord): string =>
  cardText(column, row) || `Sem ${columnTitle(column).toLowerCase()}`;

/** The value of a column as text. Of yes/no columns that show a mark, only "yes" is shown. */
export function cardText(column: GridColumn, row: AnyRecord): string {
  const value = column.calculateCellValue ? column.calculateCellValue(row) : valueAt(row, columnName(column));
  if (column.type === "boolean") return value === true ? columnTitle(column) : "";
  const valueText = formatValue(value, columnFormat(column).display);
  return column.customizeText?.({ value, valueText }) ?? valueText;
}

/** The caption before a text, for places where nothing else tells what a plain number counts or what "Não" denies. */
export function captionBefore(column: GridColumn, text: string): string {
  const title = columnTitle(column);
  return title && /^((R\$\s)?-?[\d.,]+|Sim|Não)$/.test(text) ? `${title}: ` : "";
}

export function captionedText(column: GridColumn, row: AnyRecord): string {
  const text = cardText(column, row);
  return captionBefore(column, text) + text;
}
