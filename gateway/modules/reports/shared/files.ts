/** Layout and data as a finished file, for mails and for whoever asks the server instead of the page. */
import { createRequire } from "node:module";
import type { ReportFormatJson, ReportJson, ResponseJson } from "#schema/report/report_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { writeHtml } from "../../../../src/modules/reports/shared/html.ts";
import { LayoutError } from "../../../../src/modules/reports/shared/layout.ts";
import { countRows, MAX_PDF_ROWS, type PdfDefinition, writePdf } from "../../../../src/modules/reports/shared/pdf.ts";
import { openPrint } from "../../../../src/modules/reports/shared/print.ts";
import { writeTables, writeWorkbook } from "../../../../src/modules/reports/shared/sheet.ts";
import { isEmail } from "../../../../src/core/format/text.ts";
import { beside } from "../../../core/beside.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { sendMail } from "../../../core/outbox.ts";
import { isOpenContent, readContent } from "../../files/shared/contents.ts";
import { brandOf } from "../../identity/shared/brand.ts";
import { findReport } from "./store.ts";
import { filterInWords, readSource, reportOrg } from "./sources.ts";

const require = createRequire(import.meta.url);

let maker: typeof import("pdfmake") | undefined;

/** The library comes with the first file. It may read its own fonts and nothing else, neither here nor elsewhere. */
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

export interface ReportFile {
  name: string;
  contentType: string;
  content: Uint8Array;
}

/** Pictures of the file manager alone: the gateway asks no other address. */
function readPicture({ store }: Context, source: string): string | undefined {
  const id = /^\/api\/filemanager\/(\w+)$/.exec(source)?.[1];
  if (!id || !isOpenContent(store, id)) return undefined;
  const { bytes, type } = readContent(store, id);
  return type === "image/png" || type === "image/jpeg"
    ? `data:${type};base64,${Buffer.from(bytes).toString("base64")}`
    : undefined;
}

const endings: Partial<Record<ReportFormatJson, [string, string]>> = {
  REPORT_FORMAT_PDF: ["pdf", "application/pdf"],
  REPORT_FORMAT_XLSX: ["xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
  REPORT_FORMAT_CSV: ["csv", "text/csv"],
  REPORT_FORMAT_HTML: ["html", "text/html"],
};

/** "REPORT_FORMAT_PDF", "PDF" and "pdf" are the same. */
export const formatOf = (name = ""): ReportFormatJson => {
  const full = `REPORT_FORMAT_${name.toUpperCase().replace(/^REPORT_FORMAT_/, "")}` as ReportFormatJson;
  return endings[full] ? full : "REPORT_FORMAT_PDF";
};

export interface FileRequest {
  /** Missing: the data bring their layout, or are a finished page. */
  report?: ReportJson;
  data: unknown;
  format: ReportFormatJson;
  name: string;
}

/** Values that every layout may name. */
export const headOf = (context: Context, title = ""): Record<string, unknown> => ({
  org: reportOrg(context),
  title,
  emitidoEm: new Date().toISOString(),
});

/** Beside the others: some pages of PDF take a second. */
export const makeReportFile = beside(
  "report file",
  async (context, { report, data, format, name }: FileRequest): Promise<ReportFile> => {
    const write = async (): Promise<[ReportFormatJson, string | Uint8Array]> => {
      const title = report?.descricao ?? "";
      const org = context.orgs.find(context.orgId);
      const { systemName, siteUrl = "" } = (org && brandOf(context, org)) ?? {};
      const print = openPrint({
        template: report?.template,
        data,
        defaults: headOf(context, title),
        brand: { systemName, site: URL.parse(siteUrl)?.host.replace(/^www\./, "") },
      });
      if (!print) throw invalid("O relatório não tem um modelo para ser desenhado.", "reportName");
      // A finished page is handed over as it is; only blocks can become anything else.
      if (print.kind === "page") return ["REPORT_FORMAT_HTML", print.html];
      const { document } = print;
      if (format === "REPORT_FORMAT_XLSX") return [format, writeWorkbook(document)];
      if (format === "REPORT_FORMAT_CSV") return [format, writeTables(document)];
      if (format === "REPORT_FORMAT_HTML") return [format, await writeHtml(document, { forPaper: true })];
      if (countRows(document.content) > MAX_PDF_ROWS) {
        throw invalid(
          "Este relatório é longo demais para um PDF. Escolha a planilha, ou restrinja o filtro.",
          "format",
        );
      }
      return [
        "REPORT_FORMAT_PDF",
        await writePdf(document, { make: makePdf, readImage: async (source) => readPicture(context, source) }),
      ];
    };
    try {
      const [written, content] = await write();
      const [ending, contentType] = endings[written]!;
      const bare =
        name
          .replace(new RegExp(`\\.${ending}$`, "i"), "")
          .replace(/[\\/:*?"<>|\x00-\x1f]/g, "-")
          .trim() || "Relatorio";
      return {
        name: `${bare}.${ending}`,
        contentType,
        content: typeof content === "string" ? Buffer.from(content) : content,
      };
    } catch (error) {
      if (error instanceof LayoutError || error instanceof SyntaxError) throw invalid(error.message, "template");
      throw error;
    }
  },
);

export interface ReportMail {
  to: string;
  subject: string;
  text: string;
  file: ReportFile;
}

export function mailReport(context: Context, { to, subject, text, file }: ReportMail): void {
  if (!isEmail(to)) throw invalid("Informe um e-mail válido.", "email");
  sendMail(context, { to, subject, text, files: [file] });
}

export interface AnswerRequest {
  /** `nome` of the layout; empty: the default of the module. */
  name?: string;
  /** Report key of the module. */
  modulo: string;
  /** Filled in by the module; missing: what the layout's own source gives under the filter. */
  data?: unknown;
  filter?: FilterJson;
  /** Sends the report there too. */
  mail?: string;
}

/** What the report requests of all modules answer: the layout and its data, and the mail on its way. */
export async function reportAnswer(
  context: Context,
  { name, modulo, data, filter = {}, mail }: AnswerRequest,
): Promise<ResponseJson> {
  const report = findReport(context, { nome: name, modulo });
  const { datasource = "", descricao = "", template = "" } = report;
  const values = data ?? { data: datasource ? await readSource(context, datasource, filter) : [] };
  const given = typeof values === "object" && values !== null && !Array.isArray(values) ? values : { data: values };
  const full = { ...headOf(context, descricao), filter: filterInWords(context, datasource, filter), ...given };
  if (mail) {
    const file = await makeReportFile(context, { report, data: full, format: "REPORT_FORMAT_PDF", name: descricao });
    mailReport(context, { to: mail, subject: descricao, text: `Segue o relatório "${descricao}".`, file });
  }
  return { id: report.id, template, data: JSON.stringify(full) };
}
