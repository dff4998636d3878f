/** Makes a file from layout and data, for e-mails and API clients. */
import type { ReportFormatJson, ReportJson, ResponseJson } from "#schema/report/report_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { isEmail } from "../../../../src/core/format/text.ts";
import { inWorkerThread } from "../../../core/threads.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { sendMail } from "../../../core/outbox.ts";
import { MANY, tellSentOutside } from "../../../core/takenAlong.ts";
import { isOpenContent, readContent } from "../../files/shared/contents.ts";
import { brandOf } from "../../identity/shared/brand.ts";
import { type DrawRequest, endings, type ReportFile } from "./draw.ts";
import { findReport } from "./store.ts";
import { filterInWords, readSource, reportOrg } from "./sources.ts";

/** Reads a picture from the file manager; other addresses are never requested. */
function readPicture({ store }: Context, source: string): string | undefined {
  const id = /^\/api\/filemanager\/(\w+)$/.exec(source)?.[1];
  if (!id || !isOpenContent(store, id)) return undefined;
  const { bytes, type } = readContent(store, id);
  return type === "image/png" || type === "image/jpeg"
    ? `data:${type};base64,${Buffer.from(bytes).toString("base64")}`
    : undefined;
}

export type { ReportFile };

/** Reads the format, which may be written as "REPORT_FORMAT_PDF", "PDF" or "pdf". */
export const formatOf = (name = ""): ReportFormatJson => {
  const full = `REPORT_FORMAT_${name.toUpperCase().replace(/^REPORT_FORMAT_/, "")}` as ReportFormatJson;
  return endings[full] ? full : "REPORT_FORMAT_PDF";
};

interface FileRequest {
  /** The layout; missing: the data contain it, or are a finished page. */
  report?: ReportJson;
  data: unknown;
  format: ReportFormatJson;
  name: string;
}

/** Values available in every layout. */
export const headOf = (context: Context, title = ""): Record<string, unknown> => ({
  org: reportOrg(context),
  title,
  emitidoEm: new Date().toISOString(),
});

const draw = inWorkerThread<DrawRequest, ReportFile, string, string | undefined>(
  new URL("./draw.ts", import.meta.url),
  "draw",
);

/** A layout with its data as a file. */
export function makeReportFile(context: Context, { report, data, format, name }: FileRequest): Promise<ReportFile> {
  const title = report?.descricao ?? "";
  const org = context.orgs.find(context.orgId);
  const { systemName, siteUrl = "" } = (org && brandOf(context, org)) ?? {};
  return draw(
    context,
    {
      template: report?.template,
      data,
      defaults: headOf(context, title),
      brand: { systemName, site: URL.parse(siteUrl)?.host.replace(/^www\./, "") },
      format,
      name,
    },
    (picture) => readPicture(context, picture),
  );
}

interface ReportMail {
  to: string;
  subject: string;
  text: string;
  file: ReportFile;
}

export function mailReport(context: Context, { to, subject, text, file }: ReportMail): void {
  if (!isEmail(to)) throw invalid("Informe um e-mail válido.", "email");
  sendMail(context, { to, subject, text, files: [file] });
}

interface AnswerRequest {
  /** Name of the layout; empty: the module's default. */
  name?: string;
  /** Report key of the module. */
  modulo: string;
  /** Data from the module; missing: those of the layout's own source, by the filter. */
  data?: unknown;
  filter?: FilterJson;
  /** E-mail address to which the report is sent too. */
  mail?: string;
}

/** Answers a report request of any module with layout and data, and sends the e-mail. */
export async function reportAnswer(
  context: Context,
  { name, modulo, data, filter = {}, mail }: AnswerRequest,
): Promise<ResponseJson> {
  const report = findReport(context, { nome: name, modulo });
  const { datasource = "", descricao = "", template = "" } = report;
  const values = data ?? { data: datasource ? await readSource(context, datasource, filter) : [] };
  const given = typeof values === "object" && values !== null && !Array.isArray(values) ? values : { data: values };
  const full = { ...headOf(context, descricao), filter: filterInWords(context, datasource, filter), ...given };
  const records = "data" in given && Array.isArray(given.data) ? given.data : [];
  if (mail && records.length >= MANY) tellSentOutside(context, descricao, mail, "enviou");
  if (mail) {
    const file = await makeReportFile(context, { report, data: full, format: "REPORT_FORMAT_PDF", name: descricao });
    mailReport(context, { to: mail, subject: descricao, text: `Segue o relatório "${descricao}".`, file });
  }
  return { id: report.id, template, data: JSON.stringify(full) };
}
