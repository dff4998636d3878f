/** Draws reports in a worker thread, which has no access to records, and only to the font files. */
import { createRequire } from "node:module";
import type { ReportFormatJson } from "#schema/report/report_pb.js";
import { writeHtml } from "../../../../src/modules/reports/shared/html.ts";
import { LayoutError } from "../../../../src/modules/reports/shared/layout.ts";
import { countRows, MAX_PDF_ROWS, type PdfDefinition, writePdf } from "../../../../src/modules/reports/shared/pdf.ts";
import { openPrint } from "../../../../src/modules/reports/shared/print.ts";
import { writeTables, writeWorkbook } from "../../../../src/modules/reports/shared/sheet.ts";
import { Unfit } from "../../../core/unfit.ts";

export interface DrawRequest extends Omit<Parameters<typeof openPrint>[0], "template"> {
  template?: string;
  format: ReportFormatJson;
  name: string;
}

export interface ReportFile {
  name: string;
  contentType: string;
  content: Uint8Array;
}

export const endings: Partial<Record<ReportFormatJson, [string, string]>> = {
  REPORT_FORMAT_PDF: ["pdf", "application/pdf"],
  REPORT_FORMAT_XLSX: ["xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
  REPORT_FORMAT_CSV: ["csv", "text/csv"],
  REPORT_FORMAT_HTML: ["html", "text/html"],
};

const require = createRequire(import.meta.url);

let maker: typeof import("pdfmake") | undefined;

/** Loads the PDF library with the first file. It can read only its own fonts. */
function makePdf(definition: PdfDefinition): Promise<Uint8Array> {
  if (!maker) {
    maker = require("pdfmake") as typeof import("pdfmake");
    const fonts = require("pdfmake/fonts/Roboto") as Parameters<typeof maker.setFonts>[0];
    const own = new Set(Object.values(fonts).flatMap((font) => Object.values(font)));
    maker.setFonts(fonts);
    maker.setUrlAccessPolicy(() => false);
    maker.setLocalAccessPolicy((path) => own.has(path));
  }
  return maker.createPdf(definition).getBuffer();
}

type ReadImage = (source: string) => Promise<string | undefined>;

async function write(
  { template, data, defaults, brand, format }: DrawRequest,
  readImage: ReadImage,
): Promise<[ReportFormatJson, string | Uint8Array]> {
  const print = openPrint({ template, data, defaults, brand });
  if (!print) throw new Unfit("O relatório não tem um modelo para ser desenhado.", "reportName");
  // A finished HTML page stays as it is; only blocks can be converted.
  if (print.kind === "page") return ["REPORT_FORMAT_HTML", print.html];
  const { document } = print;
  if (format === "REPORT_FORMAT_XLSX") return [format, writeWorkbook(document)];
  if (format === "REPORT_FORMAT_CSV") return [format, writeTables(document)];
  if (format === "REPORT_FORMAT_HTML") return [format, await writeHtml(document, { forPaper: true })];
  if (countRows(document.content) > MAX_PDF_ROWS)
    throw new Unfit("Este relatório é longo demais para um PDF. Escolha a planilha, ou restrinja o filtro.", "format");
  return ["REPORT_FORMAT_PDF", await writePdf(document, { make: makePdf, readImage })];
}

/** Draws a report; pictures are requested one by one. */
export async function draw(request: DrawRequest, readImage: ReadImage): Promise<ReportFile> {
  try {
    const [written, content] = await write(request, readImage);
    const [ending, contentType] = endings[written]!;
    const bare =
      request.name
        .replace(new RegExp(`\\.${ending}$`, "i"), "")
        .replace(/[\\/:*?"<>|\x00-\x1f]/g, "-")
        .trim() || "Relatorio";
    return {
      name: `${bare}.${ending}`,
      contentType,
      content: typeof content === "string" ? Buffer.from(content) : content,
    };
  } catch (error) {
    if (error instanceof LayoutError || error instanceof SyntaxError) throw new Unfit(error.message, "template");
    throw error;
  }
}
