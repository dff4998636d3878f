/** Billing plans: whom each of them charges on a day, and the charges that go out by themselves. */
import { BillingPlanSchema, BillingPlanService, type BillingPlanJson, type CanalJson } from "#schema/billingplan/billingplan_pb.js";
import { CobrancaService } from "#schema/contas/service_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { PedidoToolsService, type SimulaCobrancaItemJson } from "#schema/pedido/tools_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { sum } from "../../../src/core/money/money.ts";
import { chargeDays } from "../../../src/modules/orders/shared/billingDays.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { callRule, rule } from "../../core/rules.ts";
import { everyMinute } from "../../core/starting.ts";
import { attach, chargeFor, isClaimed } from "../billing/shared/charges.ts";
import { isWorking } from "../messages/shared/sending.ts";
import { attachmentsOf } from "./attachments.ts";
import { invoiceSeller } from "./sellerInvoices.ts";
import { addressesOf, channelsOf, claim, openDocuments, payerOf, TITLES, typeOf, type Billable } from "./billable.ts";

const plans = (context: Context) => context.records(BillingPlanSchema);
const isActive = ({ situacao }: BillingPlanJson) => situacao !== "SITUACAO_INATIVO";

// --- Which documents, and when

/** Whatever was charged, and when: a plan's message about a document leaves once a day, and on fixed days once at all. */
const CHARGED = "gateway.BillingCharge";
const keyOf = (plan: BillingPlanJson, { id }: Billable) => `${plan.id}/${id}`;
const chargedDays = ({ store, orgId }: Context, plan: BillingPlanJson, document: Billable): Day[] =>
  (plan.id ? (store.get(CHARGED, orgId, keyOf(plan, document))?.data.days as Day[] | undefined) : undefined) ?? [];

function openDays(context: Context, plan: BillingPlanJson, document: Billable): Day[] {
  const done = chargedDays(context, plan, document);
  if (plan.agenda === "AGENDA_DIA_DO_MES" && done.length) return [];
  return chargeDays(plan, document.date).filter((day) => !done.includes(day));
}

/** Of two plans for the same document the closer one charges it; of equal ones the older. */
function isOthers(context: Context, plan: BillingPlanJson, own: number, document: Billable, others: readonly BillingPlanJson[]): boolean {
  return others.some((other) => {
    const theirs = claim(context, other, document);
    return theirs > own || (theirs === own && (!plan.id || other.id! < plan.id));
  });
}

interface Run {
  day: Day;
  documents: Billable[];
  withOther: number;
  /** Pending, and the plan's own, whenever it charges them. */
  pending: number;
}

/** What the plan charges on the day, or on the next one after it on which there is anything. */
function runOf(context: Context, plan: BillingPlanJson, from: Day, isNext = false): Run {
  const others = plans(context).list().filter((other) => other.id !== plan.id && isActive(other) && typeOf(other) === typeOf(plan));
  const found: { document: Billable; day: Day }[] = [];
  let [withOther, pending] = [0, 0];
  for (const document of openDocuments(context, plan)) {
    // Who says that he has paid is left in peace until somebody has looked.
    if (isClaimed(context, document.id)) continue;
    const own = claim(context, plan, document);
    if (!own) continue;
    if (!document.isInvoice && isOthers(context, plan, own, document, others)) {
      withOther++;
      continue;
    }
    pending++;
    const day = openDays(context, plan, document).find((candidate) => (isNext ? candidate >= from : candidate === from));
    if (day) found.push({ document, day });
  }
  const day = found.reduce((first, entry) => (first && first <= entry.day ? first : entry.day), "") || from;
  return { day, documents: found.filter((entry) => entry.day === day).map(({ document }) => document), withOther, pending };
}

const hasAddress = (context: Context, plan: BillingPlanJson, document: Billable) => channelsOf(plan).some((canal) => addressesOf(context, plan, document, canal).length);

function whyNothing(context: Context, plan: BillingPlanJson, { documents, pending, withOther }: Run): string {
  if (!isActive(plan)) return "O plano está inativo.";
  if (plan.agenda === "AGENDA_DIA_DO_MES" && !plan.diasDoMes?.length) return "Escolha os dias do mês em que a cobrança sai.";
  if (!pending) return withOther ? "Outro plano já cobra todos os documentos pendentes." : "Nenhum documento pendente entra neste plano.";
  if (!documents.length) return "Nenhum documento tem cobrança marcada para este dia.";
  return documents.some((document) => hasAddress(context, plan, document)) ? "" : "Os clientes estão sem contato para os canais do plano.";
}

rule(PedidoToolsService.method.simulaCobranca, ({ billingPlan: plan = {}, data, proxima }, context) => {
  context.demand("vendas.plano_cobranca.consulta");
  const run = runOf(context, plan, data ? dayOf(data) : today(), proxima);
  const itens = run.documents.map((document): SimulaCobrancaItemJson => {
    const { id, numero, valor, date } = document;
    const payer = payerOf(plan, document);
    return { pedidoId: id, numero, pessoaId: payer, nome: nameOf(context, plan, document), valor, vencimento: startOf(date) };
  });
  return { itens, valorTotal: sum(itens.map(({ valor }) => valor)), comOutroPlano: run.withOther, semEnvio: whyNothing(context, plan, run), data: startOf(run.day) };
});

// --- Sending

const channels: Partial<Record<CanalJson, { name: string; account: keyof BillingPlanJson }>> = {
  CANAL_EMAIL: { name: "email", account: "emailIntegrationId" },
  CANAL_WHATSAPP: { name: "whatsapp", account: "whatsappIntegrationId" },
  CANAL_SMS: { name: "sms", account: "smsIntegrationId" },
};

/** Without an account of the company's own there is nobody who would send it. */
const canSend = (context: Context, canal: CanalJson): boolean =>
  canal === "CANAL_EMAIL" ||
  context.records(IntegrationSchema).list().some((account) =>
    isWorking(account) && (canal === "CANAL_SMS" ? account.channel === "CHANNEL_SMS" : account.channel === "CHANNEL_WHATSAPP" || account.channel === "CHANNEL_WHATSAPP_OFFICIAL"));

const isResold = ({ tipoGrupo }: BillingPlanJson) => tipoGrupo === "TIPO_GRUPO_VENDEDOR";
const nameOf = (context: Context, plan: BillingPlanJson, document: Billable) => (isResold(plan) ? context.records(PersonSchema).find(document.vendedorId)?.name : document.nome);

/** Documents of one payer, all of them titles or none: each address gets one message. */
async function charge(context: Context, plan: BillingPlanJson, documents: Billable[], areTitles = typeOf(plan) === TITLES): Promise<Billed> {
  const result: Billed = { sent: 0, problems: [] };
  for (const canal of channelsOf(plan)) {
    const { name, account } = channels[canal]!;
    if (!canSend(context, canal)) throw invalid(`Nenhuma conta de envio por ${name === "sms" ? "SMS" : "WhatsApp"} está conectada.`);
    const letters = Map.groupBy(documents.flatMap((document) => addressesOf(context, plan, document, canal).map((address) => ({ address, id: document.id }))), ({ address }) => address);
    for (const [address, letter] of letters) {
      const ids = letter.map(({ id }) => id);
      const to = canal === "CANAL_EMAIL" ? { email: address } : { telefone: address };
      const request = { channel: name, [account]: plan[account], together: true, ...(canal === "CANAL_EMAIL" && { email: address }) };
      const { files, problems } = canal === "CANAL_EMAIL" ? await attachmentsOf(context, plan, ids, areTitles) : { files: [], problems: [] };
      attach(context, files);
      result.problems.push(...problems);
      if (areTitles) await callRule(CobrancaService.method.sendPaymentLink, { ...request, ids, destinatarios: ids.map((contaId) => ({ contaId, ...to })) }, context);
      else await callRule(PedidoService.method.sendPaymentLink, { ...request, pedidos: ids.map((id) => ({ id, pessoa: to })) }, context);
      result.sent++;
    }
  }
  return result;
}

const markCharged = (context: Context, plan: BillingPlanJson, documents: readonly Billable[], day: Day): void =>
  documents.forEach((document) => context.store.put(CHARGED, context.orgId, { id: keyOf(plan, document), data: { days: [...chargedDays(context, plan, document), day] } }));

/** What a seller has not been charged for becomes one receivable in his name, and he hears of it with what he owes already. */
async function chargeSeller(context: Context, plan: BillingPlanJson, documents: Billable[], day: Day): Promise<Billed> {
  const seller = context.records(PersonSchema).get(documents[0]!.vendedorId);
  if (!hasAddress(context, plan, documents[0]!)) throw invalid("o vendedor está sem contato para os canais do plano.");
  const [known, news] = [documents.filter(({ isInvoice }) => isInvoice), documents.filter(({ isInvoice }) => !isInvoice)];
  // Stored together: after a stop in between, the invoice is there and nothing is gathered twice.
  const { owed, problems } = context.transaction(() => {
    const { invoice, problems: refused } = news.length ? invoiceSeller(context, plan, seller, news, typeOf(plan) === TITLES) : { invoice: undefined, problems: [] };
    const all = invoice ? [...known, { ...news[0]!, id: invoice.id!, numero: invoice.numero!, isInvoice: true } as const] : known;
    markCharged(context, plan, all, day);
    return { owed: all, problems: refused };
  });
  const { sent, problems: further } = owed.length ? await charge(context, plan, owed, true) : { sent: 0, problems: [] };
  return { sent, problems: [...problems, ...further] };
}

export interface Billed {
  sent: number;
  problems: string[];
}

/** The charges of a day. They go out in the name of who keeps the plan, so his rights decide what it reaches. */
export async function runPlan(clock: Context, plan: BillingPlanJson, day: Day = today()): Promise<Billed> {
  const result: Billed = { sent: 0, problems: [] };
  const user = plan.userId ? clock.users.find(plan.userId) : undefined;
  if (!user) return { sent: 0, problems: [`${plan.name}: quem criou o plano não usa mais o sistema. Salve o plano de novo.`] };
  const context = new Context(clock.store, { user, orgId: clock.orgId });
  chargeFor(context, plan);
  const { documents } = runOf(context, plan, day);
  // On fixed days each customer hears of all his documents at once, and a seller always of all that he resells.
  const isJoint = plan.agenda === "AGENDA_DIA_DO_MES" || isResold(plan);
  for (const group of Map.groupBy(documents, (document) => (isJoint && payerOf(plan, document)) || document.id).values()) {
    try {
      // Kept before the message leaves: after a stop in between, nobody is charged twice.
      if (!isResold(plan)) context.transaction(() => markCharged(context, plan, group, day));
      const { sent, problems } = await (isResold(plan) ? chargeSeller(context, plan, group, day) : charge(context, plan, group));
      result.sent += sent;
      result.problems.push(...problems.map((problem) => `${nameOf(context, plan, group[0]!) || `Nº ${group[0]!.numero}`}: ${problem}`));
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      result.problems.push(`${nameOf(context, plan, group[0]!) || `Nº ${group[0]!.numero}`}: ${failure.message}`);
    }
  }
  return result;
}

async function runPlans(clock: Context, isDue: (plan: BillingPlanJson) => boolean): Promise<Billed> {
  const total: Billed = { sent: 0, problems: [] };
  for (const plan of plans(clock).list().filter((candidate) => isActive(candidate) && isDue(candidate))) {
    const { sent, problems } = await runPlan(clock, plan);
    total.sent += sent;
    total.problems.push(...problems);
  }
  return total;
}

const USUAL_HOUR = 10;
const RUNS = "gateway.BillingRun";

everyMinute(async (store) => {
  const now = new Date();
  const day = dayOf(now);
  for (const { id: orgId = "" } of new Context(store).orgs.list({ match: { status: "STATUS_ACTIVE" } })) {
    const clock = new Context(store, { orgId });
    await runPlans(clock, ({ id = "", hora }) => {
      const isTime = now.getHours() >= (hora || USUAL_HOUR);
      const last = store.get(RUNS, orgId, id)?.data.day as string | undefined;
      // A new plan begins with its next hour.
      if (last === undefined) store.put(RUNS, orgId, { id, data: { day: isTime ? day : "" } });
      if (last === undefined || !isTime || last >= day) return false;
      store.put(RUNS, orgId, { id, data: { day } });
      return true;
    }).then(({ problems }) => problems.forEach((problem) => console.warn(`Company ${orgId}: ${problem}`)));
  }
});

const told = ({ sent, problems }: Billed) => [sent === 1 ? "1 cobrança enviada." : `${sent} cobranças enviadas.`, ...problems].join(" ");

rule(PedidoToolsService.method.sendAutomaticBilling, async ({ orgId = "", details = "" }, context) => {
  context.orgs.get(orgId);
  const result = await runPlans(new Context(context.store, { orgId }), ({ id }) => !details || id === details);
  return { status: result.problems.length ? "PARCIAL" : "CONCLUIDO", message: told(result) };
});

defineJob({
  name: "vendas.cobrancas",
  description: "Envia as cobranças que os planos marcam para hoje; as que já saíram não saem de novo",
  run: async ({ store, orgs }) => {
    const total: Billed = { sent: 0, problems: [] };
    for (const { id: orgId = "" } of orgs.list({ match: { status: "STATUS_ACTIVE" } })) {
      const { sent, problems } = await runPlans(new Context(store, { orgId }), () => true);
      total.sent += sent;
      total.problems.push(...problems);
    }
    return told(total);
  },
});

// --- Who keeps a plan answers for what it sends

const kept = (context: Context, billingPlan: BillingPlanJson = {}): BillingPlanJson => ({ ...billingPlan, userId: context.user.id, userName: context.user.name });

rule(BillingPlanService.method.create, (request, context, generic) => generic({ ...request, billingPlan: kept(context, request.billingPlan) }));
rule(BillingPlanService.method.update, (request, context, generic) => {
  const paths = request.updateMask?.paths;
  return generic({ ...request, billingPlan: kept(context, request.billingPlan), ...(paths?.length && { updateMask: { paths: [...paths, "userId", "userName"] } }) });
});
