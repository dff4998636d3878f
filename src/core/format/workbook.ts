/** Writes Excel workbooks (.xlsx) with one sheet. */
import { strToU8, zipSync } from "fflate";

export interface SheetCell {
  text?: string;
  /** Value of a number cell; the text is then ignored. */
  number?: number;
  /** Number of decimals; missing: as many as the number has. */
  decimals?: number;
  isMoney?: boolean;
}

export interface SheetLine {
  cells: SheetCell[];
  bold?: boolean;
}

export const WORKBOOK_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const RELATIONS = "http://schemas.openxmlformats.org/package/2006/relationships";
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml";

// Removes characters that XML does not allow.
const clean = (text: string) =>
  text
    .replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g, "")
    .replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

/** Formats: money, 0 to 6 decimals, a day, and a day with its time. Each has a second style in bold. */
const patterns = [
  '"R$" #,##0.00',
  "#,##0",
  ...Array.from({ length: 6 }, (_, index) => `#,##0.${"0".repeat(index + 1)}`),
  "dd/mm/yyyy",
  "dd/mm/yyyy hh:mm",
];
const DAY_FORMAT = patterns.length - 1;

function formatOf({ number, decimals, isMoney }: SheetCell): number {
  if (number === undefined || (decimals === undefined && !isMoney)) return 0;
  return isMoney ? 1 : Math.min(Math.max(decimals!, 0), 6) + 2;
}

/** The spreadsheet's serial number of a date text, so that the column can be sorted and filtered as dates. */
function dayIn(text = ""): { serial: number; hasTime: boolean } | undefined {
  const [, day, month, year, hour, minute] = /^(\d\d)\/(\d\d)\/((?:19|20|21)\d\d)(?: (\d\d):(\d\d))?$/.exec(text) ?? [];
  const date = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hour ?? 0), Number(minute ?? 0)));
  if (!day || date.getUTCDate() !== Number(day) || date.getUTCMonth() + 1 !== Number(month)) return undefined;
  return { serial: (date.getTime() - Date.UTC(1899, 11, 30)) / 86_400_000, hasTime: Boolean(hour) };
}

function writeCell(cell: SheetCell, bold?: boolean, isHeading = false): string {
  const styled = (format: number) => ` s="${format * 2 + (bold ? 1 : 0)}"`;
  const style = styled(formatOf(cell));
  if (cell.number !== undefined && Number.isFinite(cell.number)) return `<c${style}><v>${cell.number}</v></c>`;
  // A heading stays a text, which may flow over the neighbouring cells.
  const day = isHeading ? undefined : dayIn(cell.text);
  if (day) return `<c${styled(DAY_FORMAT + (day.hasTime ? 1 : 0))}><v>${day.serial}</v></c>`;
  // Write texts as inline strings: they never run as a formula, and a CPF keeps its zeros.
  return cell.text
    ? `<c t="inlineStr"${style}><is><t xml:space="preserve">${clean(cell.text)}</t></is></c>`
    : `<c${style}/>`;
}

interface Sheet {
  name: string;
  lines: SheetLine[];
  /** Number of lines that stay visible while scrolling. */
  fixedLines?: number;
}

const styles = () => {
  const formats = patterns
    .map((pattern, index) => `<numFmt numFmtId="${164 + index}" formatCode="${clean(pattern)}"/>`)
    .join("");
  const cells = [0, ...patterns.map((_, index) => 164 + index)].flatMap((id) =>
    [0, 1].map((font) => `<xf numFmtId="${id}" fontId="${font}" applyNumberFormat="1" applyFont="1"/>`),
  );
  return `<styleSheet xmlns="${MAIN}"><numFmts count="${patterns.length}">${formats}</numFmts><fonts count="2"><font/><font><b/></font></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="${cells.length}">${cells.join("")}</cellXfs></styleSheet>`;
};

/** Length of a cell's text: a number wider than its column would show as "####". */
const lengthOf = ({ text = "", number }: SheetCell) =>
  text.length || (number === undefined ? 0 : Math.ceil(String(Math.trunc(number)).length * 1.34) + 3);

export function writeSheet({ name, lines, fixedLines = 0 }: Sheet): Uint8Array<ArrayBuffer> {
  const count = lines.reduce((most, { cells }) => Math.max(most, cells.length), 1);
  const widths = Array.from({ length: count }, () => 8);
  // Ignore lines with a single cell: headings flow over the neighbouring cells.
  for (const { cells, bold } of lines) {
    const flows = (index: number) => bold && cells[index + 1] && !lengthOf(cells[index + 1]!);
    if (cells.length > 1)
      cells.forEach(
        (cell, index) => flows(index) || (widths[index] = Math.min(60, Math.max(widths[index]!, lengthOf(cell) + 2))),
      );
  }
  const columns = widths.map(
    (width, index) => `<col min="${index + 1}" max="${index + 1}" width="${width}" customWidth="1"/>`,
  );
  const pane = fixedLines ? `<pane ySplit="${fixedLines}" topLeftCell="A${fixedLines + 1}" state="frozen"/>` : "";
  // Characters that are not allowed in the name of a sheet.
  const title = clean(
    name
      .replace(/[\\/?*[\]:']/g, " ")
      .trim()
      .slice(0, 31) || "Planilha",
  );
  const rows = lines.map(
    ({ cells, bold }) => `<row>${cells.map((cell) => writeCell(cell, bold, cells.length === 1)).join("")}</row>`,
  );
  const files = {
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${TYPE}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPE}.worksheet+xml"/><Override PartName="/xl/styles.xml" ContentType="${TYPE}.styles+xml"/></Types>`,
    "_rels/.rels": `<Relationships xmlns="${RELATIONS}"><Relationship Id="r1" Type="${OFFICE}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
    "xl/workbook.xml": `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}"><sheets><sheet name="${title}" sheetId="1" r:id="r1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships xmlns="${RELATIONS}"><Relationship Id="r1" Type="${OFFICE}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Type="${OFFICE}/styles" Target="styles.xml"/></Relationships>`,
    "xl/styles.xml": styles(),
    "xl/worksheets/sheet1.xml": `<worksheet xmlns="${MAIN}"><sheetViews><sheetView workbookViewId="0">${pane}</sheetView></sheetViews><cols>${columns.join("")}</cols><sheetData>${rows.join("")}</sheetData></worksheet>`,
  };
  return zipSync(
    Object.fromEntries(Object.entries(files).map(([path, xml]) => [path, strToU8(HEAD + xml)])),
  ) as Uint8Array<ArrayBuffer>;
}
