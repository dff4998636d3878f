import { formatDatetime, type DateValue } from "@/core/format/dates";
import { numberStyle } from "../fields/typedNumber";
import type { GridColumn } from "./types";

/** How a column shows and takes its values. */
interface ColumnFormat {
  display?: string | ((value: unknown) => string);
  edit?: string;
  alignment?: "left" | "center" | "right";
  isNumber?: boolean;
}

const SYNONYMS: Record<string, string> = {
  money: "currency",
  float: "number",
  int: "number",
  integer: "number",
  percent: "%",
};

/** Column of the buttons at the end of each row. */
export const ROW_ACTIONS = "__row_actions__";

export const columnName = (column: Pick<GridColumn, "field" | "name">): string => column.field || column.name || "";
export const columnTitle = (column: Pick<GridColumn, "title" | "caption">): string =>
  column.title ?? column.caption ?? "";

/** The columns as a list; they may come as an object whose values are the entries. */
export function listColumns<Row extends object>(
  columns: readonly GridColumn<Row>[] | Record<string, GridColumn<Row>> | null | undefined,
): GridColumn<Row>[] {
  return Object.values(columns ?? {});
}

export function columnFormat({
  type = "",
  format,
  decimals = 0,
}: Pick<GridColumn, "type" | "format" | "decimals">): ColumnFormat {
  const places = decimals > 2 ? "0".repeat(decimals) : "00";
  switch (SYNONYMS[type] ?? type) {
    case "currency":
      return { display: `R$ #,##0.${places}`, edit: "R$ #,##0.##", alignment: "right", isNumber: true };
    // Unit prices may have fractions of a cent.
    case "unit-price":
      return { display: "R$ #,##0.00##", edit: "R$ #,##0.00##", alignment: "right", isNumber: true };
    case "currency-no-symbol":
    case "%":
      return { display: `#,##0.${places}`, edit: `#,##0.${places}`, alignment: "right", isNumber: true };
    case "number": {
      const display = decimals > 0 ? `#,##0.${"#".repeat(decimals)}` : "decimal";
      return { display, edit: display, alignment: "right", isNumber: true };
    }
    case "datetime":
      return { display: format ?? "dd/MM/yyyy HH:mm:ss" };
    case "date":
      return { display: format ?? "dd/MM/yyyy" };
    default:
      return { display: format };
  }
}

const WITH_SECONDS = 155;
/** Default widths by type: enough for the longest usual value, so that texts get the rest. */
const USUAL_WIDTHS: Record<string, number> = {
  date: 100,
  datetime: 160,
  boolean: 84,
  currency: 130,
  money: 130,
  "unit-price": 120,
  "currency-no-symbol": 110,
  number: 100,
};

/** Width of a column in pixels; nothing for one that shares the remaining width. */
function fixedWidth({ width, type = "", isSized, ...column }: GridColumn): number | undefined {
  const given = width == null || width === "" ? USUAL_WIDTHS[type] : Number.parseFloat(String(width));
  // Timestamps without a format show seconds, and need more width.
  const described = given && type === "datetime" && !column.format ? Math.max(given, WITH_SECONDS) : given;
  if (!described || String(width).endsWith("%")) return undefined;
  return isSized ? described : Math.max(described, captionWidth(columnTitle(column)));
}

/** Horizontal padding of a header cell. */
const CAPTION_SPACE = 18;

const captionWidths = new Map<string, number>();
let pen: CanvasRenderingContext2D | null | undefined;

/** Width of a caption on two lines, or on one if it is a single word. */
function captionWidth(title: string): number {
  const words = title.split(" ");
  const breaks = words
    .slice(1)
    .map((_, index) =>
      Math.max(lineWidth(words.slice(0, index + 1).join(" ")), lineWidth(words.slice(index + 1).join(" "))),
    );
  return Math.min(lineWidth(title), ...breaks);
}

/** Width of the longest word of a caption, so that none is broken. */
const wordWidth = (column: GridColumn): number =>
  column.isSized ? 0 : Math.max(...columnTitle(column).split(" ").map(lineWidth));

/** Width of a text in the fonts of this device. */
function lineWidth(title: string): number {
  if (!title || typeof document === "undefined") return 0;
  const known = captionWidths.get(title);
  if (known !== undefined) return known;
  if (pen === undefined) {
    pen = document.createElement("canvas").getContext("2d");
    if (pen)
      pen.font = `600 13px ${getComputedStyle(document.documentElement).getPropertyValue("--font") || "sans-serif"}`;
  }
  const width = pen ? Math.ceil(pen.measureText(title).width) + CAPTION_SPACE : 0;
  captionWidths.set(title, width);
  return width;
}

export interface ColumnLayout extends ColumnFormat {
  column: GridColumn;
  name: string;
  side: "left" | "center" | "right";
  width?: number;
  minWidth: number;
  takesRest: boolean;
}

/** Width for most names. */
export const NAME_WIDTH = 220;

/** Widths and alignment of the columns. */
export function columnLayouts(columns: readonly GridColumn[], isNarrow: boolean): ColumnLayout[] {
  const shown = columns.filter((column) => column.visible !== false && columnName(column) !== ROW_ACTIONS);
  // If no column takes the remaining width, the widest one does.
  const widest = shown.every(fixedWidth) ? shown.toSorted((a, b) => fixedWidth(b)! - fixedWidth(a)!)[0] : undefined;
  return columns.map((column) => {
    const width = fixedWidth(column);
    const { alignment = "left", ...format } = columnFormat(column);
    return {
      ...format,
      column,
      name: columnName(column),
      side: column.alignment ?? (column.type === "boolean" ? "center" : alignment),
      width,
      // A column that is described narrower than the usual minimum may be that narrow. On a narrow page the list scrolls
      // sideways anyway, so texts keep room to be read.
      minWidth:
        column.minWidth ??
        (width
          ? Math.min(width, isNarrow && column === widest ? NAME_WIDTH : Math.max(80, wordWidth(column)))
          : Math.max(isNarrow ? 140 : 80, wordWidth(column))),
      takesRest: !width || column === widest,
    };
  });
}

const numberFormats = new Map<string, (value: number) => string>();

function numberFormat(pattern: string): (value: number) => string {
  const known = numberFormats.get(pattern);
  if (known) return known;
  const { minDecimals, maxDecimals, grouping, prefix, suffix } = numberStyle(pattern);
  const { format } = new Intl.NumberFormat("pt-BR", {
    useGrouping: grouping,
    minimumFractionDigits: minDecimals,
    maximumFractionDigits: maxDecimals,
  });
  const write = (value: number) => {
    const digits = format(Math.abs(value));
    return `${prefix}${value < 0 && /[1-9]/.test(digits) ? "-" : ""}${digits}${suffix}`;
  };
  numberFormats.set(pattern, write);
  return write;
}

/** Formats a value by a pattern. Invalid dates and numbers stay as they are. */
export function formatValue(value: unknown, format: ColumnFormat["display"]): string {
  if (value == null || value === "") return "";
  if (typeof format === "function") return format(value);
  if (!format) return String(value);
  if (/yy|dd|MM|HH|mm/.test(format)) {
    return formatDatetime(value as DateValue, format.replaceAll("d", "D").replaceAll("y", "Y")) || String(value);
  }
  const number = Number(value);
  return Number.isNaN(number) ? String(value) : numberFormat(format)(number);
}

/** Value at a dotted path, unless a member has the whole path as its name. */
export function valueAt(row: object, path: string): unknown {
  if (path in row) return (row as Record<string, unknown>)[path];
  return path
    .split(".")
    .reduce<unknown>((value, member) => (value as Record<string, unknown> | null | undefined)?.[member], row);
}
