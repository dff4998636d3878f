/** Plans that regularly send each customer a report about himself, once for each closed period. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import {
  ReportPlanSchema,
  ReportPlanService,
  type CanalJson,
  type ReportPlanJson,
} from "#schema/reportplan/reportplan_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { isMobileNumber } from "../../../src/modules/messages/shared/addresses.ts";
import { plainTextOf } from "../../../src/modules/messages/shared/plainText.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import {
  closedPeriod,
  lastDue,
  nextSend,
  type Period,
  periodText,
} from "../../../src/modules/reports/shared/schedule.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { isNight } from "../../core/night.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { automaticWhatsApp, lookAgain, sendInTurn } from "../messages/shared/sending.ts";
import { billingMail } from "../people/shared/contacts.ts";
import { findPlanReport, planReports, type PlanReport } from "./shared/planReports.ts";

/** Largest number of customers for one run. */
const MOST = 500;
/** Number of customers listed in a simulation. */
const NAMED = 50;

interface Recipient {
  person: PersonJson;
  emails: string[];
  telefones: string[];
}

const unique = (texts: (string | undefined)[]) => [...new Set(texts.filter((text) => text?.trim()))] as string[];

function recipientsOf(context: Context, { filtro = {} }: ReportPlanJson): Recipient[] {
  return context
    .records(PersonSchema)
    .list({ ...filtro, limit: 0, page: 0, skip: 0 })
    .filter((person) => hasRole(person, "customer") && person.status !== "PERSON_STATUS_INACTIVE")
    .map((person) => {
      const phones = unique((person.contacts ?? []).map(({ phone }) => phone));
      // The addresses that are written to come first: where he gets his bills, and a mobile phone.
      return {
        person,
        emails: unique([billingMail(person), ...(person.contacts ?? []).map(({ email }) => email)]),
        telefones: unique([phones.find(isMobileNumber), ...phones]),
      };
    });
}

const channelsOf = ({ canais = [] }: ReportPlanJson): CanalJson[] => (canais.length ? canais : ["CANAL_EMAIL"]);

/** The customer's first address on each channel of the plan. */
const addressesOf = (plan: ReportPlanJson, { emails, telefones }: Recipient) =>
  channelsOf(plan).flatMap((channel) => {
    const address = channel === "CANAL_EMAIL" ? emails[0] : telefones[0];
    return address ? [{ channel, address }] : [];
  });

interface Letter {
  recipient: Recipient;
  message: NonNullable<ReturnType<PlanReport["build"]>>;
}

/** The messages of a period; customers without data get none. */
function lettersOf(context: Context, plan: ReportPlanJson, period: Period): { letters: Letter[]; failed: number } {
  const report = demandReport(plan);
  let failed = 0;
  const letters = recipientsOf(context, plan).flatMap((recipient): Letter[] => {
    try {
      const message = report.build(context, recipient.person, period);
      return message ? [{ recipient, message }] : [];
    } catch (error) {
      if (!(error instanceof Refusal)) console.error(error);
      failed++;
      return [];
    }
  });
  return { letters, failed };
}

function demandReport({ relatorio }: ReportPlanJson): PlanReport {
  const report = findPlanReport(relatorio);
  if (!report) throw invalid("Escolha um relatório que os planos possam enviar.", "reportPlan.relatorio");
  return report;
}

/** Stores the plan's progress, without a version in its history, or a conflict with users who edit it. */
function mark(context: Context, id: string, marks: ReportPlanJson): void {
  const stored = context.records(ReportPlanSchema).find(id);
  if (stored)
    context.store.put(ReportPlanSchema.typeName, context.orgId, { id, data: { ...stored, ...marks } as JsonObject });
}

const isOn = ({ situacao }: ReportPlanJson): boolean => situacao !== "SITUACAO_INATIVO";

// By WhatsApp hundreds of reports take days: whoever switches the plan off has seen that they are wrong.
lookAgain((context, { customFields }) => {
  const id = customFields?.reportPlan;
  const plan = id && context.records(ReportPlanSchema).find(id);
  return !id || (plan && isOn(plan)) ? undefined : "O plano de relatórios foi desligado antes do envio.";
});

function sendPlan(context: Context, id: string, period: Period, again = false) {
  const plan = context.records(ReportPlanSchema).get(id);
  const { letters, failed } = lettersOf(context, plan, period);
  const periodo = periodText(period);
  if (letters.length > MOST) {
    throw invalid(
      `O plano alcança ${letters.length.toLocaleString("pt-BR")} clientes, e um envio aceita ${MOST}. Restrinja o filtro ou divida em mais de um plano.`,
    );
  }
  if (plan.ultimoPeriodo === period.from && !again) {
    const sent = countText(plan.ultimosEnviados ?? 0, "mensagem", "mensagens");
    const time = formatDatetime(plan.ultimoEnvio, "DD/MM/YYYY às HH:mm");
    throw new Refusal(409, "ALREADY_SENT", `O período ${periodo} já foi enviado em ${time}, com ${sent}`);
  }
  let semContato = 0;
  const whatsApp = automaticWhatsApp(context);
  const messages = letters.flatMap(({ recipient, message }) => {
    const addresses = addressesOf(plan, recipient);
    if (!addresses.length) semContato++;
    return addresses.map(({ channel, address }): MessageJson => {
      const isMail = channel === "CANAL_EMAIL";
      return {
        channel: isMail ? "CHANNEL_EMAIL" : whatsApp,
        participantIds: [address],
        title: message.assunto,
        content: isMail ? message.conteudo : plainTextOf(message.conteudo),
        // By hand, a plan that is off sends as well.
        ...(isOn(plan) && { customFields: { reportPlan: id } }),
      };
    });
  });
  if (messages.some(({ channel }) => channel === "CHANNEL_WHATSAPP_OFFICIAL"))
    throw invalid(
      "O WhatsApp oficial só envia modelos aprovados pela Meta, e relatórios não são modelos. Envie por e-mail, ou conecte um número por QR Code.",
      "canais",
    );
  const [enviados, falhas] = [messages.length, failed];
  // All of them leave or none, so that a second try reaches nobody twice.
  context.transaction(() => {
    sendInTurn(context, messages);
    // If nothing could be sent, the next run tries again.
    const isLost = falhas > 0 && !enviados;
    mark(context, id, {
      ultimoEnvio: new Date().toISOString(),
      ultimosEnviados: enviados,
      ...(!isLost && { ultimoPeriodo: period.from }),
    });
  });
  const parts = [
    enviados || !falhas ? countText(enviados, "mensagem enviada", "mensagens enviadas") : "",
    falhas ? countText(falhas, "envio falhou", "envios falharam") : "",
    semContato ? `${countText(semContato, "cliente", "clientes")} sem contato` : "",
  ];
  return { enviados, falhas, semContato, periodo, resultado: parts.filter(Boolean).join(", ") };
}

const scheduled = ({ situacao, periodicidade, hora, diaDaSemana, diaDoMes }: ReportPlanJson = {}) =>
  JSON.stringify([situacao, periodicidade, hora, diaDaSemana, diaDoMes]);

/** Remembers the last period by kind, in case the plan returns to it. */
const otherPeriod = (
  { periodicidade = "PERIODICIDADE_MENSAL" }: ReportPlanJson,
  { periodicidade: was = "PERIODICIDADE_MENSAL", ultimoPeriodo = "", enviadosAntes = {} }: ReportPlanJson,
): ReportPlanJson => ({
  ultimoPeriodo: enviadosAntes[periodicidade] ?? "",
  enviadosAntes: { ...enviadosAntes, [was]: ultimoPeriodo },
});

/** Skips periods before a change of schedule. */
function noteSchedule(context: Context, plan: ReportPlanJson, before?: ReportPlanJson): ReportPlanJson {
  if (before && scheduled(before) === scheduled(plan)) return plan;
  // After a change from days to months, the current month has not been sent yet.
  const isOtherPeriod = before && before.periodicidade !== plan.periodicidade;
  mark(context, plan.id!, { agendadoEm: new Date().toISOString(), ...(isOtherPeriod && otherPeriod(plan, before)) });
  return context.records(ReportPlanSchema).get(plan.id!);
}

rule(ReportPlanService.method.createReportPlan, (request, context, generic) => {
  demandReport(request.reportPlan ?? {});
  return { reportPlan: noteSchedule(context, generic(request).reportPlan!) };
});

rule(ReportPlanService.method.updateReportPlan, (request, context, generic) =>
  // A transaction, so that a refused plan is not stored.
  context.transaction(() => {
    const before = context.records(ReportPlanSchema).get(request.id || request.reportPlan?.id || "");
    const { reportPlan = {} } = generic(request);
    demandReport(reportPlan);
    return { reportPlan: noteSchedule(context, reportPlan, before) };
  }),
);

rule(ReportPlanService.method.relatorios, () => ({
  relatorios: planReports().map(({ build: _build, permission: _permission, ...report }) => report),
}));

rule(ReportPlanService.method.simulaReportPlan, ({ reportPlan: plan = {} }, context) => {
  // It shows customers and what they buy or owe.
  context.demand("cadastros.pessoa.consulta");
  context.demand(demandReport(plan).permission);
  const now = new Date();
  const period = closedPeriod(plan, now);
  const { letters } = lettersOf(context, plan, period);
  const reached = letters.filter(({ recipient }) => addressesOf(plan, recipient).length);
  return {
    periodo: periodText(period),
    proximoEnvio: plan.situacao === "SITUACAO_INATIVO" ? undefined : nextSend(plan, now).toISOString(),
    totalDestinatarios: letters.length,
    semContato: letters.length - reached.length,
    limiteExcedido: letters.length > MOST,
    // Put customers with an address first, since the first one's message is shown.
    destinatarios: [...reached, ...letters.filter((letter) => !reached.includes(letter))]
      .slice(0, NAMED)
      .map(({ recipient: { person, emails, telefones } }) => ({
        pessoaId: person.id,
        nome: person.name,
        emails,
        telefones,
      })),
    ...reached[0]?.message,
  };
});

rule(ReportPlanService.method.enviaReportPlan, ({ id = "", forcar }, context) => {
  const plan = context.records(ReportPlanSchema).get(id);
  return sendPlan(context, id, closedPeriod(plan, new Date()), forcar);
});

const unsent = defineEvent({
  key: "relatorios.plano.parado",
  name: "Plano de relatórios não enviado",
  description: "Um plano chegou à hora do envio e não pôde sair",
  group: "relatorios",
  permission: "relatorios.plano.consulta",
});

everyMinute((store) => {
  const now = new Date();
  return forEachCompany(store, (context) => {
    for (const plan of context.records(ReportPlanSchema).list()) {
      if (!isOn(plan)) continue;
      const due = lastDue(plan, now);
      // Off until the evening: the customers get it in the morning.
      if (isNight(now) && now.getHours() !== due.getHours()) continue;
      const period = closedPeriod(plan, due);
      if (
        due.toISOString() <= (plan.agendadoEm ?? plan.fields?.createdAt ?? "") ||
        (plan.ultimoPeriodo ?? "") >= period.from
      )
        continue;
      // Stop after an error, which would repeat every minute. Its owner is notified, and can send the report by hand.
      const tellFault = (title: string, body: string) => {
        mark(context, plan.id!, { agendadoEm: now.toISOString() });
        notifyKeeper(context, { event: unsent, title, body, actionUrl: "/planos-relatorio" }, plan.fields?.userId);
      };
      try {
        const { enviados, falhas, periodo, resultado } = sendPlan(context, plan.id!, period);
        const title = enviados ? `"${plan.name}" não chegou a todos` : `"${plan.name}" não foi enviado`;
        if (falhas) tellFault(title, `${periodo}: ${resultado}.`);
      } catch (error) {
        if (!(error instanceof Refusal)) console.error(error);
        const reason = error instanceof Refusal ? error.message : "O relatório não pôde ser feito.";
        tellFault(`"${plan.name}" não foi enviado`, reason);
      }
    }
  });
});
