/** Billing plans: which documents each plan charges on a day, and the automatic messages. */
import {
  BillingPlanSchema,
  BillingPlanService,
  type BillingPlanJson,
  type CanalJson,
} from "#schema/billingplan/billingplan_pb.js";
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { CobrancaService } from "#schema/contas/service_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { PedidoToolsService, type SimulaCobrancaItemJson } from "#schema/pedido/tools_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { sum } from "../../../src/core/money/money.ts";
import { chargeDays, hasCharges, planProblem } from "../../../src/modules/orders/shared/billingDays.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { isTimeFor } from "../../core/night.ts";
import { defineEvent, keeperOf, notifyKeeper } from "../../core/notifications.ts";
import { inPortions } from "../../core/pieces.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { callRuleNow, rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import {
  attach,
  billings,
  chargeFor,
  isChargedByHand,
  isClaimed,
  PATIENCE,
  sentAt,
  settleCharges,
  unheldClaims,
} from "../billing/shared/charges.ts";
import { isWorking } from "../messages/shared/sending.ts";
import { attachmentsOf, type Attached } from "./attachments.ts";
import { invoiceSeller } from "./sellerInvoices.ts";
import {
  addressesOf,
  channelsOf,
  claim,
  openDocuments,
  payerOf,
  stillOpen,
  TITLES,
  typeOf,
  type Billable,
} from "./billable.ts";

const plans = (context: Context) => context.records(BillingPlanSchema);
const isActive = ({ situacao }: BillingPlanJson) => situacao !== "SITUACAO_INATIVO";

// --- Due documents

/** Records of when each plan last ran. */
const RUNS = "gateway.BillingRun";
interface LastRun {
  day: Day;
  isOpen?: boolean;
  /** First day of missed charges that the run makes up for. */
  since?: Day;
}

/** Days on which a plan has charged a document, so that it does so at most once a day, or on fixed days of the month only once. */
const CHARGED = "gateway.BillingCharge";
const keyOf = (plan: BillingPlanJson, { id }: Pick<Billable, "id">) => `${plan.id}/${id}`;
const chargedDays = ({ store, orgId }: Context, plan: BillingPlanJson, document: Pick<Billable, "id">): Day[] =>
  (plan.id ? (store.get(CHARGED, orgId, keyOf(plan, document))?.data.days as Day[] | undefined) : undefined) ?? [];

function openDays(context: Context, plan: BillingPlanJson, document: Billable): Day[] {
  const done = chargedDays(context, plan, document);
  if (plan.agenda === "AGENDA_DIA_DO_MES" && done.length) return [];
  return chargeDays(plan, document.date).filter((day) => !done.includes(day));
}

/** Whether another plan has charged the document today, for instance before this one replaced it. */
const isChargedByOther = (context: Context, plan: BillingPlanJson, { id }: Billable, day: Day): boolean =>
  billings(context)
    .list({ match: { originId: id } })
    .some(
      ({ billingPlanId, status, createdAt = "" }) =>
        billingPlanId && billingPlanId !== plan.id && status !== "BILLING_STATUS_FAILED" && dayOf(createdAt) === day,
    );

/** Whether the plan charges the document on this day, or missed a charge since `first`. Several missed charges are made up for by one message. */
const isDue = (context: Context, plan: BillingPlanJson, document: Billable, day: Day, first: Day): boolean =>
  openDays(context, plan, document).some(
    (wanted) =>
      wanted === day ||
      (wanted >= first && wanted < day && chargedDays(context, plan, document).every((charged) => charged < wanted)),
  ) && !isChargedByOther(context, plan, document, day);

/** Whether another plan charges the document: the more specific one does, and among equals the older. */
function isOthers(
  context: Context,
  plan: BillingPlanJson,
  own: number,
  document: Billable,
  others: readonly BillingPlanJson[],
): boolean {
  return others.some((other) => {
    const theirs = claim(context, other, document);
    return theirs > own || (theirs === own && (!plan.id || other.id! < plan.id));
  });
}

/** Number of days after which a missed charge is dropped, if the customer had another one before. */
const LATEST = 7;

/** The first day whose missed charges are still sent: while the system was off, or while a customer claimed to have paid. */
function firstDays(context: Context, plan: BillingPlanJson, day: Day): (document: Pick<Billable, "id">) => Day {
  const { since = day } = (context.store.get(RUNS, context.orgId, plan.id ?? "")?.data ?? {}) as Partial<LastRun>;
  const recent = [since, addDays(day, -LATEST)].sort()[1]!;
  const claims = unheldClaims(context, addDays(day, -LATEST - PATIENCE));
  return (document) => {
    const first = chargedDays(context, plan, document).length ? recent : since;
    return [first, claims.get(document.id) ?? day].sort()[0]!;
  };
}

interface Run {
  day: Day;
  documents: Billable[];
  withOther: number;
  /** Number of open documents that the plan charges at some time. */
  pending: number;
  /** Documents whose customers say that they have paid. */
  claimed: Billable[];
}

/** The documents that the plan charges on a day or, with `isNext`, on the next day with any. */
async function runOf(
  context: Context,
  plan: BillingPlanJson,
  from: Day,
  isNext = false,
  isLeft = (id: string) => isClaimed(context, id),
  firstDay: (document: Billable) => Day = () => from,
): Promise<Run> {
  const others = plans(context)
    .list()
    .filter((other) => other.id !== plan.id && isActive(other) && hasCharges(other) && typeOf(other) === typeOf(plan));
  const found: { document: Billable; day: Day }[] = [];
  const claimed: Billable[] = [];
  let [withOther, pending] = [0, 0];
  await inPortions(openDocuments(context, plan), (document) => {
    // A customer who says that he has paid is not charged until somebody has checked.
    const own = claim(context, plan, document);
    if (!own) return;
    if (isLeft(document.id)) return void claimed.push(document);
    if (!document.isInvoice && isOthers(context, plan, own, document, others)) {
      withOther++;
      return;
    }
    pending++;
    const next = isNext && openDays(context, plan, document).find((candidate) => candidate >= from);
    if (next) found.push({ document, day: next });
    else if (!isNext && isDue(context, plan, document, from, firstDay(document))) found.push({ document, day: from });
  });
  const day = found.reduce((first, entry) => (first && first <= entry.day ? first : entry.day), "") || from;
  return {
    day,
    documents: found.filter((entry) => entry.day === day).map(({ document }) => document),
    withOther,
    pending,
    claimed,
  };
}

const hasAddress = (context: Context, plan: BillingPlanJson, document: Billable) =>
  channelsOf(plan).some((canal) => addressesOf(context, plan, document, canal).length);

function whyNothing(context: Context, plan: BillingPlanJson, { documents, pending, withOther, claimed }: Run): string {
  if (!isActive(plan)) return "O plano está inativo.";
  if (plan.agenda === "AGENDA_DIA_DO_MES" && !plan.diasDoMes?.length)
    return "Escolha os dias do mês em que a cobrança sai.";
  if (!documents.length && claimed.length) {
    const names = [...new Set(claimed.map((document) => nameOf(context, plan, document) || `nº ${document.numero}`))];
    const shown = names.length > 3 ? [...names.slice(0, 3), `mais ${names.length - 3}`] : names;
    return `${new Intl.ListFormat("pt-BR").format(shown)} ${names.length > 1 ? "dizem" : "diz"} que já ${names.length > 1 ? "pagaram" : "pagou"}. Confira se o dinheiro chegou; sem ele, o plano volta a cobrar depois de ${PATIENCE} dias.`;
  }
  if (!pending)
    return withOther
      ? "Outro plano já cobra todos os documentos pendentes."
      : "Nenhum documento pendente entra neste plano.";
  if (!documents.length) return "Nenhum documento tem cobrança marcada para este dia.";
  return documents.some((document) => hasAddress(context, plan, document))
    ? ""
    : "Os clientes estão sem contato para os canais do plano.";
}

rule(PedidoToolsService.method.simulaCobranca, async ({ billingPlan: plan = {}, data, proxima }, context) => {
  context.demand("vendas.plano_cobranca.consulta");
  const run = await runOf(context, plan, data ? dayOf(data) : today(), proxima);
  const itemOf = (document: Billable): SimulaCobrancaItemJson => {
    const { id, numero, valor, date } = document;
    const payer = payerOf(plan, document);
    return {
      pedidoId: id,
      numero,
      pessoaId: payer,
      nome: nameOf(context, plan, document),
      valor,
      vencimento: startOf(date),
    };
  };
  const [reached, unreached] = [true, false].map((isReached) =>
    run.documents.filter((document) => hasAddress(context, plan, document) === isReached),
  );
  const itens = reached!.map(itemOf);
  return {
    itens,
    valorTotal: sum(itens.map(({ valor }) => valor)),
    comOutroPlano: run.withOther,
    semEnvio: whyNothing(context, plan, run),
    data: startOf(run.day),
    semContato: unreached!.map(itemOf),
  };
});

// --- Sending

const channels: Partial<Record<CanalJson, { name: string; account: keyof BillingPlanJson }>> = {
  CANAL_EMAIL: { name: "email", account: "emailIntegrationId" },
  CANAL_WHATSAPP: { name: "whatsapp", account: "whatsappIntegrationId" },
  CANAL_SMS: { name: "sms", account: "smsIntegrationId" },
};

/** Without an account for the channel, the company cannot send. */
const canSend = (context: Context, canal: CanalJson): boolean =>
  canal === "CANAL_EMAIL" ||
  context
    .records(IntegrationSchema)
    .list()
    .some(
      (account) =>
        isWorking(account) &&
        (canal === "CANAL_SMS"
          ? account.channel === "CHANNEL_SMS"
          : account.channel === "CHANNEL_WHATSAPP" || account.channel === "CHANNEL_WHATSAPP_OFFICIAL"),
    );

const isResold = ({ tipoGrupo }: BillingPlanJson) => tipoGrupo === "TIPO_GRUPO_VENDEDOR";
const nameOf = (context: Context, plan: BillingPlanJson, document: Billable) =>
  isResold(plan) ? context.records(PersonSchema).find(document.vendedorId)?.name : document.nome;

interface Letter {
  canal: CanalJson;
  address: string;
  /** Ids of the charged documents. */
  ids: string[];
}

/** The messages for a payer's documents: one for each address, but where somebody has charged them by hand today. */
const lettersOf = (context: Context, plan: BillingPlanJson, documents: readonly Billable[]): Letter[] =>
  channelsOf(plan).flatMap((canal) => {
    const wanted = documents.flatMap((document) =>
      addressesOf(context, plan, document, canal)
        .filter((address) => !isChargedByHand(context, document.id, address, today()))
        .map((address) => ({ address, id: document.id })),
    );
    return [...Map.groupBy(wanted, ({ address }) => address)].map(([address, list]) => ({
      canal,
      address,
      ids: list.map(({ id }) => id),
    }));
  });

type Files = Map<string, Attached>;
const filesKey = ({ ids }: Letter) => ids.join();

/** Makes the attachments. If a customer pays meanwhile, his message changes and needs others: repeat until all are there. */
async function filesFor(
  context: Context,
  plan: BillingPlanJson,
  areTitles: boolean,
  letters: () => Letter[],
): Promise<Files> {
  const files: Files = new Map();
  for (;;) {
    const letter = hasFiles(plan)
      ? letters().find((one) => one.canal === "CANAL_EMAIL" && !files.has(filesKey(one)))
      : undefined;
    if (!letter) return files;
    files.set(filesKey(letter), await attachmentsOf(context, plan, letter.ids, areTitles));
  }
}

const hasFiles = ({ anexos, anexarBoleto }: BillingPlanJson) => Boolean(anexos?.length || anexarBoleto);

function markCharged(context: Context, plan: BillingPlanJson, id: string, day: Day): void {
  const days = chargedDays(context, plan, { id });
  if (!days.includes(day))
    context.store.put(CHARGED, context.orgId, { id: keyOf(plan, { id }), data: { days: [...days, day] } });
}

/** Stores each message together with the note that it was sent, so that after a crash nobody is charged twice or left out. */
function sendLetters(
  context: Context,
  plan: BillingPlanJson,
  letters: readonly Letter[],
  day: Day,
  files: Files,
  areTitles = typeOf(plan) === TITLES,
): Billed {
  const result: Billed = { sent: 0, problems: [] };
  for (const letter of letters) {
    const { canal, address, ids } = letter;
    const { name, account } = channels[canal]!;
    const attached = canal === "CANAL_EMAIL" ? files.get(filesKey(letter)) : undefined;
    try {
      if (!canSend(context, canal))
        throw invalid(`Nenhuma conta de envio por ${name === "sms" ? "SMS" : "WhatsApp"} está conectada.`);
      const to = canal === "CANAL_EMAIL" ? { email: address } : { telefone: address };
      const request = {
        channel: name,
        [account]: plan[account],
        together: true,
        ...(canal === "CANAL_EMAIL" && { email: address }),
      };
      attach(context, attached?.files ?? []);
      context.transaction(() => {
        if (areTitles)
          callRuleNow(
            CobrancaService.method.sendPaymentLink,
            { ...request, ids, destinatarios: ids.map((contaId) => ({ contaId, ...to })) },
            context,
          );
        else
          callRuleNow(
            PedidoService.method.sendPaymentLink,
            { ...request, pedidos: ids.map((id) => ({ id, pessoa: to })) },
            context,
          );
        for (const id of ids) markCharged(context, plan, id, day);
      });
      result.sent++;
      result.problems.push(...(attached?.problems ?? []));
    } catch (failure) {
      result.problems.push(...refused(failure).problems);
    }
  }
  return result;
}

/** Gathers a seller's new documents into one receivable, and charges it with his older ones. */
async function chargeSeller(context: Context, plan: BillingPlanJson, documents: Billable[], day: Day): Promise<Billed> {
  const seller = context.records(PersonSchema).get(documents[0]!.vendedorId);
  if (!hasAddress(context, plan, documents[0]!)) throw invalid("o vendedor está sem contato para os canais do plano.");
  const [known, news] = [
    documents.filter(({ isInvoice }) => isInvoice),
    documents.filter(({ isInvoice }) => !isInvoice),
  ];
  // One transaction, so that a crash in between gathers nothing twice.
  const { owed, problems } = context.transaction(() => {
    const { invoice, problems: refused } = news.length
      ? invoiceSeller(context, plan, seller, news, typeOf(plan) === TITLES)
      : { invoice: undefined, problems: [] };
    const all = invoice
      ? [...known, { ...news[0]!, id: invoice.id!, numero: invoice.numero!, isInvoice: true } as const]
      : known;
    for (const { id } of all) markCharged(context, plan, id, day);
    return { owed: all, problems: refused };
  });
  const letters = lettersOf(context, plan, owed);
  const { sent, problems: further } = sendLetters(
    context,
    plan,
    letters,
    day,
    await filesFor(context, plan, true, () => letters),
    true,
  );
  return { sent, problems: [...problems, ...further] };
}

interface Billed {
  sent: number;
  problems: string[];
}

/** Sends the charges of a day. They are sent with the permissions of the plan's owner, or of who stands in for him. */
export async function runPlan(clock: Context, plan: BillingPlanJson, day: Day = today()): Promise<Billed> {
  const result: Billed = { sent: 0, problems: [] };
  const context = new Context(clock.store, { user: keeperOf(clock, plan.userId), orgId: clock.orgId });
  const begun = new Date().toISOString();
  chargeFor(context, plan);
  // Before those that failed are sent again.
  if (!isResold(plan)) tellLost(context, plan, day);
  // Ignore customers' claims here; they are checked right before each message.
  const firstDay = firstDays(context, plan, day);
  const { documents } = await runOf(context, plan, day, false, () => false, firstDay);
  // On fixed days of the month a customer gets one message for all documents, and a seller always does. Debts of one due date
  // go together too: who buys all season and pays after the harvest would get a dozen messages within a minute.
  const isJoint = plan.agenda === "AGENDA_DIA_DO_MES" || isResold(plan);
  const groupOf = (document: Billable) => {
    const payer = isJoint || typeOf(plan) === TITLES ? payerOf(plan, document) : "";
    return payer ? `${payer} ${isJoint ? "" : document.date}` : document.id;
  };
  const groups = [...Map.groupBy(documents, groupOf).values()];
  // Check again before each message: others came first, and the customer may have paid or been charged meanwhile.
  const due = (group: Billable[]) =>
    group.flatMap(
      (document) =>
        (isDue(context, plan, document, day, firstDay(document)) &&
          !isClaimed(context, document.id) &&
          stillOpen(context, plan, document)) ||
        [],
    );
  const note = ([first]: Billable[], { sent, problems }: Billed) => {
    result.sent += sent;
    result.problems.push(
      ...problems.map((problem) => `${nameOf(context, plan, first!) || `Nº ${first!.numero}`}: ${problem}`),
    );
  };
  if (isResold(plan)) {
    for (const group of groups) {
      const documents = due(group);
      if (documents.length) note(group, await chargeSeller(context, plan, documents, day).catch(refused));
    }
    tellProblems(context, plan, result);
    return result;
  }
  const unreached = new Map<number, string>();
  const letters = (group: Billable[]) => lettersOf(context, plan, due(group));
  for (const part of hasFiles(plan) ? groups.map((group) => [group]) : [groups]) {
    const files = await filesFor(context, plan, typeOf(plan) === TITLES, () => part.flatMap(letters));
    await inPortions(
      part,
      (group) => {
        const own = letters(group);
        // No message left: the document was paid meanwhile, or there is no address.
        const isUnreached = !own.length && due(group).some((document) => !hasAddress(context, plan, document));
        note(
          group,
          isUnreached
            ? { sent: 0, problems: ["o cliente está sem contato para os canais do plano."] }
            : sendLetters(context, plan, own, day, files),
        );
        if (isUnreached) unreached.set(result.problems.length - 1, group[0]!.id);
      },
      (turn) => context.transaction(turn),
    );
  }
  tellProblems(context, plan, { ...result, problems: withoutKnown(context, plan, result.problems, unreached) });
  tellUnknownBoletos(context, plan, begun);
  return result;
}

const unknown = defineEvent({
  key: "financeiro.boletos.sem_remessa",
  name: "Boletos enviados sem remessa",
  description: "Boletos foram aos clientes com as cobranças de um plano seu, e o banco ainda não os conhece",
  group: "financeiro",
  permission: "financeiro.boletos.altera",
});

/** Boletos that were issued for the charges can be paid only once somebody has sent the bank a file about them. */
function tellUnknownBoletos(context: Context, { anexarBoleto, userId = "" }: BillingPlanJson, since: string): void {
  const conditions = [{ fieldName: "emissao", operator: "GTE" as const, value: since }];
  const count = anexarBoleto ? context.records(BoletoSchema).count({ match: { situacao: "EMITIDO" }, conditions }) : 0;
  if (!count) return;
  const title = `${countText(count, "boleto espera", "boletos esperam")} a remessa`;
  const body = "Os clientes já os receberam com as cobranças, e o banco só os aceita depois da remessa.";
  notifyKeeper(context, { event: unknown, title, body, actionUrl: "/boletos" }, userId);
}

const unsent = defineEvent({
  key: "vendas.cobranca.nao_enviada",
  name: "Cobranças que não saíram",
  description: "Um plano de cobrança seu não alcançou todos os clientes do dia",
  group: "vendas",
  permission: "vendas.plano_cobranca.consulta",
});
const MOST_TOLD = 10;

const UNREACHED = "gateway.UnreachedCustomers";
const UNREACHED_DAYS = 60;
/** A plan charges the same document on several days: that its customer has no address is told once. */
function withoutKnown(
  { store, orgId }: Context,
  { id = "" }: BillingPlanJson,
  problems: readonly string[],
  unreached: ReadonlyMap<number, string>,
): string[] {
  const told = Object.entries((store.get(UNREACHED, orgId, id)?.data ?? {}) as Record<string, Day>);
  const known = Object.fromEntries(told.filter(([, day]) => day > addDays(today(), -UNREACHED_DAYS)));
  const news = problems.filter((_, place) => !known[unreached.get(place) ?? ""]);
  const documents = [...unreached.values()].map((document) => [document, known[document] ?? today()] as const);
  if (documents.length) store.put(UNREACHED, orgId, { id, data: { ...known, ...Object.fromEntries(documents) } });
  return news;
}

/**
 * Notifies the plan's owner of charges that left and arrived by no channel, such as at a mistyped number: he believes that these
 * customers are reminded.
 */
function tellLost(context: Context, plan: BillingPlanJson, day: Day): void {
  settleCharges(context);
  const since = startOf(addDays(day, -LATEST));
  const lost = new Map<string, string>();
  for (const billing of billings(context).list({
    match: { billingPlanId: plan.id!, status: "BILLING_STATUS_FAILED" },
  })) {
    const { originId = "", history = [] } = billing;
    const document = sentAt(billing) >= since ? stillOpen(context, plan, { id: originId } as Billable) : undefined;
    const hasArrived = () =>
      billings(context)
        .list({ match: { originId } })
        .some((other) => other.status !== "BILLING_STATUS_FAILED" && dayOf(sentAt(other)) >= dayOf(sentAt(billing)));
    if (document && !hasArrived())
      lost.set(
        originId,
        `${nameOf(context, plan, document) || `Nº ${document.numero}`}: ${history.at(-1)?.description}`,
      );
  }
  const news = withoutKnown(context, plan, [...lost.values()], new Map([...lost.keys()].entries()));
  if (!news.length) return;
  const title = `${plan.name}: ${countText(news.length, "cobrança não chegou", "cobranças não chegaram")}`;
  const body = news.slice(0, MOST_TOLD).join("\n");
  notifyKeeper(context, { event: unsent, title, body, actionUrl: "/cobrancas" }, plan.userId);
}

/** Notifies the plan's owner of customers who could not be reached. */
function tellProblems(context: Context, { name, userId = "" }: BillingPlanJson, { problems }: Billed): void {
  if (!problems.length) return;
  const more = problems.length > MOST_TOLD ? ` E mais ${problems.length - MOST_TOLD}.` : "";
  notifyKeeper(
    context,
    {
      event: unsent,
      title: `${name}: ${problems.length === 1 ? "1 cobrança não saiu" : `${problems.length} cobranças não saíram`}`,
      body: problems.slice(0, MOST_TOLD).join("\n") + more,
      actionUrl: "/cobrancas/planos",
    },
    userId,
  );
}

function refused(failure: unknown): Billed {
  if (!(failure instanceof Refusal)) throw failure;
  return { sent: 0, problems: [failure.message] };
}

async function runPlans(
  clock: Context,
  isDue: (plan: BillingPlanJson) => boolean,
  ended = (_plan: BillingPlanJson) => {},
): Promise<Billed> {
  const total: Billed = { sent: 0, problems: [] };
  for (const plan of plans(clock)
    .list()
    .filter((candidate) => isActive(candidate) && isDue(candidate))) {
    const { sent, problems } = await runPlan(clock, plan).finally(() => ended(plan));
    total.sent += sent;
    total.problems.push(...problems);
  }
  return total;
}

const USUAL_HOUR = 10;

/** What falls into the time in which somebody has switched a plan off, or had deleted it, is not missed. */
function missNothing({ store, orgId }: Pick<Context, "store" | "orgId">, { id = "" }: BillingPlanJson): void {
  const yesterday = addDays(today(), -1);
  if (String(store.get(RUNS, orgId, id)?.data.day ?? yesterday) < yesterday)
    store.put(RUNS, orgId, { id, data: { day: yesterday } });
}
beforeRestoring(BillingPlanSchema, missNothing);

/** Runs each plan once a day, at its hour. */
export async function tickPlans(store: Store): Promise<void> {
  const now = new Date();
  const day = dayOf(now);
  await forEachCompany(store, async (clock) => {
    const { orgId } = clock;
    const yesterday = addDays(day, -1);
    for (const plan of plans(clock).list({ match: { situacao: "SITUACAO_INATIVO" } })) missNothing(clock, plan);
    const hasTurn = ({ id = "", hora }: BillingPlanJson) => {
      const { day: last, isOpen, since } = (store.get(RUNS, orgId, id)?.data ?? {}) as Partial<LastRun>;
      // Where the system is always off at the plan's hour, the charges leave on the next morning.
      const isMissed = last !== undefined && last < yesterday;
      const isTime = isTimeFor(isMissed ? Math.min(hora || USUAL_HOUR, USUAL_HOUR) : hora || USUAL_HOUR, now);
      // A new plan first runs at its next hour.
      if (last === undefined) store.put(RUNS, orgId, { id, data: { day: isTime ? day : yesterday } });
      // `isOpen`: the last run was interrupted, and is continued.
      if (last === undefined || !isTime || (last >= day && !isOpen)) return false;
      const missed = isOpen ? (since ?? last) : last && addDays(last, 1);
      store.put(RUNS, orgId, { id, data: { day, isOpen: true, since: missed || day } });
      return true;
    };
    await runPlans(
      clock,
      hasTurn,
      ({ id = "" }) => void (store.isOpen && store.put(RUNS, orgId, { id, data: { day } })),
    ).then(({ problems }) => problems.forEach((problem) => console.warn(`Company ${orgId}: ${problem}`)));
  });
}
everyMinute(tickPlans);

const told = ({ sent, problems }: Billed) =>
  [sent === 1 ? "1 cobrança enviada." : `${sent} cobranças enviadas.`, ...problems].join(" ");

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

// --- Saving a plan, whose owner is whoever saved it last

function kept(context: Context, billingPlan: BillingPlanJson = {}, next = billingPlan): BillingPlanJson {
  const problem = planProblem(next);
  if (problem) throw invalid(problem, "billingPlan.diasDeEnvio");
  const isMonthly = next.agenda === "AGENDA_DIA_DO_MES";
  return {
    ...billingPlan,
    cobrarAPartirDe: isMonthly ? billingPlan.cobrarAPartirDe : undefined,
    userId: context.user.id,
    userName: context.user.name,
  };
}

rule(BillingPlanService.method.create, (request, context, generic) =>
  generic({ ...request, billingPlan: kept(context, request.billingPlan) }),
);
rule(BillingPlanService.method.update, (request, context, generic) => {
  const { id = "", billingPlan = {}, updateMask } = request;
  const paths = updateMask?.paths;
  const next = changed(BillingPlanSchema, plans(context).get(id || billingPlan.id || ""), billingPlan, updateMask);
  return generic({
    ...request,
    billingPlan: kept(context, billingPlan, next),
    ...(paths?.length && { updateMask: { paths: [...paths, "userId", "userName"] } }),
  });
});
