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
}

type ColumnGiven = string | (Partial<LookupColumn> & { dataField?: string });

/** The member that the field shows: the one asked for, else the record's name. */
export const textOf = (record: AnyRecord, fieldName?: string): string =>
  String((fieldName && memberOf(record, fieldName)) || record.nome || record.name || record.descricao || "");

const EXTRA_COLUMNS = 2;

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
  return register.filter(isPlain).slice(0, EXTRA_COLUMNS);
}

export const toRow = (record: AnyRecord, columns: LookupColumn[], fieldName?: string): LookupRow => ({
  text: textOf(record, fieldName),
  cells: columns.map(({ name, calculateCellValue }) =>
    String((calculateCellValue ? calculateCellValue(record) : memberOf(record, name)) ?? ""),
  ),
  record,
});
