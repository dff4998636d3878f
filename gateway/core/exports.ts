/** Files that registers hand out: a table as CSV or as a workbook, or whole records as JSON. */
import type { ExportFormatJson, ExportResultJson } from "#schema/exports/exports_pb.js";
import type { TableColumn } from "../../src/core/fields/table.ts";
import { type Cell, writeCsv } from "../../src/core/format/csv.ts";
import { type SheetCell, WORKBOOK_TYPE, writeSheet } from "../../src/core/format/workbook.ts";

interface ExportTable<Row extends object> {
  /** Name of the file without its ending, and of the sheet. */
  name: string;
  columns: readonly TableColumn<Row>[];
  records: readonly Row[];
  /** Records for JSON, in place of the table's rows. */
  whole?: readonly object[];
}

const today = () => new Date().toLocaleDateString("sv-SE");

const decimalsOf = (value: Cell): number =>
  typeof value === "number" ? (String(value).split(".")[1] ?? "").length : 0;

/** Writes the records into a file; all exports use it. */
export function exportTable<Row extends object>(
  format: ExportFormatJson | undefined,
  table: ExportTable<Row>,
): ExportResultJson {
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
    // All numbers of a column have the same decimals, as people write them below each other.
    const decimals = captions
      .map((_, index) => rows.reduce((most, row) => Math.max(most, decimalsOf(row[index])), 0))
      .map((most) => (most ? Math.max(2, most) : undefined));
    const sheetCell = (value: Cell, index: number): SheetCell =>
      typeof value === "number" ? { number: value, decimals: decimals[index] } : { text: value };
    const lines = [
      { cells: captions.map(sheetCell), bold: true },
      ...rows.map((row) => ({ cells: row.map(sheetCell) })),
    ];
    return file("xlsx", WORKBOOK_TYPE, writeSheet({ name, lines, fixedLines: 1 }));
  }
  return file("csv", "text/csv", writeCsv([captions, ...rows]));
}
