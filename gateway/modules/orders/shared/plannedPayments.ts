/** Payments that were entered for later follow the amount that the sale asks for. */
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addCents, fromCents, proportion, share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isOnCredit } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { newId } from "../../../core/records.ts";
import { methodAt } from "../../titles/shared/titles.ts";
import { discountsOfForms } from "../../../../src/modules/orders/shared/payments.ts";
import {
  grossCents,
  owedCents,
  paidCents,
  paidCharges,
  payableCents,
} from "../../../../src/modules/orders/shared/totals.ts";

const isPlanned = ({ situacao }: PedidoPagamentoJson): boolean => situacao === "LANCADO";

const partsOf = ({ parcelas = [], valorPago }: PedidoPagamentoJson): Cents[] =>
  parcelas.length ? parcelas.map(({ valor }) => toCents(valor)) : [toCents(valorPago)];

/** What neither payments nor planned ones cover; negative if they exceed it. */
function uncovered(order: PedidoJson): Cents {
  const planned = (order.pagamentos ?? []).filter(isPlanned);
  const waiting = sum(planned.flatMap(({ valorPago, encargosValor }) => [valorPago, -Number(encargosValor ?? 0)]));
  return payableCents(order) - paidCents(order) + paidCharges(order) - toCents(waiting);
}

/** The payment with other amounts in its instalments, and fees in proportion. */
function withParts(payment: PedidoPagamentoJson, parts: readonly Cents[]): PedidoPagamentoJson {
  const { parcelas = [], valorPago, valorTipoMoeda, adquirenteTaxaFixaValor } = payment;
  const paid = fromCents(addCents(parts));
  const scaled = (value: unknown, is: number, was: unknown) =>
    fromCents(proportion(toCents(value as number), is, was as number));
  const next = parcelas.map((part, index) => {
    const valor = fromCents(parts[index]!);
    return {
      ...part,
      valor,
      taxaAdmValor: scaled(part.taxaAdmValor, valor, part.valor),
      valorTipoMoeda: scaled(part.valorTipoMoeda, valor, part.valor),
    };
  });
  const fees = sum(next.map(({ taxaAdmValor }) => taxaAdmValor));
  const rest = sum([paid, -fees, -Number(adquirenteTaxaFixaValor ?? 0)]);
  return {
    ...payment,
    parcelas: next,
    valorPago: paid,
    valorTipoMoeda: scaled(valorTipoMoeda, paid, valorPago),
    adquirenteTaxaValor: fees,
    valorLiquido: rest,
    adquirenteValorReceber: rest,
  };
}

/** Adds an amount to the first instalment, or takes it off the first ones. */
function onFirst(parts: readonly Cents[], amount: Cents): Cents[] {
  let left = amount;
  return parts.map((part) => {
    const next = Math.max(0, part + left);
    left += part - next;
    return next;
  });
}

/** Divides what is planned, so that some payments come to this amount. Answers them too; what is agreed on credit stays as it is. */
export function withPlanDivided(order: PedidoJson, amount: Cents): [PedidoJson, PedidoPagamentoJson[]] {
  let left = amount;
  const now: PedidoPagamentoJson[] = [];
  const pagamentos = (order.pagamentos ?? []).flatMap((payment) => {
    if (!left || !isPlanned(payment) || isOnCredit(payment.tipoPagamento)) return [payment];
    const parts = partsOf(payment);
    const own = Math.min(left, toCents(payment.valorPago));
    left -= own;
    if (own === toCents(payment.valorPago)) {
      now.push(payment);
      return [payment];
    }
    const first = share(own, parts.map(fromCents));
    const rest = parts.map((part, index) => part - first[index]!);
    const divided = (value: PedidoPagamentoJson["valorPago"]) =>
      share(toCents(value), [own, addCents(rest)]).map(fromCents);
    const [discounts, charges] = [divided(payment.descontoValor), divided(payment.encargosValor)];
    const partOf = (amounts: readonly Cents[], place: number) => ({
      ...withParts(payment, amounts),
      descontoValor: discounts[place],
      encargosValor: charges[place],
    });
    // What comes now is the payment that was planned: its money counts today, and not on the day of the plan.
    now.push(partOf(first, 0));
    return [now.at(-1)!, { ...partOf(rest, 1), id: newId() }];
  });
  return [{ ...order, pagamentos }, now];
}

/**
 * What was planned for the whole sale goes on covering it, and never exceeds it. The difference goes to the first instalment, or is shared over
 * all of them.
 */
export function withFittingPlan(order: PedidoJson, before: PedidoJson, isShared: boolean): PedidoJson {
  const planned = (order.pagamentos ?? []).filter(isPlanned);
  const missing = uncovered(order);
  const change = uncovered(before) <= 0 ? missing : Math.min(0, missing);
  if (!planned.length || !change) return order;
  const parts = planned.flatMap(partsOf);
  const shares = isShared ? share(change, parts.map(fromCents)) : [];
  const next = isShared ? parts.map((part, index) => Math.max(0, part + shares[index]!)) : onFirst(parts, change);
  return withPlanned(order, next);
}

/** The order with other amounts in the instalments that are planned. */
const withPlanned = (order: PedidoJson, parts: Cents[]): PedidoJson => ({
  ...order,
  pagamentos: order.pagamentos!.map((payment) =>
    isPlanned(payment) ? withParts(payment, parts.splice(0, partsOf(payment).length)) : payment,
  ),
});

/** What is to be paid before planned payments take something off; negative if discounts or payments exceed it. */
const beforePlan = (order: PedidoJson, off: Cents): Cents =>
  grossCents(order) -
  toCents(order.descontoValor) +
  payableCents({ ...order, valorTotal: 0 }) -
  paidCents(order) +
  paidCharges(order) +
  off;

/**
 * What a planned payment takes off for its method is a part of the price: where items are taken off, it is less, and is as much as before once they
 * are back. More than was planned takes off nothing.
 */
export function withPlannedDiscount(context: Context, order: PedidoJson, before: PedidoJson): PedidoJson {
  const planned = (order.pagamentos ?? []).filter(isPlanned);
  const was = planned.map(({ descontoValor }) => toCents(descontoValor));
  const [price, priceBefore] = [order, before].map((sale) => beforePlan(sale, addCents(was))) as [Cents, Cents];
  if (!planned.length || price === priceBefore) return order;
  const forms = planned.map(({ formaPagamentoId, createdAt, valorPago, tipoPagamento }) => ({
    valor: valorPago,
    descontoPercentual: methodAt(context, formaPagamentoId, createdAt)?.descontoPercentual,
    tipoPagamento,
  }));
  const offOf = (open: Cents) => discountsOfForms(open, forms).map(({ discount }) => discount);
  // What was agreed on otherwise stays as it is; whoever has paid it may have rounded up.
  if (offOf(priceBefore).some((off, index) => Math.abs(off - was[index]!) > 1)) return order;
  const now = offOf(price);
  return {
    ...order,
    descontoValor: fromCents(toCents(order.descontoValor) + addCents(now) - addCents(was)),
    pagamentos: order.pagamentos!.map((payment) =>
      isPlanned(payment) ? { ...payment, descontoValor: fromCents(now.shift()!) } : payment,
    ),
  };
}

/** Money that has come pays what was planned, where nothing else is open. Answers also which planned payments it takes the place of. */
export function withPlanPaid(order: PedidoJson, amount: Cents): [PedidoJson, PedidoPagamentoJson[]] {
  const beyond = amount - owedCents(order, { withEntered: true });
  const planned = (order.pagamentos ?? []).filter(isPlanned);
  if (beyond <= 0 || !planned.length) return [order, []];
  const less = withPlanned(order, onFirst(planned.flatMap(partsOf), -beyond));
  const isPaid = (payment: PedidoPagamentoJson) => isPlanned(payment) && !toCents(payment.valorPago);
  return [
    { ...less, pagamentos: less.pagamentos!.filter((payment) => !isPaid(payment)) },
    less.pagamentos!.filter(isPaid),
  ];
}
