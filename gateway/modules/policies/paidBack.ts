/** Gives money back the way in which it came: through the gateway, off what an acquirer still owes, or out of the account that has it. */
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson, EstornoJson } from "#schema/devolucao/devolucao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isForeign } from "../../../src/core/money/currencies.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, proportion, share, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import { givesChange, isCard, isOnCredit, isPassedOn } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { findMovement, postMovement } from "../cash/shared/movements.ts";
import { stillOpen } from "../cash/shared/turns.ts";
import { usualPlaces } from "../cash/shared/usualPlaces.ts";
import { SALE, titleKeys } from "../orders/shared/saleTitles.ts";
import { refundCharge } from "../pos/shared/refunds.ts";
import { isBooked, isReturn, moneyFor } from "../titles/shared/debt.ts";
import { cancelTitle, keepTitle, paidWith, titles } from "../titles/shared/titles.ts";
import { contestedOf, debtsFor, finishedReturnsOf } from "./shared/returns.ts";

/** Money that the customer has paid for a sale, and how. */
interface Paid {
  id: string;
  cents: Cents;
  at: string;
  name: string;
  tipoPagamento: string;
  movement?: MovimentoCaixaJson;
  /** Charge through a gateway, which gives it back itself. */
  chargeId?: string;
  /** Paid at a terminal, which undoes only the whole payment. */
  isWhole: boolean;
  /** Titles by which the acquirer pays it. */
  owedBy: ContasJson[];
  /** Paid by a method that moves no account, such as a settlement against the customer's harvest. */
  isElsewhere: boolean;
}

export interface Way extends Paid {
  /** What goes back this way. */
  back: Cents;
}

const movesNothing = (context: Context, payment: PagamentoJson | PedidoPagamentoJson) =>
  Boolean(paidWith(context, payment)?.naoMovimentaCaixa);

const isCharge = (context: Context, id: string): boolean => Boolean(context.records(TransactionSchema).find(id)?.paid);
const chargeOf = (context: Context, id = ""): string | undefined => (id && isCharge(context, id) ? id : undefined);

/** Payments in the sale itself; what it sold on credit is paid in titles. */
function paidInSale(context: Context, order: PedidoJson): Paid[] {
  return (order.pagamentos ?? []).filter(isEffective).flatMap((payment: PedidoPagamentoJson): Paid[] => {
    const {
      id = "",
      tipoPagamento = "",
      formaPagamentoNome: name = "",
      pagamentoOnlineId,
      createdAt: at = "",
    } = payment;
    const origemId = titleKeys(payment);
    const own = origemId.length ? titles(context).list({ match: { origem: SALE, origemId } }) : [];
    const isCredit = tipoPagamento === "CARTA CREDITO" || payment.usarCarteiraCashback;
    if (isCredit || (own.length && !isPassedOn(tipoPagamento))) return [];
    const movement = findMovement(context, SALE, id);
    return [
      {
        id,
        cents: keptCents(order, payment) - contestedOf(context, order, payment),
        at,
        name,
        tipoPagamento,
        movement,
        isElsewhere: !movement && !own.length && movesNothing(context, payment),
        chargeId: chargeOf(context, pagamentoOnlineId),
        isWhole: Boolean(payment.cartaoComprovante),
        owedBy: own,
      },
    ];
  });
}

const paidInTitles = (context: Context, order: PedidoJson): Paid[] =>
  debtsFor(context, order).flatMap(({ pagamentos = [] }) =>
    pagamentos
      .filter((payment) => isBooked(payment) && !isReturn(payment) && !payment.cartaCreditoId)
      .filter((payment) => !paidWith(context, payment)?.usarCarteiraCashback)
      // What has paid a debt without money, such as his harvest, can't go back: he gets its worth as a letter.
      .filter((payment) => payment.movimentoCaixaId || !movesNothing(context, payment))
      .map(({ id = "", movimentoCaixaId = "", dataHora: at = "", ...payment }) => ({
        id,
        cents: moneyFor(payment),
        at,
        name: payment.formaPagamentoNome ?? "",
        tipoPagamento: payment.tipoPagamento ?? "",
        movement: movimentoCaixaId ? context.records(MovimentoCaixaSchema).find(movimentoCaixaId) : undefined,
        isElsewhere: false,
        chargeId: chargeOf(context, id),
        isWhole: false,
        owedBy: titles(context).list({ match: { origem: "TITULO", origemId: `${id}-1` } }),
      })),
  );

export const isPaidInCash = ({ tipoPagamento }: Paid): boolean => givesChange(tipoPagamento);
/** Charges first, for they go back by themselves; cash last. */
const rank = (paid: Paid): number => (paid.chargeId ? 0 : isPaidInCash(paid) ? 2 : 1);

/** How an amount goes back: each payment takes at most what is left of it, the latest first. What no payment can take is missing. */
export function waysBack(context: Context, order: PedidoJson, amount: Cents, except = ""): Way[] {
  const others = finishedReturnsOf(context, order.id!).filter(({ id }) => id !== except);
  const refunds = others.flatMap(({ estornos = [] }) => estornos);
  const refunded = (paymentId: string) =>
    refunds.reduce((cents, one) => cents + (one.pagamentoId === paymentId ? toCents(one.valor) : 0), 0);
  // Cash that was handed out belongs to no payment: it counts for cash first.
  let handedOut = others.reduce(
    (cents, { valorDinheiro, estornos = [] }) =>
      estornos.reduce((left, { valor }) => left - toCents(valor), cents + toCents(valorDinheiro)),
    0,
  );
  let left = amount;
  const paid = [...paidInSale(context, order), ...paidInTitles(context, order)]
    .filter(({ movement }) => !isForeign(movement?.caixaTipoMoeda))
    .toSorted((a, b) => rank(a) - rank(b) || b.at.localeCompare(a.at));
  const free = new Map<string, Cents>();
  for (const one of paid.toReversed()) {
    const rest = one.cents - refunded(one.id);
    const gone = Math.min(rest, handedOut);
    handedOut -= gone;
    free.set(one.id, rest - gone);
  }
  return paid.flatMap((one) => {
    const back = Math.min(left, free.get(one.id)!);
    if (back <= 0 || (one.isWhole && back < one.cents)) return [];
    left -= back;
    return { ...one, back };
  });
}

/** What becomes of it, and what people still have to do themselves. */
export function wayText(way: Way): string {
  const amount = formataDinheiro(fromCents(way.back));
  if (way.chargeId) return `${isCard(way.tipoPagamento) ? "No cartão" : `Por ${way.name}`} voltam ${amount}.`;
  if (isPaidInCash(way)) return `Em dinheiro, entregue ${amount}.`;
  // Who has paid with two cards gets it back on the one whose company owes less now.
  if (isCard(way.tipoPagamento)) return `Estorne ${amount} na maquininha${way.name && `: ${way.name}`}.`;
  // A debt that was paid by a transfer bears the name of the credit, or none.
  return `Devolva ${amount} por ${way.name && !isOnCredit(way.tipoPagamento) ? way.name : "Pix ou transferência"}.`;
}

/** A working acquirer has paid something in this time. */
const PAYOUT_DAYS = 90;

/** The account into which the acquirer has paid last. */
function payoutAccount(context: Context, { owedBy: [title], tipoPagamento }: Way): string | undefined {
  if (!title) return undefined;
  const paid = titles(context).first({
    match: { tipoPagamento, pessoaNome: title.pessoaNome, situacao: "QUITADO" },
    conditions: [{ fieldName: "ultimoPagamentoEm", operator: "GTE", value: startOf(addDays(today(), -PAYOUT_DAYS)) }],
    orderBy: [{ fieldName: "ultimoPagamentoEm", direction: "DESC" }],
  });
  return paid?.pagamentos?.findLast((one) => isBooked(one) && one.caixaId)?.caixaId;
}

/**
 * Lowers what the acquirer owes, with his fee in proportion. Answers how much of the sale he had paid already. What is due has come whole, though the
 * bank's statement may not have been read since: he takes the refund from a later payout. A delivery app pays by the week, and a title that is due on
 * the day of its sale doesn't know when. A marketplace pays nothing for goods that go back to the shop.
 */
function lowerCardTitles(context: Context, { owedBy }: Way, amount: Cents, reason: string, account?: string): Cents {
  const hasCome = ({ vencimento, createdAt, tipoPagamento }: ContasJson) =>
    account &&
    vencimento &&
    dayOf(vencimento) <= today() &&
    (isCard(tipoPagamento) || (tipoPagamento !== "CARTEIRA DIGITAL" && dayOf(vencimento) > dayOf(createdAt!)));
  const open = owedBy.filter(
    (title) => title.situacao === "PENDENTE" && !title.pagamentos?.some(isBooked) && !hasCome(title),
  );
  const sold = open.map(({ valor, valorVendido }) => toCents(valorVendido ?? valor));
  const whole = addCents(sold);
  const shares = share(Math.min(amount, whole), sold.map(fromCents));
  for (const [index, title] of open.entries()) {
    const rest = sold[index]! - shares[index]!;
    if (!shares[index]) continue;
    if (rest <= 0) cancelTitle(context, title, reason);
    else
      keepTitle(
        context,
        {
          ...title,
          valor: fromCents(proportion(toCents(title.valor), rest, sold[index])),
          valorVendido: fromCents(rest),
        },
        title,
      );
  }
  return Math.max(0, amount - whole);
}

/** Books one payment that goes back. */
export function giveBack(context: Context, record: DevolucaoJson, way: Way): EstornoJson {
  const reason = `Devolução nº ${record.numero}`;
  if (way.isElsewhere) return { pagamentoId: way.id, valor: fromCents(way.back) };
  if (way.chargeId) refundCharge(context, way.chargeId, way.back, reason);
  const payouts = payoutAccount(context, way);
  const settled = way.owedBy.length ? lowerCardTitles(context, way, way.back, reason, payouts) : way.back;
  // What an acquirer has paid lies in the account into which he paid it.
  const [paidOut] = settled
    ? way.owedBy.flatMap(({ pagamentos = [] }) => pagamentos.filter((one) => isBooked(one) && one.caixaId))
    : [];
  const posting = {
    ...usualPlaces(context, true),
    source: "DEVOLUCAO" as const,
    sourceId: record.id!,
    tipoPagamento: way.tipoPagamento,
    formaPagamentoNome: way.name,
    // Its gateway takes it off what it passes on next.
    ...(way.chargeId && { formaPagamentoId: way.movement?.formaPagamentoId }),
    descricao: `${reason}${record.vendaNumero ? ` do pedido nº ${record.vendaNumero}` : ""}: ${way.name}`.slice(0, 200),
    pessoaId: record.pessoa?.id,
    pessoaNome: record.pessoa?.nome,
    docNumber: String(record.numero),
    // Slips of a turn that was counted stay there; what goes back before is no longer among them, as with a cancelled payment.
    ...(!isPaidInCash(way) && { turnoId: stillOpen(context, way.movement?.turnoId)?.id ?? "" }),
  };
  const parts = [
    // The acquirer's titles say that it is not earned any more.
    { account: way.movement?.caixa, amount: way.back - settled, key: "a-receber", aReceber: true },
    { account: paidOut?.caixaId ?? payouts ?? way.movement?.caixa, amount: settled, key: "pago", aReceber: false },
  ].filter(({ amount }) => amount > 0);
  const [first] = parts.map(({ key, amount, ...part }) =>
    postMovement(context, { ...posting, ...part, amount: -amount, key: `${record.id}:${way.id}:${key}` }),
  );
  return { pagamentoId: way.id, valor: fromCents(way.back), movimentoCaixaId: first?.id };
}

/** Whether money of the return went back through a gateway or to a card, and can't be taken again. */
export function isGoneForGood(context: Context, order: PedidoJson, { estornos = [] }: DevolucaoJson): boolean {
  const ids = new Set(estornos.map(({ pagamentoId }) => pagamentoId));
  const paid = [...paidInSale(context, order), ...paidInTitles(context, order)].filter(({ id }) => ids.has(id));
  return paid.some(({ id, tipoPagamento }) => isCard(tipoPagamento) || isCharge(context, id));
}
