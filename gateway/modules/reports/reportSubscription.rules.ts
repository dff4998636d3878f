/** Reports that users subscribe to. The permissions on the day of sending apply. */
import { companyName } from "../../../src/core/config/companyName.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import {
  ReportSubscriptionSchema,
  ReportSubscriptionService,
  type ReportSubscriptionJson,
} from "#schema/report/subscription_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { lastDue, nextSend, type Schedule } from "../../../src/modules/reports/shared/schedule.ts";
import { inReaderThread } from "../../core/threads.ts";
import { Context, demandMember } from "../../core/context.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { tellSentOutside } from "../../core/takenAlong.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { headOf, mailReport, makeReportFile } from "./shared/files.ts";
import { filterInWords, readSource } from "./shared/sources.ts";
import { allReports, findReport } from "./shared/store.ts";

guardRecords(ReportSubscriptionSchema, ({ user }) => [{ fieldName: "userId", value: user.id }]);

leavesBehind((context, userId) => {
  const count = context.records(ReportSubscriptionSchema).count({ match: { userId } });
  return count
    ? countText(count, "relatório agendado, que deixa de sair", "relatórios agendados, que deixam de sair")
    : "";
});

const scheduleOf = ({ periodicidade, hora, diaDaSemana, diaDoMes }: ReportSubscriptionJson): Schedule => ({
  periodicidade,
  hora,
  diaDaSemana,
  diaDoMes,
});

const tryOut = inReaderThread(
  "scheduled source",
  async (context, { datasource, filter }: { datasource: string; filter: FilterJson }) =>
    void (await readSource(context, datasource, filter)),
);

async function settle(context: Context, given: ReportSubscriptionJson): Promise<void> {
  if (!isEmail(given.email ?? "")) throw invalid("Informe um e-mail válido.", "subscription.email");
  const report = findReport(context, { nome: given.reportName });
  if (report.nome !== given.reportName || !report.datasource)
    throw invalid("Este relatório não busca os próprios dados, e não pode ser agendado.", "subscription.reportName");
  // Test the report now, so that errors do not appear only when it is sent.
  await tryOut(context, { datasource: report.datasource, filter: given.filter ?? {} });
}

function mark(context: Context, id: string, marks: ReportSubscriptionJson): ReportSubscriptionJson {
  const data = { ...context.records(ReportSubscriptionSchema).get(id), ...marks };
  context.store.put(ReportSubscriptionSchema.typeName, context.orgId, { id, data: data as JsonObject });
  return data;
}

const own = (context: Context, id = "") => {
  const subscription = context.records(ReportSubscriptionSchema).get(id);
  if (subscription.userId !== context.user.id) throw forbidden("Este agendamento é de outra pessoa.");
  return subscription;
};

const startNow = (subscription: ReportSubscriptionJson): ReportSubscriptionJson => {
  const now = new Date();
  return {
    scheduledAt: now.toISOString(),
    nextSendAt: nextSend(scheduleOf(subscription), now).toISOString(),
    lastError: "",
  };
};

rule(ReportSubscriptionService.method.create, async ({ subscription = {} }, context) => {
  await settle(context, subscription);
  const { id: _id, lastSentAt: _sent, ...given } = subscription;
  tellSentOutside(context, given.reportName!, given.email!);
  return {
    subscription: context
      .records(ReportSubscriptionSchema)
      .create({ ...given, userId: context.user.id, ...startNow(given) }),
  };
});

rule(ReportSubscriptionService.method.update, async ({ id = "", subscription = {}, updateMask }, context) => {
  const stored = own(context, id);
  const sent = changed(ReportSubscriptionSchema, stored, { ...stored, ...subscription }, updateMask);
  const next = { ...sent, userId: stored.userId, lastSentAt: stored.lastSentAt };
  await settle(context, next);
  if (next.email !== stored.email) tellSentOutside(context, next.reportName!, next.email!);
  return { subscription: context.records(ReportSubscriptionSchema).update(id, { ...next, ...startNow(next) }) };
});

rule(ReportSubscriptionService.method.delete, (request, context, generic) => {
  own(context, request.id);
  return generic(request);
});

rule(ReportSubscriptionService.method.list, (request, context, generic) => ({
  subscriptionList: generic(request).subscriptionList?.filter(({ userId }) => userId === context.user.id),
}));

const sendSubscription = inReaderThread(
  "scheduled report",
  async (context, { reportName, filter = {}, email = "", format = "REPORT_FORMAT_PDF" }: ReportSubscriptionJson) => {
    const report = findReport(context, { nome: reportName });
    const { datasource = "", descricao = "" } = report;
    const words = filterInWords(context, datasource, filter);
    const data = {
      ...headOf(context, descricao),
      filter: words,
      data: await readSource(context, datasource, filter),
    };
    // Accountants get the same report from each of their clients.
    const title = `${descricao}, ${companyName(context.orgs.get(context.orgId))}`;
    const file = await makeReportFile(context, { report, data, format, name: title });
    const text = `Segue o relatório "${title}", como você agendou.${words && ` Filtro: ${words}`}`;
    mailReport(context, { to: email, subject: title, text, file });
  },
);

/** Uses the user's current address, unless he typed another one. */
function addressNow({ users }: Context, { userId = "", email = "" }: ReportSubscriptionJson): string {
  const had = (user: UserJson) => user.email?.toLowerCase() === email.trim().toLowerCase();
  const user = users.get(userId);
  const isGivenUp = !had(user) && users.versions(userId).some(({ data }) => had(data as UserJson));
  return (isGivenUp && user.email) || email;
}

const unsent = defineEvent({
  key: "relatorios.agendamento.parado",
  name: "Relatório agendado não enviado",
  description: "Um relatório que você agendou não pôde sair",
  group: "relatorios",
});

/** Notifies the subscriber if a report could not be sent. */
function tellFault(context: Context, subscription: ReportSubscriptionJson, lastError: string): void {
  const { id = "", reportName = "", userId = "" } = subscription;
  if (!context.records(ReportSubscriptionSchema).find(id)) return;
  mark(context, id, { lastError });
  const name = allReports(context).find(({ nome }) => nome === reportName)?.descricao ?? reportName;
  const actionUrl = `/ui/reports?name=${encodeURIComponent(reportName)}`;
  notify(context, { event: unsent, title: `"${name}" não foi enviado`, body: lastError, actionUrl, tag: id }, [userId]);
}

everyMinute(async (store) => {
  const now = new Date();
  await forEachCompany(store, async (system) => {
    const { orgId } = system;
    for (const { id } of system.records(ReportSubscriptionSchema).list()) {
      // Read it again: it may have been deleted or changed while others were sent.
      const subscription = system.records(ReportSubscriptionSchema).find(id!);
      if (!subscription) continue;
      const due = lastDue(scheduleOf(subscription), now).toISOString();
      const last = [subscription.scheduledAt ?? "", subscription.lastSentAt ?? ""].sort().at(-1)!;
      if (due <= last) continue;
      // Mark it first, so that it is sent only once, even after a crash.
      mark(system, id!, {
        lastSentAt: now.toISOString(),
        nextSendAt: nextSend(scheduleOf(subscription), now).toISOString(),
        lastError: "",
      });
      try {
        const user = system.users.get(subscription.userId!);
        demandMember(store, user, orgId);
        const email = addressNow(system, subscription);
        if (email !== subscription.email) mark(system, id!, { email });
        await sendSubscription(new Context(store, { orgId, user }), { ...subscription, email });
      } catch (error) {
        if (!(error instanceof Refusal)) console.error(error);
        tellFault(system, subscription, error instanceof Refusal ? error.message : "O relatório não pôde ser feito.");
      }
    }
  });
});
