import { memberOf } from "../fields/options";
import type { AnyRecord, GridColumn } from "@/core/services/BaseService";

/** A found record in the drop-down list: the text that the field takes, and what tells it from others of that name. */
export interface LookupRow {
  text: string;
  cells: string[];
  record: AnyRecord;
}

export interface LookupColumn {
  name: string;
  caption?: string;
  width?: number | string;
  /** How the register's own list writes the value. */
  calculateCellValue?: GridColumn["calculateCellValue"];
  customizeText?: GridColumn["customizeText"];
}

/** How the register's list draws a cell: HTML, or nothing where the value stands as it is. */
export type StyleCell = (field: string, record: AnyRecord) => unknown;

type ColumnGiven = string | (Partial<LookupColumn> & { dataField?: string });

/** The member that the field shows: the one asked for, else the record's name. */
export const textOf = (record: AnyRecord, fieldName?: string): string =>
  String((fieldName && memberOf(record, fieldName)) || record.nome || record.name || record.descricao || "");

const EXTRA_COLUMNS = 2;
const NAMES = ["nome", "name", "title", "titulo", "descricao"];

/** The columns asked for; without any, the first plain columns of the register beside the shown text. */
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
  // Beside a number, the name tells more than anything else.
  const isName = ({ name }: GridColumn) => Number(NAMES.includes(name));
  return register
    .filter(isPlain)
    .toSorted((a, b) => isName(b) - isName(a))
    .slice(0, EXTRA_COLUMNS);
}

/** "DOCUMENT_STATUS_DRAFT" and the like: what the system calls a choice, and no list shows. */
const INNER_NAME = /^[A-Z][A-Z\d]*(_[A-Z\d]+)+$/;

const textOfHtml = (html: string) => new DOMParser().parseFromString(html, "text/html").body.textContent.trim();

/** The value as the register's own list writes it. */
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
