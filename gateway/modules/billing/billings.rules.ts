/** The register of sent charges, its dashboard, and the page on which customers say that they have paid. */
import {
  BillingSchema,
  BillingService,
  type BillingJson,
  type DashboardDayJson,
  type DashboardGroupJson,
} from "#schema/billing/billing_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { Context } from "../../core/context.ts";
import { notFound } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { followQueue, lookAgain } from "../messages/shared/sending.ts";
import { addressNow } from "../people/shared/contacts.ts";
import { orders } from "../orders/shared/orders.ts";
import { openDebtsOfSale } from "../orders/shared/saleTitles.ts";
import { titles, toPay } from "../titles/shared/titles.ts";
import { billings, isClaimed, PATIENCE, sentAt, settleCharges, stateEntry } from "./shared/charges.ts";

/**
 * The origin type of a charge on a receivable title. A charge with any other origin type is looked
 * up among the orders.
 */
const TITLES = "contareceber";

/**
 * Only "owed" and "credited" leave the customer something to pay; the other three close the
 * document for him.
 */
type Fate = "owed" | "credited" | "paid" | "cancelled" | "others";

/**
 * The state of the charged document. One that was deleted or replaced counts as cancelled; one that has another customer by
 * now as "others". What was put on credit, such as on a boleto, is asked for there, and not paid yet.
 */
function fateOf(context: Context, { originType, originId = "", contact }: BillingJson): Fate {
  // A charge without a contact id can't belong to someone else, so it skips this test. A document
  // without a person does count as another customer's when the charge names one.
  const isOthers = (personId = "") => Boolean(contact?.id) && personId !== contact!.id;
  if (originType === TITLES) {
    // A deleted title gives an empty object, so it matches none of the states below and ends as
    // "cancelled".
    const { situacao, faturaId, pessoaId } = titles(context).find(originId) ?? {};
    if (situacao && isOthers(pessoaId)) return "others";
    if (situacao === "PENDENTE") return "owed";
    // A settled title that carries a faturaId was replaced rather than paid, so it counts as
    // cancelled and stays out of the paid figures.
    return situacao === "QUITADO" && !faturaId ? "paid" : "cancelled";
  }
  const order = orders(context).find(originId) ?? {};
  // The default makes a deleted order "CANCELADO". It leaves on the next line, so the empty object
  // never reaches openDebtsOfSale.
  const { situacao = "CANCELADO", divida, pessoa } = order;
  if (situacao === "CANCELADO" || situacao === "USADO EM MESCLAGEM") return "cancelled";
  if (isOthers(pessoa?.id)) return "others";
  // A missing divida becomes NaN, which isn't above 0. A pending order without debt therefore goes
  // on to the last line, as a completed one does.
  if (situacao === "PENDENTE" && Number(divida) > 0) return "owed";
  // The sale itself owes nothing here, but while a title made from it is open the money hasn't
  // come.
  return openDebtsOfSale(context, order).length ? "credited" : "paid";
}

/** Whether the customer has something to pay, or to say that he has. */
const isOpen = (fate: Fate): boolean => fate === "owed" || fate === "credited";

const CLAIMED = "BILLING_STATUS_PAYMENT_CLAIMED";
/**
 * Starts each note that followQueue writes about a held message, and is how it recognises its own
 * notes later. With another text, charges already noted as held would not get the note that
 * sending goes on.
 */
const HELD = "Aguardando. ";

/** What the customer owes of the charged document by now. */
const owedNow = (context: Context, { originType, originId = "" }: BillingJson): Cents =>
  originType === TITLES ? toPay(titles(context).get(originId)) : toCents(orders(context).get(originId).divida);

/** Why a plan would leave the customer in peace by now, if it would. */
function whyInPeace(context: Context, { billingPlanId, originId = "" }: BillingJson): string {
  // An empty answer means that nothing speaks against sending. A charge without a plan always gets
  // it, so the checks below hold back only what a plan has sent.
  if (!billingPlanId) return "";
  const plan = context.records(BillingPlanSchema).find(billingPlanId);
  if (!plan || plan.situacao === "SITUACAO_INATIVO") return "O plano de cobrança foi desligado antes do envio.";
  if (isClaimed(context, originId)) return "O cliente disse antes do envio que já pagou.";
  const { status } = orders(context).find(originId)?.contract ?? {};
  return status === "CONTRACT_STATUS_SUSPENDED" ? "O contrato foi suspenso antes do envio." : "";
}

/** Whether the same address has got, or is to get, a newer charge of the document: this one has waited for days, such as for its account. */
function isReplaced(context: Context, billing: BillingJson): boolean {
  const { id, originId, channel, contact } = billing;
  // Only a strictly newer charge replaces this one: with equal times, two charges would each give
  // way to the other and neither would go out. Failed ones don't count, as they would leave the
  // customer without any charge. Both email and phone must match, so a charge to another address
  // replaces nothing.
  return billings(context)
    .list({ match: { originId, channel } })
    .some(
      (other) =>
        other.id !== id &&
        other.status !== "BILLING_STATUS_FAILED" &&
        sentAt(other) > sentAt(billing) &&
        other.contact?.email === contact?.email &&
        other.contact?.phone === contact?.phone,
    );
}

/** Stops queued charges whose document was paid, also in part, or cancelled, or whose address was corrected. */
lookAgain((context, { id, participantIds = [] }) => {
  // One message can carry several charges, so the decision is made for all of them together. A
  // returned text stops the message and gives the reason; undefined lets it go.
  const own = billings(context).list({ match: { messageId: id } });
  const personId = own[0]?.contact?.id ?? "";
  // The address is checked before any debt, because even a correct charge must not reach someone
  // who isn't the customer. The "@" tells an email address from a phone number.
  const former = participantIds.find(
    (address) => addressNow(context, personId, address.includes("@") ? "email" : "phone", address) !== address,
  );
  if (former) return `O contato do cliente mudou antes do envio, e ${former} pode ser de outra pessoa. Cobre de novo.`;
  const fates = own.map((billing) => fateOf(context, billing));
  // The fates stand in the same order as the charges, so the index joins them. A single owed
  // document is enough to keep the message going past the reasons at the end.
  const owed = own.filter((_, index) => fates[index] === "owed");
  const reasons = owed.map((billing) => whyInPeace(context, billing));
  // Every owed charge needs a reason. With two owed and the reasons "O cliente disse…" and "", the
  // message still goes out for the second. The test of the first entry also covers an empty list,
  // for which every() is true.
  if (reasons[0] && reasons.every(Boolean)) return reasons[0];
  if (owed.length && owed.every((billing) => isReplaced(context, billing)))
    return "Outra cobrança mais nova do mesmo documento vai no lugar desta.";
  // The page of a message on several documents says what is left of each.
  if (own.length === 1 && owed.some((billing) => owedNow(context, billing) < toCents(billing.value)))
    return "O cliente deve menos do que a mensagem diz, porque algo mudou antes do envio. Cobre de novo.";
  // A message without charges isn't judged here, and one with something still owed goes out. Below
  // this line nothing is owed, and the order of the checks picks the reason for mixed fates: one
  // paid and one cancelled document give "pago".
  if (!fates.length || owed.length) return undefined;
  if (fates.includes("others")) return "O documento é de outro cliente agora. Cobre de novo.";
  if (fates.includes("credited"))
    return "O documento ficou a prazo antes do envio, e é cobrado pelas contas a receber.";
  return `O documento foi ${fates.includes("paid") ? "pago" : "cancelado"} antes do envio.`;
});

// Notes in a queued charge why it was not sent yet.
followQueue((context, _account, why, messages) => {
  const waiting = new Set(messages);
  for (const billing of billings(context).list({ match: { status: "BILLING_STATUS_PENDING" } })) {
    // The pending charges of the whole company are listed, but the call speaks only of the given
    // messages.
    if (!waiting.has(billing.messageId!)) continue;
    const { description = "" } = billing.history?.at(-1) ?? {};
    const isHeld = description.startsWith(HELD);
    // Writes only when the state changes, since the queue may report the same thing many times. A
    // first reason X adds "Aguardando. X" and a repeated X adds nothing; once the reason is gone,
    // "O envio continua." is added once, because that note no longer starts with the prefix.
    if (why ? description !== HELD + why : isHeld)
      billings(context).update(
        billing.id!,
        {
          ...billing,
          history: [
            ...(billing.history ?? []),
            stateEntry(context, "BILLING_STATUS_PENDING", why ? HELD + why : "O envio continua."),
          ],
        },
        { version: false },
      );
  }
});

rule(BillingService.method.list, (request, context, generic) => {
  // Runs before the generic list, so that whatever it changes is already in the answer and in the
  // filter by status.
  settleCharges(context);
  const { filter = {} } = request;
  return generic({
    ...request,
    filter: {
      ...filter,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" }],
    },
  });
});
// The comma keeps the same order as in the list: settle first, then read.
rule(BillingService.method.get, (request, context, generic) => (settleCharges(context), generic(request)));

// --- The dashboard

const channels: Record<string, string> = { email: "E-mail", whatsapp: "WhatsApp", sms: "SMS" };
const typeName = (type = "") => (type === TITLES ? "Contas a receber" : documentType(type).plural);

function groupsBy(
  list: BillingJson[],
  keyOf: (billing: BillingJson) => [key: string, label: string],
): DashboardGroupJson[] {
  // Each group takes its label from its first charge, so charges with one key but different
  // labels, such as a renamed plan, still form one group.
  return [...Map.groupBy(list, (billing) => keyOf(billing)[0])]
    .map(([key, own]) => ({ ...figures(own), key, label: keyOf(own[0]!)[1] }))
    .sort((a, b) => b.envios - a.envios);
}

const figures = (list: BillingJson[]) => {
  // A document charged several times counts once, with the value of its last charge in the list.
  // Charges of 100 and then 80 for one document and 50 for another give 3 envios, 2 documentos and
  // a valor of 130.
  const documents = new Map(list.map((billing) => [billing.originId, toCents(billing.value)]));
  return {
    envios: list.length,
    documentos: documents.size,
    valor: fromCents(addCents(documents.values())),
    falhas: list.filter(({ status }) => status === "BILLING_STATUS_FAILED").length,
    lidas: list.filter(({ status }) => status === "BILLING_STATUS_READ" || status === "BILLING_STATUS_PAYMENT_CLAIMED")
      .length,
  };
};

rule(BillingService.method.dashboard, ({ from, to, billingPlanId }, context) => {
  // Both bounds are inclusive, and a missing one leaves that side open.
  const conditions = [
    ...(from ? [{ fieldName: "createdAt", operator: "GTE" as const, value: from }] : []),
    ...(to ? [{ fieldName: "createdAt", operator: "LTE" as const, value: to }] : []),
  ];
  const list = billings(context).list({ conditions, match: { ...(billingPlanId && { billingPlanId }) } });
  const days: DashboardDayJson[] = [];
  const byDay = Map.groupBy(list, ({ createdAt }) => dayOf(createdAt!));
  // Without a start, the days begin at the earliest charge found. If there is none either, first
  // is undefined and the loop doesn't run.
  const [first, last] = [from ? dayOf(from) : [...byDay.keys()].sort()[0], to ? dayOf(to) : today()];
  // Days without charges get zeros, so the series has no gaps. It stops after 370 days, while the
  // totals still cover the whole range: from 1 January 2024 to the end of 2025, the last day
  // listed is 4 January 2025.
  for (let day = first; day && day <= last && days.length < 370; day = addDays(day, 1)) {
    const own = figures(byDay.get(day) ?? []);
    days.push({ day, envios: own.envios, falhas: own.falhas, valor: own.valor });
  }
  // Keeps one charge for each document, so that a document charged three times and then paid adds
  // its value to valorPago once. The fate is that of now, even if the payment came after the
  // chosen range.
  const documents = [...new Map(list.map((billing) => [billing.originId, billing])).values()];
  const paid = documents.filter((billing) => fateOf(context, billing) === "paid");
  return {
    total: { ...figures(list), key: "total", label: "Total" },
    canais: groupsBy(list, ({ channel = "" }) => [channel, channels[channel] ?? channel]),
    planos: groupsBy(list, ({ billingPlanId: id = "", billingPlanName }) => [id, billingPlanName || "Enviadas à mão"]),
    tipos: groupsBy(list, ({ originType = "" }) => [originType, typeName(originType)]),
    dias: days,
    pagos: paid.length,
    valorPago: sum(paid.map(({ value }) => value)),
    avisados: list.filter(({ status }) => status === "BILLING_STATUS_PAYMENT_CLAIMED").length,
  };
});

// --- The customer's page

function findPublic(store: Context["store"], orgId = "", id = ""): { context: Context; billing: BillingJson } {
  const context = new Context(store, { orgId });
  // An empty id, an unknown company and an unknown charge all end in the same error, so the
  // visitor isn't told which one was wrong.
  const billing = orgId && id && context.orgs.find(orgId) ? billings(context).find(id) : undefined;
  if (!billing) throw notFound("Esta cobrança não existe mais.");
  return { context, billing };
}

/** All charges of one message, the given one first. */
const chargedWith = (context: Context, billing: BillingJson): BillingJson[] => [
  billing,
  ...(billing.messageId
    ? billings(context)
        .list({ match: { messageId: billing.messageId } })
        .filter(({ id }) => id !== billing.id)
    : []),
];

rule(BillingService.method.getPublic, ({ orgId, id }, { store }) => {
  const { context, billing } = findPublic(store, orgId, id);
  const org = context.orgs.find(context.orgId);
  const documents = chargedWith(context, billing)
    .map((one) => {
      const { originType, originNumber, dueDate, paymentLink } = one;
      // Worked out anew each time the page is opened, so it shows a payment that came after the
      // message.
      const fate = fateOf(context, one);
      const name = originType === TITLES ? "Conta" : documentType(originType).nome;
      return {
        document: `${name}${originNumber ? ` nº ${originNumber}` : ""}`,
        // A part may have been paid since the message, or goods come back.
        value: fate === "owed" ? fromCents(owedNow(context, one)) : one.value,
        dueDate,
        paymentLink,
        paid: fate === "paid",
        cancelled: fate === "cancelled" || fate === "others",
        isClaimed: one.status === CLAIMED,
      };
    })
    .sort((a, b) => (a.dueDate ?? "").localeCompare(b.dueDate ?? ""));
  // What was put on credit stays among the open ones, with the value of the message, since its own
  // order no longer owes anything.
  const open = documents.filter(({ paid, cancelled }) => !paid && !cancelled);
  const isPaid = documents.some(({ paid }) => paid);
  // The total covers only open documents while there are any: open ones of 30 and 50 beside a paid
  // one of 20 show 80, and 100 once all are closed. As the documents are sorted by due date, the
  // first open one gives the date. If all are closed, a single paid one makes the page say paid
  // rather than cancelled.
  return {
    companyName: companyName(org),
    companyLogo: org?.logoLink,
    document: documents.length > 1 ? `${documents.length} documentos` : documents[0]!.document,
    value: sum((open.length ? open : documents).map(({ value }) => value)),
    dueDate: (open[0] ?? documents[0]!).dueDate,
    paid: !open.length && isPaid,
    cancelled: !open.length && !isPaid,
    claimed: open.length > 0 && open.every((one) => one.isClaimed),
    documents: documents.map(({ isClaimed: _1, ...one }) => one),
  };
});

const paidBy = defineEvent({
  key: "vendas.cobranca.ja_paguei",
  name: "Cliente diz que já pagou",
  description: "Um cliente respondeu a uma cobrança que já pagou: confira se o dinheiro chegou",
  group: "vendas",
  permission: "financeiro.cobranca.consulta",
});

/** What the company is to find among its money: not more than was still owed. */
const claimedValue = (context: Context, billing: BillingJson): number =>
  fateOf(context, billing) === "owed" ? fromCents(owedNow(context, billing)) : Number(billing.value);

/** Notifies the user who sent the charge that the customer claims to have paid. */
function tellClaim(context: Context, claimed: readonly BillingJson[]): void {
  // The list must not be empty; claimPayment returns earlier in that case. Contact and sender are
  // taken from the first charge, as all of them belong to one message.
  const [{ contact, userId = "" }] = claimed as [BillingJson];
  const documents = claimed.map(({ originType, originNumber = "" }) =>
    `${originType === TITLES ? "Conta" : documentType(originType).nome} ${originNumber && `nº ${originNumber}`}`.trim(),
  );
  const notice = {
    event: paidBy,
    title: `${contact?.name || "Um cliente"} diz que já pagou: ${documents.join(", ")}`,
    body: `Confira se ${formataDinheiro(sum(claimed.map((one) => claimedValue(context, one))))} chegou. Os planos de cobrança esperam ${PATIENCE} dias, e depois voltam a cobrar.`,
    actionUrl: "/cobrancas",
  };
  notifyKeeper(context, notice, userId);
}

rule(BillingService.method.claimPayment, ({ orgId, id }, visitor) => {
  const { context, billing } = findPublic(visitor.store, orgId, id);
  // His page may be older than a payment that has come, or a cancellation.
  const open = chargedWith(context, billing).filter((one) => isOpen(fateOf(context, one)));
  // A charge already claimed is left out, so a second click neither moves the time of the claim
  // nor notifies again.
  const news = open.filter(({ status }) => status !== CLAIMED);
  if (!news.length) {
    // Answers with the claim on record, or with the unchanged state of the requested charge if
    // nothing is open any more.
    const { id: known, status, paymentClaim } = open[0] ?? billing;
    return { id: known, status, paymentClaim };
  }
  // Taken once, so that all charges of one click, and their history entries, bear the same time.
  const claimedAt = new Date().toISOString();
  const { ip = "", browser = "" } = visitor.caller;
  // The marks and the notice belong in one transaction: a claim that nobody hears of would hold
  // back the plans without anyone checking the money.
  const claimed = context.transaction(() => {
    const all = news.map((one) =>
      context.records(BillingSchema).update(one.id!, {
        ...one,
        status: CLAIMED,
        paymentClaim: { claimedAt, ip, userAgent: browser.slice(0, 300) },
        history: [
          ...(one.history ?? []),
          {
            id: newId(),
            status: CLAIMED,
            dateTime: claimedAt,
            description: "O cliente diz que já pagou",
          },
        ],
      }),
    );
    tellClaim(context, all);
    return all;
  });
  // This is the requested charge if it was newly claimed, because chargedWith puts it first.
  // Otherwise it is another charge of the same message, so the id returned can differ from the one
  // asked for.
  const [{ id: claimedId, status, paymentClaim }] = claimed as [BillingJson];
  return { id: claimedId, status, paymentClaim };
});
