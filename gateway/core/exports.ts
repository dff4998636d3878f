/** Files that registers hand out: a table as CSV or as a workbook, or whole records as JSON. */
import { strToU8, zipSync } from "fflate";
import type { ExportFormatJson, ExportResultJson } from "#schema/exports/exports_pb.js";
import { escapeHtml } from "./pages.ts";

export type Cell = string | number | undefined;

export interface ExportTable {
  /** Name of the file without its ending, and of the sheet. */
  name: string;
  captions: string[];
  rows: Cell[][];
  /** What JSON holds instead of the rows. */
  records: readonly object[];
}

const today = () => new Date().toLocaleDateString("sv-SE");

/** A text that a spreadsheet would run as a formula gets a quote in front. */
const harmless = (text: string) => (/^[=+\-@\t\r]/.test(text) ? `'${text}` : text);

function csvCell(value: Cell): string {
  if (typeof value === "number") return String(value).replace(".", ",");
  const text = harmless(value ?? "");
  return /[;"\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** As spreadsheets of this country read it: semicolons, decimal commas, and a mark that says UTF-8. */
export const writeCsv = (lines: readonly Cell[][]): string => `\uFEFF${lines.map((line) => line.map(csvCell).join(";")).join("\r\n")}\r\n`;

// Characters that XML cannot hold.
const clean = (text: string) => escapeHtml(text.replace(/[\x00-\x08\x0b\x0c\x0e-\x1f]/g, ""));

const sheetCell = (value: Cell, style = "") => {
  if (value === undefined || value === "") return `<c${style}/>`;
  if (typeof value === "number") return `<c${style}><v>${value}</v></c>`;
  return `<c t="inlineStr"${style}><is><t xml:space="preserve">${clean(value)}</t></is></c>`;
};

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const RELATIONS = "http://schemas.openxmlformats.org/package/2006/relationships";
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";

/** A workbook of one sheet, with the captions in bold and always in view. Texts stay texts: a CPF keeps its zeros. */
function writeWorkbook({ name, captions, rows }: ExportTable): Uint8Array {
  const widths = captions.map((caption, column) =>
    Math.min(60, Math.max(caption.length, ...rows.slice(0, 200).map((row) => String(row[column] ?? "").length)) + 2),
  );
  const columns = widths.map((width, index) => `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1"/>`);
  const lines = [captions.map((caption) => sheetCell(caption, ' s="1"')), ...rows.map((row) => row.map((value) => sheetCell(value)))];
  const files = {
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${TYPE}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPE}.worksheet+xml"/><Override PartName="/xl/styles.xml" ContentType="${TYPE}.styles+xml"/></Types>`,
    "_rels/.rels": `<Relationships xmlns="${RELATIONS}"><Relationship Id="r1" Type="${OFFICE}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
    "xl/workbook.xml": `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}"><sheets><sheet name="${clean(name)}" sheetId="1" r:id="r1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships xmlns="${RELATIONS}"><Relationship Id="r1" Type="${OFFICE}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Type="${OFFICE}/styles" Target="styles.xml"/></Relationships>`,
    "xl/styles.xml": `<styleSheet xmlns="${MAIN}"><fonts count="2"><font/><font><b/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="2"><xf/><xf fontId="1" applyFont="1"/></cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<worksheet xmlns="${MAIN}"><sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" state="frozen"/></sheetView></sheetViews><cols>${columns.join("")}</cols><sheetData>${lines.map((cells) => `<row>${cells.join("")}</row>`).join("")}</sheetData></worksheet>`,
  };
  return zipSync(Object.fromEntries(Object.entries(files).map(([path, xml]) => [path, strToU8(HEAD + xml)])));
}

export function exportTable(format: ExportFormatJson | undefined, table: ExportTable): ExportResultJson {
  const { captions, rows, records } = table;
  const file = (ending: string, contentType: string, content: string | Uint8Array): ExportResultJson => ({
    fileName: `${table.name.toLowerCase()}-${today()}.${ending}`,
    contentType,
    fileContent: Buffer.from(content as string).toString("base64"),
  });
  switch (format) {
    case "EXPORT_FORMAT_JSON":
      return file("json", "application/json", JSON.stringify(records, null, 1));
    case "EXPORT_FORMAT_XLSX":
      return file("xlsx", `${TYPE}.sheet`, writeWorkbook(table));
    default:
      return file("csv", "text/csv", writeCsv([captions, ...rows]));
  }
}
