/** Approval of discounts and prices beyond the limits: who must approve, and what an approval covers. */
import { isDeepStrictEqual } from "node:util";
import { ApprovalSchema, type ApprovalJson } from "#schema/approval/approval_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type LiberacaoJson, type LinhaLiberadaJson, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formataDinheiro, unitPriceText } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { fromCents, percentOf, toCents } from "../../../src/core/money/money.ts";
import { becomesCourtesy } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import {
  COMMISSION_RIGHT,
  DISCOUNT_RIGHT,
  descontoManual,
  exceeds,
  fraseDosMotivos,
  givesOtherwise,
  limitsOf,
  limitsOfOrder,
  offersOf,
  lowerOf,
  soldLines,
  termsOf,
  unreleased,
  variacaoDePreco,
  type Excess,
  type PriceLimits,
} from "../../../src/modules/orders/shared/limits.ts";
import { isCash, isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import { givesChange, isPassedOn } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { Context } from "../../core/context.ts";
import { untell } from "../../core/dayNotices.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { followRecords } from "../../core/records.ts";
import {
  approvalKinds,
  defineApproval,
  demandApproval,
  isExpired,
  refusal,
  type Measures,
  type RecordFacts,
  type Word,
} from "../approvals/shared/approvals.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { sellersOf } from "../people/shared/sellers.ts";
import { withCustomersPrices } from "./shared/lines.ts";
import {
  changedHands,
  changeOrder,
  formerBuyer,
  isJustNow,
  isPaidUp,
  isSameBuyer,
  orders,
  personOf,
  storeOrder,
  tellPages,
  withEvent,
} from "./shared/orders.ts";
import { trucksOf, usesTrucks } from "../stock/shared/whereabouts.ts";
import { salesSettings } from "./shared/settings.ts";
import { tellTakenBack } from "./shared/takenBack.ts";
import { askedBy, worthGone } from "./shared/seenTotals.ts";
import { joinSales } from "./shared/joining.ts";
import { machineName } from "./shared/machines.ts";
import { partsOf } from "./shared/separate.ts";
import { SALE } from "./shared/saleTitles.ts";
import { firstStage } from "./shared/stages.ts";

const CANCELLATION = "vendas.pedido.cancelamento";
const REFUND = "vendas.pedido.estorno";

/** An offer without a last day has none. */
const lastDayOf = ({ validade }: PedidoJson): string => validade || "9999";

/** Whether prices that were agreed on with somebody go over to another one, or hold for longer, by a user who could not agree to them. */
const isOfferedAnew = (context: Context, order: PedidoJson, before: PedidoJson | undefined): boolean =>
  before?.situacao === "PENDENTE" &&
  Boolean(context.caller.user) &&
  (lastDayOf(order) > lastDayOf(before) ||
    Boolean(formerBuyer(context, order, before, before.liberacao?.liberadoEm))) &&
  !context.can(DISCOUNT_RIGHT);

/** The discount limits for a document: the stricter of those of its seller and of whoever sets its prices. */
function limitsFor(context: Context, order: PedidoJson): PriceLimits {
  const sales = salesSettings(context);
  const sellers = limitsOf(sales, personOf(context, order.vendedor?.id)?.vendedor);
  if (!context.caller.user) return sellers;
  const own = sellersOf(context, context.user).map(({ vendedor }) => limitsOf(sales, vendedor));
  return own.length ? [sellers, ...own].reduce(lowerOf) : lowerOf(sellers, limitsOf(sales, undefined));
}

/** Offers of the online store itself need no approval; later changes by the staff do. */
const storesOwn = (context: Context, order: PedidoJson): LiberacaoJson | undefined =>
  order.tipo === "cart" && !context.caller.user ? { ...termsOf(order), userName: "Loja virtual" } : undefined;

/**
 * The document with its limits and approval, and the discounts beyond both. It keeps its limits while its prices are those of before, and for
 * the same customer, so that those of a colleague who takes the payment do not count.
 */
const judged = (context: Context, order: PedidoJson, before: PedidoJson | undefined) => {
  const isAnew = isOfferedAnew(context, order, before);
  const kept = before && (isAnew || givesOtherwise(order, before)) ? undefined : (before ?? order).limites;
  const limits = kept ? limitsOfOrder({ limites: kept }, salesSettings(context)) : limitsFor(context, order);
  const next: PedidoJson = {
    ...order,
    limites: { ...limits, userId: kept?.userId ?? context.caller.user?.id },
    liberacao: storesOwn(context, order) ?? (order.liberacao?.userId && isAnew ? undefined : order.liberacao),
  };
  return { next, limits, excess: unreleased(next, limits) };
};

const pendingRelease = (context: Context, id: string): ApprovalJson | undefined =>
  context
    .records(ApprovalSchema)
    .list({ match: { recordId: id, type: DISCOUNT_RIGHT, status: "STATUS_PENDING" } })
    .find((approval) => !isExpired(approval));

const largest = ({ desconto, abaixo, acima }: Excess) => Math.max(desconto, abaixo, acima);
const percent = (value: number) => `${value.toLocaleString("pt-BR")}%`;

const scopeOf = (order: PedidoJson, excess: Excess, limits: PriceLimits) =>
  ({
    percentual: largest(excess),
    limite: excess.desconto ? limits.desconto : excess.abaixo ? limits.abaixo : limits.acima,
    ...excess,
    ...termsOf(order),
  }) as unknown as Word["scope"];

/** "2 × Caderno a R$ 18,90, com desconto de R$ 5,00" */
const offerOf = ({ nome, quantidade, valorUnitario, descontoValor }: LinhaLiberadaJson) =>
  `${Number(quantidade ?? 0).toLocaleString("pt-BR")} × ${nome} a ${unitPriceText(valorUnitario)}${Number(descontoValor) ? `, com desconto de ${formataDinheiro(descontoValor)}` : ""}`;

/** Details for whoever approves: each line as it would be sold, and the discount on the whole. */
function factsOf(order: PedidoJson, excess: Excess, limits: PriceLimits): RecordFacts {
  const { geralValor, geralPercentual } = termsOf(order);
  const facts = recordFacts(order);
  const rows = soldLines(order).map((line) => {
    const [discount, deviation] = [descontoManual(line, order), variacaoDePreco(line)];
    const { nome = "", quantidade = 0, valorUnitarioOriginal, valorUnitario } = line;
    return {
      cells: [
        nome,
        Number(quantidade).toLocaleString("pt-BR"),
        unitPriceText(valorUnitarioOriginal),
        unitPriceText(valorUnitario),
        discount ? percent(discount) : "",
        deviation ? percent(deviation) : "",
      ],
    };
  });
  return {
    ...facts,
    recordFields: [
      ...facts.recordFields,
      ...(geralValor
        ? [
            {
              label: "Desconto no total",
              value: `${formataDinheiro(geralValor)} (${percent(Number(geralPercentual))})`,
            },
          ]
        : []),
    ],
    recordTable: { columns: ["Item", "Qtd.", "Preço de tabela", "Preço praticado", "Desconto", "Variação"], rows },
    // Nothing exceeds a limit, so there is nothing to approve.
    ...(exceeds(excess) && { scope: scopeOf(order, excess, limits) }),
  };
}

/** " O preço foi combinado com Marta Souza.", where another customer stands there by now; "" elsewhere. */
function agreedWith(context: Context, { id = "", pessoa = {} }: PedidoJson): string {
  const versions = orders(context).versions(id);
  const agreed = versions.map(({ data }) => data as PedidoJson).find(({ liberacao }) => liberacao?.userId)?.pessoa;
  return agreed?.nome && !isSameBuyer(pessoa, agreed) ? ` O preço foi combinado com ${agreed.nome}.` : "";
}

/** Refuses until an entitled user has approved discounts beyond the limits. `before` is the stored document. */
export function demandRelease(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const { next, limits, excess } = judged(context, order, before);
  if (!exceeds(excess) || context.can(DISCOUNT_RIGHT)) return;
  const label = documentLabel(order);
  // A customer who pays online cannot ask anybody for approval.
  if (!context.caller.user)
    throw new Refusal(
      409,
      "LIBERACAO_NECESSARIA",
      `${label} ainda aguarda uma confirmação da empresa e não pode ser pago agora.`,
    );
  // Name the items in question: one that is just being entered is not in the document yet.
  const items = (["produtos", "servicos"] as const).flatMap((kind) =>
    (order[kind] ?? []).flatMap((line) => {
      const alone: PedidoJson = { ...next, descontoValor: 0, produtos: [], servicos: [], [kind]: [line] };
      return exceeds(unreleased(alone, limits)) ? offersOf(alone).map(offerOf) : [];
    }),
  );
  const reason = `${label} tem ${fraseDosMotivos(excess)}${items.length ? `: ${items.slice(0, 3).join("; ")}${items.length > 3 ? "…" : ""}` : ""}.${agreedWith(context, order)}`;
  throw refusal(context, DISCOUNT_RIGHT, order.id!, {
    ...factsOf(next, excess, limits),
    reason,
    scope: scopeOf(next, excess, limits),
  });
}

/**
 * A discount on the whole was given for more than is left when items are taken off: where nobody at the till could sell the rest with
 * all of it, it keeps its percentage.
 */
export function discountOfRest(context: Context, order: PedidoJson, before: PedidoJson): PedidoJson["descontoValor"] {
  const { descontoValor } = order;
  const [worth, known] = [toCents(order.valorSubtotal), toCents(before.valorSubtotal)];
  if (!descontoValor || descontoValor !== before.descontoValor || worth >= known || context.can(DISCOUNT_RIGHT))
    return descontoValor;
  const isBeyond = (one: PedidoJson) => exceeds(judged(context, one, before).excess);
  return isBeyond(order) && !isBeyond(before)
    ? fromCents(Math.floor((toCents(descontoValor) * worth) / known))
    : descontoValor;
}

/** Refuses a typed surcharge beyond the company's limit, on the whole or on a line. The service fee of tables has a setting of its own. */
export function demandUsualSurcharge(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const most = Number(salesSettings(context).acrescimoMaximo ?? 0);
  if (most <= 0) return;
  const demand = (surcharge: unknown, known: unknown, worth: unknown, where: string, field: string) => {
    const cents = toCents(surcharge as number);
    if (cents > toCents(known as number) && cents > percentOf(toCents(worth as number), most))
      throw invalid(`O acréscimo máximo${where} é de ${percent(most)}.`, field);
  };
  if (!order.consumptionControl?.number)
    demand(order.acrescimoValor, before?.acrescimoValor, order.valorSubtotal, "", "pedido.acrescimoValor");
  const known = new Map(soldLines(before ?? {}).map(({ id, acrescimoValor }) => [id, acrescimoValor]));
  for (const { id, nome, acrescimoValor, valorSubtotal } of soldLines(order))
    demand(acrescimoValor, known.get(id), valorSubtotal, ` de "${nome}"`, "acrescimoValor");
}

/** Refuses changes while an approval is pending. */
export function demandNoPendingRelease(context: Context, order: PedidoJson): void {
  if (!order.liberacaoPendente || !pendingRelease(context, order.id!)) return;
  throw new Refusal(
    409,
    "LIBERACAO_PENDENTE",
    `${documentLabel(order)} aguarda uma liberação e não pode ser alterado até a decisão.`,
  );
}

/** Whether approval is requested when an item is entered, or only for the whole document at the payment. */
export const asksAtEntry = (context: Context): boolean => !salesSettings(context).descontoLiberacaoPeloPedido;

// --- Approval of cancellations and refunds

const paidOf = ({ valorTotalPago }: PedidoJson) => ({ valor: Number(valorTotalPago ?? 0) });
const demandSaleApproval = (
  context: Context,
  type: typeof CANCELLATION | typeof REFUND,
  order: PedidoJson,
  reason: string,
  scope: Measures,
): void => {
  if (approvalKinds.has(type)) demandApproval(context, { type, recordId: order.id!, reason, scope });
};

/** Whether the sale was closed at some time, even if it was reopened because a payment was cancelled. */
const wasClosed = ({ situacao, events }: PedidoJson) =>
  situacao === "FECHADO" || Boolean(events?.some(({ type }) => type === "PEDIDO_EVENT_TYPE_CLOSED"));

/** So long a customer who pays is there: his payment is corrected meanwhile, and so long it takes to enter the right one. */
export const SLIP = 5 * 60_000;

/** Whether the money is with the company's bank, or with whoever passes it on. */
const isInNoHand = ({ avista, tipoPagamento = "" }: PedidoPagamentoJson): boolean =>
  isPassedOn(tipoPagamento) ||
  (Boolean(avista) && ["PIX", "TRANSFERENCIA BANCARIA", "DEPOSITO BANCARIO"].includes(tipoPagamento));

/** Payments that this change takes back. */
function refundsIn(order: PedidoJson, before: PedidoJson): PedidoPagamentoJson[] {
  const cancelled = new Set(order.pagamentos?.map(({ id, situacao }) => situacao === "CANCELADO" && id));
  return (before.pagamentos ?? []).filter((payment) => isEffective(payment) && cancelled.has(payment.id));
}

/**
 * Those of them that were only typed as another kind: whoever has just received the money takes nothing out of the drawer, and the
 * sale stays as it is until something else pays it. What was paid in cash could be anybody's.
 */
function mistypedIn(context: Context, order: PedidoJson, before: PedidoJson): PedidoPagamentoJson[] {
  const isAsked =
    context.caller.user && !context.canKey(REFUND) && salesSettings(context).estornoPagamentoExigeLiberacao;
  if (!isAsked || order.situacao !== "PENDENTE" || !hasJustReceived(context, before)) return [];
  return refundsIn(order, before).filter(
    (payment) =>
      !payment.pagamentoOnlineId &&
      !payment.usarCarteiraCashback &&
      isInNoHand(payment) &&
      Date.now() - Date.parse(payment.updatedAt!) <= SLIP,
  );
}

/** Whether the sale was paid otherwise after this payment was cancelled, at all or at once. */
const isReplaced = (
  { events = [] }: PedidoJson,
  { dataHoraCancelamento = "" }: PedidoPagamentoJson,
  within: number,
): boolean =>
  events.some(
    ({ type, createdAt = "" }) =>
      type === "PEDIDO_EVENT_TYPE_CLOSED" &&
      createdAt > dataHoraCancelamento &&
      Date.parse(createdAt) - Date.parse(dataHoraCancelamento) <= within,
  );

/** Mistyped payments in whose place nothing has come, at all or at once. */
export const unreplaced = (order: PedidoJson, within = Infinity): PedidoPagamentoJson[] =>
  (order.pagamentos ?? []).filter((payment) => payment.engano && !isReplaced(order, payment, within));

const isCancelledCash = ({ situacao, tipoPagamento }: PedidoPagamentoJson): boolean =>
  situacao === "CANCELADO" && givesChange(tipoPagamento);

/** Payments in whose place another kind has come at once: mistyped, unless that one was the next customer's. */
export const retyped = (order: PedidoJson): PedidoPagamentoJson[] => {
  const isPaidInCash = order.pagamentos?.some((payment) => isEffective(payment) && isCash(payment));
  const wasCash = (payment: PedidoPagamentoJson) => !isPaidInCash && isCancelledCash(payment);
  return (order.pagamentos ?? []).filter(
    (payment) => payment.engano || (wasCash(payment) && isReplaced(order, payment, SLIP)),
  );
};

/** Who cancels a payment in cash and enters the right one at once gives nobody anything back. */
function forgetSlips(context: Context, order: PedidoJson, before: PedidoJson): void {
  const userId = context.caller.user?.id;
  if (!userId || before.situacao !== "PENDENTE" || order.situacao !== "FECHADO") return;
  for (const { dataHoraCancelamento: at = "", ...payment } of before.pagamentos ?? [])
    if (isCancelledCash(payment) && Date.now() - Date.parse(at) <= SLIP)
      untell(context, {
        what: refundOf(order),
        amount: Math.min(toCents(payment.valorPago), toCents(order.valorTotal)),
        userId,
        at,
      });
}

/** Whether somebody pays less for the sale than before, or for something else, or not at all. */
const isForLess = (order: PedidoJson, before: PedidoJson): boolean =>
  (order.situacao !== "PENDENTE" && order.situacao !== "FECHADO") ||
  askedBy(order) - toCents(order.valorAbatido) < askedBy(before) - toCents(before.valorAbatido) ||
  worthGone(order, before) > 0;

/** Requires approval to end a closed sale: by cancelling or deleting it, or by removing its last item. */
export function demandCancellation(context: Context, order: PedidoJson): void {
  demandRefundOf(context, order, unreplaced(order));
  if (!context.caller.user || !wasClosed(order) || !salesSettings(context).cancelamentoVendaFechadaExigeLiberacao)
    return;
  const state = order.situacao === "FECHADO" ? "já está fechado" : "já esteve fechado";
  const reason = `Cancelar ${documentLabel(order)}, que ${state}, precisa de liberação.`;
  demandSaleApproval(context, CANCELLATION, order, reason, paidOf(order));
}

const refundOf = (order: PedidoJson): string => `${documentLabel(order)}: pagamento cancelado`;

/** Requires approval to refund the customer, however the payments are cancelled. */
function demandRefund(context: Context, order: PedidoJson, before: PedidoJson): void {
  const refunds = refundsIn(order, before);
  const mistyped = mistypedIn(context, order, before);
  const released = refunds.filter((payment) => !mistyped.includes(payment));
  const why = order.pagamentos?.find(({ id }) => id === released[0]?.id)?.motivoCancelamento;
  demandRefundOf(context, before, released, why);
  if (salesSettings(context).estornoPagamentoExigeLiberacao) return;
  // Without a release nobody knows whether the customer got his money back, or whether the slip of his card pays another sale. What
  // was paid online surely goes back, but who has his goods may have kept them.
  const isEnded = order.situacao === "CANCELADO" && before.situacao !== "CANCELADO";
  const isUnproven = (payment: PedidoPagamentoJson) =>
    isCash(payment) || (isEnded && (!payment.pagamentoOnlineId || Boolean(before.dataHoraEntrega)));
  // Nor was a payment proven that was cancelled before its sale. Of cash somebody has read at once.
  const wasReceived = (payment: PedidoPagamentoJson) =>
    payment.situacao === "CANCELADO" && !isCash(payment) && findMovement(context, SALE, payment.id!);
  const earlier = isEnded ? (before.pagamentos ?? []).filter(wasReceived) : [];
  const amount = [...refunds, ...earlier]
    .filter(isUnproven)
    .reduce((sum, payment) => sum + keptCents(before, payment), 0);
  tellTakenBack(context, {
    what: refundOf(order),
    amount: Math.min(amount, toCents(before.valorTotal)),
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** As `demandRefund`, for money that is not booked in the sale yet, such as a paid charge under review. */
export function demandRefundOf(
  context: Context,
  order: PedidoJson,
  refunds: readonly PedidoPagamentoJson[],
  why = "",
): void {
  if (!refunds.length || !context.caller.user || !salesSettings(context).estornoPagamentoExigeLiberacao) return;
  const valor = fromCents(refunds.reduce((sum, payment) => sum + keptCents(order, payment), 0));
  const [{ formaPagamentoNome }, ...others] = refunds as [PedidoPagamentoJson];
  // Later payments of the same sale need a release of their own.
  const parte = refunds.map(({ id }) => id).join(" ");
  const what = others.length
    ? `os pagamentos, de ${formataDinheiro(valor)},`
    : `o pagamento de ${formataDinheiro(valor)} em ${formaPagamentoNome}`;
  const reason = `${documentLabel(order)}: cancelar ${what} precisa de liberação.${why && ` Motivo: ${why}`}`;
  demandSaleApproval(context, REFUND, order, reason, { valor, parte });
}

const isEmpty = ({ produtos, servicos }: PedidoJson) => !produtos?.length && !servicos?.length;

/** Requires approval of contracts free of charge: they are the largest discount, but have no payment at which it would be requested. */
function demandCourtesy(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  if (
    !becomesCourtesy(order, before) ||
    !context.caller.user ||
    context.can(DISCOUNT_RIGHT) ||
    !judged(context, order, before).limits.desconto
  )
    return;
  throw forbidden("Só quem pode liberar descontos fora do limite dá um contrato de cortesia.");
}

/** Who earns with the document and with each of its lines. */
const sellersIn = ({ vendedor, produtos = [], servicos = [] }: PedidoJson): Map<string, string | undefined> =>
  new Map([
    ["", vendedor?.id],
    ...produtos.map(({ id = "", vendedorId }) => [id, vendedorId] as const),
    ...servicos.map(({ id = "", tecnicoId, vendedorId }) => [id, tecnicoId || vendedorId] as const),
  ]);

/**
 * A sale that was closed has earned its sellers a commission: whoever opens it again must not take it over, nor as a part of
 * another one.
 */
function demandSameSellers(context: Context, order: PedidoJson, before: PedidoJson): void {
  if (!context.caller.user || context.can(COMMISSION_RIGHT)) return;
  if (!before.primeiroFechamento && !partsOf(context, before).some(({ part }) => part.primeiroFechamento)) return;
  const now = sellersIn(order);
  for (const [id, seller] of sellersIn(before))
    if (seller && now.has(id) && now.get(id) !== seller)
      throw forbidden(
        `${documentLabel(order)} já esteve fechado, e a comissão é de quem vendeu. Para mudar o vendedor, peça a quem define comissões.`,
        COMMISSION_RIGHT,
      );
}

/** Whether this user has just closed the sale and received all that was paid for it. */
export function hasJustReceived(context: Context, order: PedidoJson): boolean {
  const { pagamentos = [], primeiroFechamento = "", dataHoraFechamento = primeiroFechamento } = order;
  return (
    isJustNow(dataHoraFechamento) &&
    dayOf(dataHoraFechamento) === today() &&
    pagamentos.length > 0 &&
    pagamentos.every(({ userId }) => userId === context.caller.user?.id)
  );
}

/**
 * Whether the goods are yet to be fetched or brought. Where trucks are loaded they may be, whatever is written about their delivery,
 * unless they were sold at the till.
 */
export const isAwaited = (context: Context, order: PedidoJson): boolean => {
  const { acompanhamento, delivery, deviceInfo, os, previsaoEntrega } = order;
  return (
    Boolean(machineName(os)) ||
    Boolean(previsaoEntrega || delivery?.deliveryMethod || delivery?.address?.address) ||
    Boolean(acompanhamento?.id && acompanhamento.id !== firstStage(context, "ped")?.id) ||
    (deviceInfo?.appType !== "APP_TYPE_PDV" && usesTrucks(context)) ||
    trucksOf(context, [order.id!]).length > 0
  );
};

/** Whether the customer has got anything by the sale that others would not have: a benefit, a return or a price of his own. */
function hasOwn(context: Context, order: PedidoJson, before: PedidoJson): boolean {
  const { cashbackValor, cupomAplicado, descontoAplicado, devolucaoId } = before;
  return (
    toCents(cashbackValor) > 0 ||
    Boolean(cupomAplicado || descontoAplicado || devolucaoId) ||
    !isDeepStrictEqual(withCustomersPrices(context, order, before).produtos, order.produtos)
  );
}

/** Whether a slip is corrected by whoever has just received for it, and given the goods to whoever paid. */
const isCorrected = (context: Context, order: PedidoJson, before: PedidoJson): boolean =>
  before.tipo === "ped" &&
  hasJustReceived(context, before) &&
  !isAwaited(context, before) &&
  !isAwaited(context, order) &&
  !hasOwn(context, order, before);

/**
 * A closed sale has given its customer credit letters, cashback and a warranty, which follow its name: nobody at the till passes
 * them on to somebody else, unless he corrects a slip. A sale without a customer may still get one.
 */
function demandSameCustomer(context: Context, order: PedidoJson, before: PedidoJson): void {
  if (!context.caller.user || !wasClosed(before)) return;
  const former = formerBuyer(context, order, before, before.dataHoraFechamento ?? before.primeiroFechamento);
  // "Dona Zica" is found in the register one day, and somebody hears of that.
  if (!former?.id && !former?.cpfCnpj) return;
  if (isCorrected(context, order, before)) return;
  const { id: nextId = "", nome = "" } = order.pessoa ?? {};
  // Whoever agrees reads for whom, and to nobody else.
  const next = personOf(context, nextId)?.name || nome || "ninguém";
  const reason = `${documentLabel(order)} já esteve fechado em nome de ${former.nome}. Trocar o cliente por ${next} precisa de liberação.`;
  demandSaleApproval(context, CANCELLATION, before, reason, { ...paidOf(before), parte: `pessoa ${nextId || next}` });
}

/** Whether the sale is paid up because it costs less now, and not by a payment, at which a release would be asked for. */
function isPaidByPrice(order: PedidoJson, before: PedidoJson): boolean {
  if (before.situacao !== "PENDENTE" || order.situacao === "CANCELADO" || !isPaidUp(order) || isPaidUp(before))
    return false;
  return (["valorTotalPago", "valorAbatido"] as const).every((name) => toCents(order[name]) === toCents(before[name]));
}

joinSales("releases", {
  check: (context, order, before) => {
    demandCourtesy(context, order, before);
    if (before) demandSameSellers(context, order, before);
    if (before) demandSameCustomer(context, order, before);
    const missing = before ? unreplaced(before) : [];
    if (before && missing.length && isForLess(order, before)) demandRefundOf(context, before, missing);
    if (!before || order.situacao === "USADO EM MESCLAGEM") return;
    const isCancelled = order.situacao === "CANCELADO" && before.situacao !== "CANCELADO";
    if (isCancelled || (isEmpty(order) && !isEmpty(before))) demandCancellation(context, before);
    demandRefund(context, order, before);
    forgetSlips(context, order, before);
    if (context.caller.user && isPaidByPrice(order, before)) demandRelease(context, order, before);
  },
  complete: (context, order, before) => {
    const { next, excess } = judged(context, withOwnRelease(context, order, before), before);
    const liberacaoNecessaria = exceeds(excess) && order.situacao !== "CANCELADO";
    // Nobody fetches them once more in the other name.
    const isHandedOver = changedHands(order, before) && before.pessoa?.nome && isCorrected(context, order, before);
    const dataHoraEntrega = order.dataHoraEntrega ?? (isHandedOver ? order.dataHoraFechamento : undefined);
    const mistyped = new Set(before && mistypedIn(context, order, before).map(({ id }) => id));
    return {
      ...next,
      ...(mistyped.size && {
        pagamentos: order.pagamentos!.map((payment) =>
          mistyped.has(payment.id) ? { ...payment, engano: true } : payment,
        ),
      }),
      dataHoraEntrega,
      liberacaoNecessaria,
      liberacaoRecusada: Boolean(order.liberacaoRecusada) && liberacaoNecessaria,
    };
  },
});

defineApproval({
  type: DISCOUNT_RIGHT,
  record: PedidoSchema,
  measured: true,
  describe(id, context) {
    const stored = orders(context).get(id);
    const { next, limits, excess } = judged(context, stored, stored);
    return factsOf(next, excess, limits);
  },
});

const recordFacts = (order: PedidoJson) => ({
  recordLabel: documentLabel(order),
  recordRoute: documentPath(order),
  recordFields: [
    { label: "Cliente", value: order.pessoa?.nome ?? "" },
    { label: "Vendedor", value: order.vendedor?.nome ?? "" },
    { label: "Total", value: formataDinheiro(order.valorTotal) },
  ].filter(({ value }) => value),
});

defineApproval({
  type: CANCELLATION,
  record: PedidoSchema,
  describe(id, context) {
    const order = orders(context).get(id);
    return { ...recordFacts(order), scope: paidOf(order) };
  },
});
defineApproval({
  type: REFUND,
  record: PedidoSchema,
  measured: true,
  describe: (id, context) => recordFacts(orders(context).get(id)),
});

/** Joins two approvals; for lines in both, the newer counts. */
export function joined(known: LiberacaoJson, more: LiberacaoJson): LiberacaoJson {
  const ids = new Set(more.linhas?.map(({ id }) => id));
  const { geralValor, geralPercentual } = toCents(more.geralValor) >= toCents(known.geralValor) ? more : known;
  return {
    linhas: [...(known.linhas ?? []).filter(({ id }) => !ids.has(id)), ...(more.linhas ?? [])],
    geralValor,
    geralPercentual,
  };
}

type By = Pick<LiberacaoJson, "approvalId" | "userId" | "userName" | "liberadoEm">;
const byNow = ({ id, name }: UserJson): By => ({ userId: id, userName: name, liberadoEm: new Date().toISOString() });

/** The document with the terms to which somebody has agreed. */
const releasedTo = (order: PedidoJson, terms: LiberacaoJson, percent: number, by: By): PedidoJson => ({
  ...order,
  liberacao: {
    descontoPercentual: Math.max(Number(order.liberacao?.descontoPercentual ?? 0), percent),
    ...joined(order.liberacao ?? {}, terms),
    ...by,
  },
});

/** Whether somebody has written another price or discount of a line. Its list price follows the customer. */
function isRewritten(now: LinhaLiberadaJson | undefined, was: LinhaLiberadaJson | undefined): boolean {
  if (!now || !was) return now !== was;
  const isSame = (["produtoId", "quantidade", "descontoValor"] as const).every((name) => now[name] === was[name]);
  return !isSame || (now.valorUnitario !== was.valorUnitario && variacaoDePreco(now) !== variacaoDePreco(was));
}

/**
 * Who may agree to a price does so by writing it himself, in place of what was agreed on before: anybody then receives the money. By
 * receiving it himself he agrees to all prices of the sale.
 */
function withOwnRelease(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { user } = context.caller;
  // What a document is made of has its prices, and what was agreed on, from others.
  const isMade = !before && (order.limites ?? order.liberacao);
  if (!user || isMade || !context.can(DISCOUNT_RIGHT)) return order;
  const { linhas = [], ...general } = termsOf(order);
  const known = termsOf(before ?? {});
  const [now, was] = [linhas, known.linhas!].map((offers) => new Map(offers.map((one) => [one.id, one])));
  const isReceived = before && Number(order.pagamentos?.length ?? 0) > Number(before.pagamentos?.length ?? 0);
  const isOwn = ({ id }: LinhaLiberadaJson) => isReceived || isRewritten(now!.get(id), was!.get(id));
  const own = linhas.filter(isOwn);
  const isOwnTotal = isReceived || general.geralValor !== known.geralValor;
  const left: PedidoJson = {
    ...order,
    liberacao: order.liberacao && {
      ...order.liberacao,
      linhas: order.liberacao.linhas?.filter((offer) => !isOwn(offer)),
      ...(isOwnTotal && { geralValor: 0, geralPercentual: 0 }),
    },
  };
  if (!own.length && !isOwnTotal) return left;
  const { excess } = judged(context, left, before);
  return exceeds(excess)
    ? releasedTo(left, { linhas: own, ...(isOwnTotal && general) }, excess.desconto, byNow(user))
    : left;
}

/**
 * Who may agree to a price does so by charging it from afar: the money closes the sale also when he has left meanwhile, and only
 * at this price.
 */
export function agreeByCharge(context: Context, order: PedidoJson): void {
  const { user } = context.caller;
  const { excess } = judged(context, order, order);
  if (!user || !exceeds(excess) || !context.can(DISCOUNT_RIGHT)) return;
  const by = byNow(user);
  changeOrder(context, order.id!, (stored) => releasedTo(stored, termsOf(order), excess.desconto, by), { right: null });
}

/** An approval expires after an hour, but goods may leave days later: keep its terms in the document. */
followRecords((store, desc, { org, id }) => {
  if (desc.typeName !== ApprovalSchema.typeName) return;
  const approval = store.get(desc.typeName, org, id)?.data as ApprovalJson | undefined;
  if (approval?.type !== DISCOUNT_RIGHT || !approval.recordId) return;
  const context = new Context(store, { orgId: org });
  const order = context.records(PedidoSchema).find(approval.recordId);
  if (!order) return;
  const isPending = approval.status === "STATUS_PENDING" && !isExpired(approval);
  const isGranted = approval.status === "STATUS_GRANTED" && order.liberacao?.approvalId !== id;
  const isRefused = approval.status === "STATUS_REFUSED";
  if (isPending === Boolean(order.liberacaoPendente) && !isGranted && isRefused === Boolean(order.liberacaoRecusada))
    return;
  let next: PedidoJson = { ...order, liberacaoPendente: isPending, liberacaoRecusada: isRefused };
  if (isGranted) {
    const scope = (approval.scope ?? {}) as Partial<Excess> & LiberacaoJson;
    next = releasedTo(next, scope, Number(scope.desconto ?? 0), {
      approvalId: id,
      userId: approval.approverId,
      userName: approval.approverName,
      liberadoEm: approval.decidedAt,
    });
    next = withEvent(
      context,
      next,
      "PEDIDO_EVENT_TYPE_RELEASE",
      `Desconto ou preço liberado por ${approval.approverName}`,
    );
  }
  const stored = storeOrder(context, next, order);
  context.afterwards(() => tellPages(context, stored));
});
