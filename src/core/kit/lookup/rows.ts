import { memberOf } from "../fields/options";
import type { AnyRecord, GridColumn } from "@/core/services/BaseService";

/** A match in the drop-down list: its name, and values that distinguish it from others of that name. */
export interface LookupRow {
  text: string;
  cells: string[];
  record: AnyRecord;
}

export interface LookupColumn {
  name: string;
  caption?: string;
  width?: number | string;
  /** Formats the value, as in the register's own list. */
  calculateCellValue?: GridColumn["calculateCellValue"];
  customizeText?: GridColumn["customizeText"];
}

/** Draws a cell of the register's list: HTML, or nothing for the plain value. */
export type StyleCell = (field: string, record: AnyRecord) => unknown;

type ColumnGiven = string | (Partial<LookupColumn> & { dataField?: string });

/** Text of a record in the field: the given member, else the record's name. */
export const textOf = (record: AnyRecord, fieldName?: string): string =>
  String((fieldName && memberOf(record, fieldName)) || record.nome || record.name || record.descricao || "");

const EXTRA_COLUMNS = 2;
const NAMES = ["nome", "name", "title", "titulo", "descricao"];

/** The given columns; without any, the first plain ones of the register beside the shown text. */
export function columnsOf(
  given: readonly ColumnGiven[] | undefined,
  register: readonly GridColumn[] = [],
  fieldName?: string,
): LookupColumn[] {
  if (given?.length) {
    return given
      .map((column) =>
        typeof column === "string" ? { name: column } : { ...column, name: column.name ?? column.dataField ?? "" },
      )
      .filter(({ name }) => name);
  }
  const own = fieldName ? [fieldName] : ["nome", "name", "descricao"];
  const isPlain = ({ name, type, visible, cellTemplate, template }: GridColumn) =>
    !own.includes(name) &&
    name !== "id" &&
    visible !== false &&
    !cellTemplate &&
    !template &&
    (!type || type === "string" || type === "text");
  // If the field shows a number, the name is the most useful column.
  const isName = ({ name }: GridColumn) => Number(NAMES.includes(name));
  return register
    .filter(isPlain)
    .toSorted((a, b) => isName(b) - isName(a))
    .slice(0, EXTRA_COLUMNS);
}

/** Internal codes such as "DOCUMENT_STATUS_DRAFT", which are not shown. */
const INNER_NAME = /^[A-Z][A-Z\d]*(_[A-Z\d]+)+$/;

const textOfHtml = (html: string) => new DOMParser().parseFromString(html, "text/html").body.textContent.trim();

/** The value as the register's own list shows it. */
function cellText(record: AnyRecord, column: LookupColumn, styleCell?: StyleCell): string {
  const { name, calculateCellValue, customizeText } = column;
  const drawn = styleCell?.(name, record);
  if (typeof drawn === "string") return textOfHtml(drawn);
  const value = calculateCellValue ? calculateCellValue(record) : memberOf(record, name);
  const valueText = String(value ?? "");
  const text = customizeText?.({ value, valueText }) ?? valueText;
  return INNER_NAME.test(text) ? "" : text;
}

export const toRow = (
  record: AnyRecord,
  columns: LookupColumn[],
  fieldName?: string,
  styleCell?: StyleCell,
): LookupRow => ({
  text: textOf(record, fieldName),
  cells: columns.map((column) => cellText(record, column, styleCell)),
  record,
});
