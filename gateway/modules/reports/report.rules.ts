/** Layouts of reports. Those of the system cannot be changed; companies have copies. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ReportSchema, ReportService, type ReportJson } from "#schema/report/report_pb.js";
import { ReportSubscriptionSchema } from "#schema/report/subscription_pb.js";
import { ReportViewSchema } from "#schema/reportview/reportview_pb.js";
import { LayoutError, readLayout } from "../../../src/modules/reports/shared/layout.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import { besideColleagues, wholeRecord } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { applyFilter } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { tellTakenAlong } from "../../core/takenAlong.ts";
import { askAi } from "../ai/shared/askAi.ts";
import { noteWritten } from "../messages/shared/writtenToMany.ts";
import { payingTextsIn, tellToldToPay } from "../orders/shared/toldToPay.ts";
import { editLayout, namesData } from "./layoutAi.ts";
import { formatOf, mailReport, makeReportFile } from "./shared/files.ts";
import { forLayout } from "./shared/forLayout.ts";
import { filterInWords, mayRead, readSource, reportOrg } from "./shared/sources.ts";
import { allReports, chooseDefault, findReport } from "./shared/store.ts";

/** Checks a layout: it must be printable, and its name unique. */
function settle(context: Context, report: ReportJson, own = ""): ReportJson {
  const nome = report.nome?.trim() ?? "";
  // The list holds the system's layouts too, so a company cannot reuse one of their names. A new
  // layout passes no id of its own, and then every equal name is a clash.
  if (allReports(context).some((other) => other.nome === nome && other.id !== own)) {
    throw invalid(`Já existe um relatório com o nome "${nome}".`, "report.nome");
  }
  // The kind follows from the template and not from what was sent: text that starts with "<" is
  // HTML. Only blocks are parsed here.
  const framework = /^\s*</.test(report.template ?? "") ? "FRAMEWORK_TYPE_HTML" : "FRAMEWORK_TYPE_BLOCKS";
  try {
    if (framework === "FRAMEWORK_TYPE_BLOCKS") readLayout(report.template ?? "");
  } catch (error) {
    // A fault in the layout is shown at the template field; other errors are not the user's and go
    // on unchanged.
    if (error instanceof LayoutError) throw invalid(error.message, "report.template");
    throw error;
  }
  const tipo = report.tipo === "DASHBOARD" ? "DASHBOARD" : "REPORT";
  // Both flags are forced to false, so saving can neither turn a layout into one of the system nor
  // make it the default. The default is set by setDefaultReport.
  return { ...report, nome, framework, tipo, padraoSistema: false, padrao: false };
}

/** Refuse if the name was given to another layout since. */
beforeRestoring(ReportSchema, (context, report) => void settle(context, report, report.id));

/** An unused name for a copy: "Pedido_copia", "Pedido_copia2", … */
function freeName(context: Context, nome: string): string {
  const names = new Set(allReports(context).map((report) => report.nome));
  // An old suffix is removed first, so that copies of copies do not pile up "_copia_copia". If
  // "Pedido" and "Pedido_copia" exist, a copy of either is named "Pedido_copia2".
  const base = `${nome.replace(/_copia\d*$/, "")}_copia`;
  // Needs no upper bound, because the names in use are finite and each round tries a new one.
  for (let number = 1; ; number++) {
    const name = number === 1 ? base : `${base}${number}`;
    if (!names.has(name)) return name;
  }
}

rule(
  ReportService.method.listReport,
  ({ ids = [], nome, modulo, tipo, padraoSistema, analytic, categoria, filter = {} }, context) => {
    // A criterion that was not given lets all layouts pass; those given must all hold. With
    // analytic, only layouts stay whose data source the user may read.
    const wanted = allReports(context).filter(
      (report) =>
        (!ids.length || ids.includes(report.id!)) &&
        (!nome || report.nome === nome) &&
        (!modulo || report.modulo === modulo) &&
        (!tipo || tipo === "REPORT_TYPE_UNSPECIFIED" || report.tipo === tipo) &&
        (!padraoSistema || report.padraoSistema) &&
        (!analytic || (report.datasource && mayRead(context, report.datasource))) &&
        (!categoria || report.categoria === categoria),
    );
    // Sorted by description in Portuguese order, a missing one counting as empty, before the
    // general filter is applied.
    const sorted = wanted.toSorted((a, b) => (a.descricao ?? "").localeCompare(b.descricao ?? "", "pt-BR"));
    return { reportList: applyFilter(ReportSchema, sorted as JsonObject[], filter) as ReportJson[] };
  },
);

rule(ReportService.method.getReport, ({ id, reportName }, context) => {
  // Print calls pass the name in place of the id.
  return { report: findReport(context, { id, nome: reportName || id }) };
});

rule(ReportService.method.createReport, ({ report = {} }, context) => {
  // An id sent by the client is dropped, so that it cannot decide under which id the new layout is
  // stored.
  const { id: _id, ...given } = report;
  return { report: context.records(ReportSchema).create(settle(context, given)) };
});

// Changes are laid over the stored layout. A company's layout is then updated in place, while one
// of the system stays as it is and the result is saved as a new copy.
rule(ReportService.method.updateReport, ({ id = "", report = {}, updateMask }, context) => {
  const stored = findReport(context, { id });
  const { paths = [] } = updateMask ?? {};
  // Without paths the request counts as a change of the whole record.
  const mask = paths.length ? updateMask : wholeRecord(ReportSchema);
  // A layout takes long to draw: nobody's is replaced unseen.
  const sent = stored.padraoSistema
    ? report
    : besideColleagues(context, ReportSchema, stored, report, mask, ["fields"]);
  // With paths, only the named fields are taken over; the others keep their stored values even if
  // the request has them.
  const changes = paths.length
    ? Object.fromEntries(Object.entries(sent).filter(([name]) => paths.includes(name)))
    : sent;
  const next: ReportJson = { ...stored, ...changes };
  const records = context.records(ReportSchema);
  if (stored.padraoSistema) {
    // The copy must not carry the id of the system's layout.
    const { id: _id, ...copy } = next;
    // The original keeps its name, so a copy under the same name would be refused by settle. A new
    // name from the user is kept, otherwise "Pedido" is saved as "Pedido_copia".
    const isRenamed = next.nome && next.nome !== stored.nome;
    return {
      report: records.create(
        settle(context, { ...copy, nome: isRenamed ? next.nome : freeName(context, stored.nome!) }),
      ),
    };
  }
  // The layout and the places that mention its name change together, since a failure halfway would
  // leave views and subscriptions with a name that no longer exists.
  return context.transaction(() => {
    const saved = records.update(id, settle(context, next, id));
    // Compares with the saved name, which settle has trimmed, so added spaces alone do not count
    // as renaming.
    if (saved.nome !== stored.nome) rename(context, stored.nome!, saved.nome!);
    return { report: findReport(context, { id }) };
  });
});

/** Updates the layout's name in views, favourites and subscriptions. */
function rename(context: Context, before: string, after: string): void {
  // Replaces exact matches only and keeps the order of the names.
  const renamed = (names: readonly string[] = []) => names.map((name) => (name === before ? after : name));
  const views = context.records(ReportViewSchema);
  for (const view of views.list()) {
    // Records that do not mention the old name are not written again.
    if (view.reports_names?.includes(before))
      views.update(view.id!, { ...view, reports_names: renamed(view.reports_names) });
  }
  const subscriptions = context.records(ReportSubscriptionSchema);
  for (const entry of subscriptions.list()) {
    if (entry.reportName === before) subscriptions.update(entry.id!, { ...entry, reportName: after });
  }
  const PREFERENCES = "gateway.Preferences";
  for (const { id, orgs } of context.users.list()) {
    // Preferences are read only for users with an entry for this company; for the others data
    // stays undefined and the loop goes on to the next one.
    const data = orgs?.[context.orgId] && context.store.get(PREFERENCES, "", id!)?.data;
    const favourites = data && (data.favoriteReports as string[] | undefined);
    if (!favourites?.includes(before)) continue;
    // The other preferences are spread in, because put receives the whole data and not just the
    // favourites.
    context.store.put(PREFERENCES, "", { id: id!, data: { ...data, favoriteReports: renamed(favourites) } });
  }
}

rule(ReportService.method.deleteReport, ({ id = "", hard }, context, generic) => {
  // Looked up first, because the generic delete is reached only by layouts that do not belong to
  // the system.
  if (findReport(context, { id }).padraoSistema) throw invalid("Os modelos do sistema não podem ser excluídos.", "id");
  return generic({ id, hard });
});

rule(ReportService.method.setDefaultReport, ({ id = "", module = "" }, context) => {
  const report = findReport(context, { id });
  // The module is optional. If given, it must be that of the layout; the default is then chosen
  // for the layout's own module.
  if (module && report.modulo !== module) throw invalid("Este relatório é de outro módulo.", "module");
  chooseDefault(context, report.modulo ?? "", report.id!);
  return { result: "OK" };
});

/**
 * Most rows that a sample request gets.
 */
const SAMPLE = 50;

// Reads the rows of a data source and shapes them for whoever asks: a sample, a layout, or a
// caller that wants the plain rows.
rule(ReportService.method.getReportData, async ({ datasource = "", reportName, filter = {}, sample }, context) => {
  const report = reportName ? findReport(context, { nome: reportName }) : undefined;
  // A layout without a data source needs only the company's data.
  const data = datasource ? await readSource(context, datasource, filter) : undefined;
  const isList = Array.isArray(data);
  // Data that are no list pass unchanged. For lists, a sample takes precedence over the layout: of
  // 80 rows it keeps the first 50, without forLayout. A layout otherwise gets what forLayout makes
  // of the rows.
  const shown = !isList ? data : sample ? data.slice(0, SAMPLE) : report ? forLayout(report)(data) : data;
  // Without a layout, the rows have all that is known of their customers.
  if (isList && !report && !sample)
    tellTakenAlong(
      context,
      "sales",
      data.filter(({ pessoa }: PedidoJson) => pessoa?.telefone || pessoa?.email),
    );
  // Without a data source the data are sent as empty text, because JSON.stringify gives no text
  // for undefined.
  return {
    reportData: {
      org: reportOrg(context),
      title: report?.descricao,
      filter: filterInWords(context, datasource, filter),
      data: shown === undefined ? "" : JSON.stringify(shown),
    },
  };
});

rule(ReportService.method.generateReport, async ({ reportName = "", data = "", outputFile = "" }, context) => {
  const report = reportName ? findReport(context, { nome: reportName }) : undefined;
  // The wanted format comes from the extension, "pdf" for "pedidos.pdf". A name without one passes
  // undefined to formatOf.
  const format = formatOf(/\.(\w+)$/.exec(outputFile)?.[1]);
  const file = await makeReportFile(context, { report, data, format, name: outputFile });
  // The answer states the format by the name of the finished file and not by the one asked for.
  // The bytes travel as base64, since the answer is text.
  return { format: formatOf(file.name.split(".").at(-1)), result: Buffer.from(file.content).toString("base64") };
});

rule(
  ReportService.method.sendByEmail,
  async ({ email = "", subject = "", message = "", format, fileName = "", data = "", reportName = "" }, context) => {
    // Check the address before making the file, which takes a while.
    if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
    // Sending to others needs permission, because text and file go out in the company's name.
    const to = email.trim().toLowerCase();
    // Mailing oneself needs no permission. The address was trimmed and put in lower case before,
    // so that spelling does not make the user's own address look like another's.
    if (to !== context.user.email) context.demand("comunicacao.mensagem.cria");
    const report = reportName ? findReport(context, { nome: reportName }) : undefined;
    // Made only after the address and the permission have been checked.
    const file = await makeReportFile(context, { report, data, format: formatOf(format), name: fileName });
    const isOwn = to === context.user.email;
    // Text and file are what he has sent.
    const text = isOwn ? message : `${message}\n\nEnviado por ${context.user.name}`.trim();
    // Without a subject the file name takes its place.
    mailReport(context, { to: email, subject: subject || fileName, text, file });
    // Noted only once the mail has been handed over, and only for other recipients. The check for
    // payment texts covers subject, message and the report's data, but not the added line with the
    // sender's name.
    if (!isOwn) noteWritten(context, [to]);
    if (!isOwn) tellToldToPay(context, [subject, message, ...payingTextsIn(data)].join("\n"), [to]);
    return { result: "OK" };
  },
);

/** Proposes a layout by an AI. Nothing is stored until the user accepts it. */
rule(
  ReportService.method.editLayoutWithAi,
  async (
    {
      template = "",
      framework = "FRAMEWORK_TYPE_BLOCKS",
      instruction = "",
      image,
      mimeType = "image/png",
      data = "",
      aiIntegrationId,
    },
    context,
  ) => {
    // Either one is enough: an image can be followed without any words.
    if (!instruction.trim() && !image)
      throw invalid("Diga o que deve mudar, ou envie uma imagem de exemplo.", "instruction");
    const isHtml = framework === "FRAMEWORK_TYPE_HTML";
    // Uses the names that the AI task expects; the data stay JSON text, as they came.
    const wish = { template, tecnologia: isHtml ? "HTML" : "BLOCKS", instrucao: instruction, dados: data };
    const answer = await askAi(context, editLayout, wish, {
      integrationId: aiIntegrationId,
      ...(image && { image: { data: image, mimeType } }),
    });
    // A page can be valid HTML and still show nothing of the report, so it must name at least one
    // member of the data.
    if (isHtml && !namesData(answer.template, data))
      throw invalid("A IA propôs uma página que não mostra nenhum dado do relatório. Tente com outras palavras.");
    if (!isHtml) {
      try {
        // The result is not needed, only whether the proposal can be read. The reader's own
        // message is replaced, since the user did not write this layout.
        readLayout(answer.template);
      } catch {
        throw invalid("A IA propôs um layout que não pode ser impresso. Tente com outras palavras ou outro modelo.");
      }
    }
    // Gives back the framework of the request. If the proposal is saved later, settle works it out
    // again from the template.
    return { template: answer.template, framework, summary: answer.resumo };
  },
);
