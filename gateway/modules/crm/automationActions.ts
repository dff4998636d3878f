/** Actions of automations on a deal. An action that cannot be done throws a refusal; the run notes it and goes on. */
import type { DealOutcomeJson, MessageJson } from "#schema/apps/message/message_pb.js";
import type { ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import type { ActionJson } from "#schema/crm_automation/crm_automation_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PersonSchema, type ContactJson, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { strangeField } from "../../../src/modules/crm/shared/completeRules.ts";
import { dealName } from "../../../src/modules/crm/shared/outcomes.ts";
import { activityTypeOrTask } from "../../../src/modules/crm/shared/activityTypes.ts";
import { isEmailAddress } from "../../../src/modules/messages/shared/addresses.ts";
import { fillVariables, variablesIn } from "../../../src/modules/messages/shared/variables.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { escapeHtml } from "../../core/pages.ts";
import { sendTest } from "../messages/shared/sending.ts";
import { hasBoughtLike } from "../orders/shared/inactivity.ts";
import { orders } from "../orders/shared/orders.ts";
import { usersOf } from "../people/shared/sellers.ts";
import { greetingName } from "../people/shared/contacts.ts";
import { refusalOf, refusesMailings } from "../privacy/shared/subscriptions.ts";
import { createActivity, dueIn } from "./shared/activities.ts";
import { closeDeal, moveDeal } from "./shared/deals.ts";
import { writeToCustomer } from "./customerMail.ts";

const notice = defineEvent({
  key: "crm.automacao",
  name: "Aviso de automação do funil",
  description: "Uma automação avisa sobre uma oportunidade",
  group: "crm",
  hasGroups: true,
  permission: "crm.deal.consulta",
});

type Parameters = Record<string, unknown>;

export function parametersOf({ configuration = "" }: ActionJson): Parameters {
  try {
    const read: unknown = JSON.parse(configuration || "{}");
    return typeof read === "object" && read !== null && !Array.isArray(read) ? (read as Parameters) : {};
  } catch {
    return {};
  }
}
const textOf = (value: unknown): string => (typeof value === "string" ? value.trim() : "");

/** The deal's customer, with the contact who has asked before the others. */
function askerOf(context: Context, { dealData = {} }: MessageJson): PersonJson | undefined {
  const person = context.records(PersonSchema).find(dealData.personId ?? "");
  const isAsker = ({ email }: ContactJson) => Boolean(email) && email?.trim().toLowerCase() === dealData.contactEmail;
  return (
    person && { ...person, contacts: person.contacts?.toSorted((a, b) => Number(isAsker(b)) - Number(isAsker(a))) }
  );
}

/** Values of variables such as "{{deal.title}}". */
function valuesOf(context: Context, deal: MessageJson): Record<string, string> {
  const data = deal.dealData ?? {};
  const org = context.orgs.find(context.orgId);
  return {
    "deal.title": dealName(deal.title),
    "deal.stage": data.stageName ?? "",
    "deal.pipeline": data.pipelineName ?? "",
    "deal.responsible": data.responsibleName ?? "",
    "deal.amount": formataDinheiro(data.amount, data.currency),
    "person.name": data.personName ?? "",
    "person.first_name": greetingName(askerOf(context, deal) ?? { name: data.personName }),
    "company.name": companyName(org),
  };
}

interface Mail {
  subject: string;
  content: string;
  integrationId: string;
  fromName: string;
}

/** Builds an e-mail. Line breaks of plain text are kept, and values of the deal are escaped. */
function mailOf(context: Context, deal: MessageJson | undefined, parameters: Parameters): Mail {
  const subject = textOf(parameters.subject);
  const body = textOf(parameters.body);
  if (!subject || !body) throw invalid("O e-mail desta regra está sem assunto ou sem texto.");
  const integrationId = textOf(parameters.integration_id);
  const from = textOf(parameters.from_email).toLowerCase();
  const account = integrationId ? context.records(IntegrationSchema).find(integrationId) : undefined;
  // The sender's address must belong to the account.
  const own = JSON.stringify([account?.name, account?.clientId, account?.basicFields]).toLowerCase();
  if (from && !(account && own.includes(`"${from}"`)))
    throw invalid(`O remetente "${from}" não é um endereço da conta de envio escolhida.`);
  const values = deal ? valuesOf(context, deal) : {};
  const isMarkup = /<(p|br|div|a|strong|b|ul|h\d)\b/i.test(body);
  return {
    subject: fillVariables(subject, values),
    content: fillVariables(isMarkup ? body : escapeHtml(body).replaceAll("\n", "<br>"), values, escapeHtml),
    integrationId,
    fromName: textOf(parameters.from_name),
  };
}

/**
 * Whether the customer has asked for the deal himself, or written again about it, after he had left the mailings: what follows
 * answers him.
 */
function hasAskedSince(context: Context, address: string, deal: MessageJson): boolean {
  const left = Date.parse(refusalOf(context, address)?.at ?? "");
  // Nobody of the staff has written what comes by a form or an ad.
  const asked = [
    ...(deal.creatorId ? [] : [deal.createdAt]),
    ...(deal.interactions ?? []).flatMap(({ authorId, createdAt }) => (authorId ? [] : [createdAt])),
  ];
  return asked.some((moment = "") => Date.parse(moment) > left);
}

function sendEmail(context: Context, deal: MessageJson, parameters: Parameters): string {
  const person = askerOf(context, deal);
  const address = person?.contacts?.find(({ email }) => email)?.email?.trim() ?? "";
  if (!isEmailAddress(address)) throw invalid("O cliente está sem e-mail.");
  if (refusesMailings(context, address) && !hasAskedSince(context, address, deal))
    throw invalid("O cliente pediu para não receber mensagens.");
  const strange = strangeField(parameters);
  if (strange) throw invalid(`O e-mail desta regra tem ${strange}, que o funil não conhece.`);
  const words = `${textOf(parameters.subject)} ${textOf(parameters.body)}`;
  if (!Number(deal.dealData?.amount) && variablesIn(words).includes("deal.amount"))
    throw invalid("O e-mail diz o valor, e a oportunidade está sem valor. Escreva você ao cliente.");
  const { subject, content, integrationId, fromName } = mailOf(context, deal, parameters);
  writeToCustomer(context, person, address, {
    title: subject,
    content,
    integrationId,
    creatorName: fromName || "Sistema",
    ...(fromName && { customFields: { senderName: fromName } }),
    documentId: deal.id,
  });
  return `Para ${address}`;
}

export function testEmail(
  context: Context,
  destination: string,
  deal: MessageJson | undefined,
  parameters: Parameters,
): void {
  if (!isEmailAddress(destination)) throw invalid(`"${destination}" não é um e-mail completo.`, "destination");
  const { subject, content, integrationId } = mailOf(context, deal, parameters);
  sendTest(context, {
    channel: "CHANNEL_EMAIL",
    participantIds: [destination],
    title: subject,
    content,
    integrationId,
  });
}

/** Tells the users whom the company has chosen, or the deal's responsible one; while he is away, they stand in for him. */
function tellUsers(context: Context, deal: MessageJson, parameters: Parameters): string {
  const title = fillVariables(textOf(parameters.title) || "{{deal.title}}", valuesOf(context, deal));
  const own = parameters.only_responsible ? usersOf(context, deal.dealData?.responsibleId) : [];
  const body = deal.dealData?.personName ?? "";
  const told = notifyKeeper(context, { event: notice, title, body, actionUrl: `/oportunidades?id=${deal.id}` }, own);
  if (!told) throw invalid("Ninguém recebe este aviso.");
  return told === 1 ? "1 pessoa avisada" : `${told} pessoas avisadas`;
}

/** Tells those who stand in for the responsible one of his task, while he has no access. */
function tellStandIns(context: Context, { title = "", responsibleId, dealId }: ActivityJson): void {
  const isAway =
    context.records(PersonSchema).find(responsibleId ?? "")?.usuarioId && !usersOf(context, responsibleId).length;
  if (!isAway) return;
  const body = "Quem responde pela oportunidade está sem acesso ao sistema.";
  notifyKeeper(context, { event: notice, title, body, actionUrl: `/oportunidades?id=${dealId}` });
}

/** Whether its quote became an order, or its order is paid: then nothing is lost, though nobody has closed the deal. */
const isSold = (context: Context, { id }: MessageJson): boolean =>
  orders(context).exists({ match: { origem: "crm.deal", origemId: id, situacao: "FECHADO" } });

/** Whether the customer has bought since the deal came into its stage: by its quote, or by any sale that may be it. */
function hasBought(context: Context, { id, dealData = {} }: MessageJson): boolean {
  const { personId, amount, stageEnteredAt = "" } = dealData;
  const since = { fieldName: "dataHoraFechamento", operator: "GTE" as const, value: stageEnteredAt };
  return (
    orders(context).exists({
      match: { origem: "crm.deal", origemId: id, situacao: "FECHADO" },
      conditions: [since],
    }) || hasBoughtLike(context, personId, amount, stageEnteredAt)
  );
}

/** Refuses to ask a customer who has bought whether he is still interested, though nobody has closed his deal. */
export function demandUnsold(context: Context, deal: MessageJson): void {
  if (hasBought(context, deal))
    throw invalid("O cliente comprou enquanto a oportunidade estava parada. Se foi esta venda, marque-a como ganha.");
}

type Action = (context: Context, deal: MessageJson, parameters: Parameters) => string;

export const actions: Record<string, Action> = {
  create_activity(context, deal, parameters) {
    const title = fillVariables(textOf(parameters.title) || "Dar andamento em {{deal.title}}", valuesOf(context, deal));
    const dueAt = dueIn(Math.max(0, Number(parameters.due_in_days ?? 1) || 0)).toISOString();
    const own =
      parameters.use_responsible === false
        ? {}
        : { responsibleId: deal.dealData?.responsibleId, responsibleName: deal.dealData?.responsibleName };
    const activity = createActivity(context, {
      dealId: deal.id,
      personId: deal.dealData?.personId,
      type: activityTypeOrTask(textOf(parameters.type)),
      title: title.slice(0, 200),
      dueAt,
      ...own,
    });
    tellStandIns(context, activity);
    return title;
  },
  send_email: sendEmail,
  move_stage(context, deal, parameters) {
    const stageId = textOf(parameters.stage_id);
    if (!stageId) throw invalid("A regra não diz para qual etapa mover.");
    return moveDeal(context, deal.id!, { stageId }).dealData?.stageName ?? "";
  },
  mark_outcome(context, deal, parameters) {
    const isWon = textOf(parameters.outcome) === "CONCLUDED" || !parameters.outcome || isSold(context, deal);
    const outcome = (isWon ? "DEAL_OUTCOME_CONCLUDED" : "DEAL_OUTCOME_LOST") satisfies DealOutcomeJson;
    closeDeal(context, deal.id!, { outcome, lossReasonId: textOf(parameters.loss_reason_id) });
    return outcome === "DEAL_OUTCOME_CONCLUDED" ? "Ganha" : "Perdida";
  },
  notify: tellUsers,
};
