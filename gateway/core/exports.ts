/** Files that registers hand out: a table as CSV or as a workbook, or whole records as JSON. */
import type { ExportFormatJson, ExportResultJson } from "#schema/exports/exports_pb.js";
import type { TableColumn } from "../../src/core/fields/table.ts";
import { type Cell, writeCsv } from "../../src/core/format/csv.ts";
import { type SheetCell, WORKBOOK_TYPE, writeSheet } from "../../src/core/format/workbook.ts";

export interface ExportTable<Row extends object> {
  /** Name of the file without its ending, and of the sheet. */
  name: string;
  columns: readonly TableColumn<Row>[];
  records: readonly Row[];
  /** What JSON holds instead of the records. */
  whole?: readonly object[];
}

const today = () => new Date().toLocaleDateString("sv-SE");

function sheetCell(value: Cell): SheetCell {
  if (typeof value !== "number") return { text: value };
  const { length } = String(value).split(".")[1] ?? "";
  return { number: value, decimals: length && Math.max(2, length) };
}

/** The records as a file; all exports answer it. */
export function exportTable<Row extends object>(format: ExportFormatJson | undefined, table: ExportTable<Row>): ExportResultJson {
  const { name, columns, records, whole = records } = table;
  const file = (ending: string, contentType: string, content: string | Uint8Array): ExportResultJson => ({
    fileName: `${name.toLowerCase()}-${today()}.${ending}`,
    contentType,
    fileContent: Buffer.from(content as string).toString("base64"),
  });
  if (format === "EXPORT_FORMAT_JSON") return file("json", "application/json", JSON.stringify(whole, null, 1));
  const captions = columns.map(({ caption }) => caption);
  const rows = records.map((record) => columns.map(({ read }) => read(record)));
  if (format === "EXPORT_FORMAT_XLSX") {
    const lines = [{ cells: captions.map(sheetCell), bold: true }, ...rows.map((row) => ({ cells: row.map(sheetCell) }))];
    return file("xlsx", WORKBOOK_TYPE, writeSheet({ name, lines, fixedLines: 1 }));
  }
  return file("csv", "text/csv", writeCsv([captions, ...rows]));
}
