/** What a sales document comes to. Client and gateway use the same functions, so both show the same cents. */
import type { PedidoPagamentoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../core/format/numbers.ts";
import { exchange } from "../../../core/money/currencies.ts";
import {
  addCents,
  fromCents,
  lineTotal,
  percentOf,
  proportion,
  share,
  sum,
  toCents,
  type Cents,
} from "../../../core/money/money.ts";
import { givesChange } from "../../titles/shared/paymentTypes.ts";
import { isLent } from "./lent.ts";

type Line = PedidoProdutoJson | PedidoServicoJson;

/** Money that has been received. Entered without postings ("LANCADO"), cancelled or failed payments are none. */
export const isEffective = ({ situacao }: PedidoPagamentoJson): boolean => situacao === "EFETIVADO";

/** Payments that were received, or entered without postings: neither cancelled nor failed. */
export const isStanding = ({ situacao }: PedidoPagamentoJson): boolean =>
  situacao === "EFETIVADO" || situacao === "LANCADO";

const isService = (line: Line): line is PedidoServicoJson =>
  "servicoNome" in line || "servicoId" in line || "subtotal" in line;

const amounts = (line: Line): { subtotal: Cents; total: Cents } => {
  // What is lent costs nothing.
  const isLent = "comodato" in line && line.comodato;
  const subtotal = isLent ? 0 : lineTotal(line.valorUnitario, line.quantidade);
  return { subtotal, total: Math.max(0, subtotal - toCents(line.descontoValor) + toCents(line.acrescimoValor)) };
};

export function settleProduct(line: PedidoProdutoJson): PedidoProdutoJson {
  const { subtotal, total } = amounts(line);
  return { ...line, valorSubtotal: fromCents(subtotal), valorTotal: fromCents(total) };
}

export function settleService(line: PedidoServicoJson): PedidoServicoJson {
  const { subtotal, total } = amounts(line);
  return { ...line, subtotal: fromCents(subtotal), total: fromCents(total) };
}

/** Percent of commission that a line earns, or nothing for one that keeps its own; one that was typed by hand is not asked. */
type CommissionRate = (line: Line) => number | undefined;

/** A line's commission: the rate on what the customer is charged for it. */
function withCommission<L extends Line>(line: L, charged: Cents, rate: CommissionRate | undefined): L {
  // A commission that was typed keeps its percentage, and its amount follows the price.
  const comissaoPercentual = line.comissaoManual
    ? rate && (Number(line.comissaoPercentual) || undefined)
    : rate?.(line);
  if (comissaoPercentual === undefined) return line;
  return { ...line, comissaoPercentual, comissaoValor: fromCents(percentOf(charged, comissaoPercentual)) };
}

/** Shares an amount over the lines of a document; mostly there is none. */
const spread = (cents: Cents, weights: readonly Cents[]): Cents[] =>
  cents ? share(cents, weights) : weights.map(() => 0);

const totalsOf = ({ produtos = [], servicos = [] }: PedidoJson): Cents[] => [
  ...produtos.map(({ valorTotal }) => toCents(valorTotal)),
  ...servicos.map(({ total }) => toCents(total)),
];

/**
 * Shares what is charged or credited for days over lines that are worth so much, products first. Goods that the customer keeps have a
 * share only of what is beyond the rest.
 */
function forDays({ produtos = [] }: PedidoJson, cents: Cents, worth: readonly Cents[]): Cents[] {
  if (!cents) return worth.map(() => 0);
  const goods = worth.map((value, index) => (produtos[index] && !isLent(produtos[index]) ? value : 0));
  const served = worth.map((value, index) => value - goods[index]);
  const [ofServed, ofGoods] = [served, goods].map(addCents);
  const onServed = !ofGoods ? cents : ofServed ? Math.max(cents, -ofServed) : 0;
  const [parts, others] = [spread(onServed, served), spread(cents - onServed, goods)];
  return parts.map((part, index) => part + others[index]);
}

/** What a contract's cycle adds to each line or credits, products first. */
export const proportionalOf = (order: PedidoJson): Cents[] =>
  forDays(order, toCents(order.contract?.proporcional), totalsOf(order));

/**
 * What the customer is charged for each line, products first: its total less its share of the discount, with its share of
 * what a contract's cycle adds or credits beside its lines.
 */
export function chargedOf(order: PedidoJson): Cents[] {
  const { produtos = [], servicos = [] } = order;
  const [totals, beside] = [totalsOf(order), proportionalOf(order)];
  return [...produtos, ...servicos].map(({ descontoRateado }, index) =>
    Math.max(0, totals[index] - toCents(descontoRateado) + beside[index]),
  );
}

/** The surcharge on so much of the sale's price, such as the service fee of a table. One in reais is for the sale as a whole. */
export const surchargeOn = (order: PedidoJson, cents: Cents): Cents =>
  order.acrescimoPercentual && !order.acrescimoFixo
    ? proportion(toCents(order.acrescimoValor), cents, addCents(chargedOf(order)))
    : 0;

/** What the customer had paid for the goods that came back. */
export function returnedCents(order: PedidoJson): Cents {
  const cents = Object.values(order.valorDevolvido ?? {}).reduce((cents, value) => cents + toCents(value), 0);
  return cents + surchargeOn(order, cents);
}

/**
 * The commission on each line, products first, without the part for what came back, or was paid back beside the cycles of a
 * contract. What was collected beside them earns in the same way.
 */
export function earnedOf(order: PedidoJson): Cents[] {
  const { produtos = [], servicos = [], contract, valorDevolvido = {} } = order;
  const charged = chargedOf(order);
  const beside = forDays(order, -toCents(contract?.acertado), charged);
  return [...produtos, ...servicos].map(({ id = "", comissaoValor }, index) => {
    const commission = toCents(comissaoValor);
    const back = toCents(valorDevolvido[id]) - beside[index];
    return Math.max(0, commission - proportion(commission, back, charged[index]));
  });
}

/**
 * The document with all that follows from its lines, discounts, freight and payments. Without a rate, commissions stay
 * as they are.
 */
export function settleOrder(order: PedidoJson, rate?: CommissionRate): PedidoJson {
  const produtos = (order.produtos ?? []).map(settleProduct);
  const servicos = (order.servicos ?? []).map(settleService);
  const totals = totalsOf({ produtos, servicos });
  const products = addCents(totals.slice(0, produtos.length));
  const services = addCents(totals.slice(produtos.length));
  const subtotal = products + services;
  const discount = toCents(order.descontoValor);
  const shares = spread(Math.min(discount, subtotal), totals);

  const discounted = <L extends Line>(line: L, index: number): L => ({
    ...line,
    descontoRateado: fromCents(shares[index]),
  });
  const plain = {
    ...order,
    produtos: produtos.map(discounted),
    servicos: servicos.map((line, index) => discounted(line, produtos.length + index)),
  };
  const charged = chargedOf(plain);
  const lines = {
    produtos: plain.produtos.map((line, index) => withCommission(line, charged[index], rate)),
    servicos: plain.servicos.map((line, index) => withCommission(line, charged[produtos.length + index], rate)),
  };
  const total = Math.max(0, grossCents({ ...order, valorSubtotal: fromCents(subtotal) }) - discount);
  const settled = { ...order, valorTotal: fromCents(total) };
  const commission = addCents(earnedOf({ ...order, ...lines }));
  return {
    ...order,
    ...lines,
    valorTotalProduto: fromCents(products),
    valorTotalServico: fromCents(services),
    valorSubtotal: fromCents(subtotal),
    valorTotal: fromCents(total),
    valorTotalPago: fromCents(paidCents(order)),
    // Nobody owes anything for what was cancelled, or is paid with another document.
    divida:
      order.situacao === "CANCELADO" || order.situacao === "USADO EM MESCLAGEM" ? 0 : fromCents(owedCents(settled)),
    comissaoValor: fromCents(commission),
  };
}

/** What the document costs before its own discount. */
export const grossCents = ({ valorSubtotal, acrescimoValor, valorFrete, contract }: PedidoJson): Cents =>
  toCents(valorSubtotal) + toCents(acrescimoValor) + toCents(valorFrete) + toCents(contract?.proporcional);

/** What the customer has to pay for the document, without fine and interest: its total, with what notes and returns change in it. */
export const payableCents = ({ valorTotal, valorNotas, valorAbatido }: PedidoJson): Cents =>
  toCents(valorTotal) + toCents(valorNotas) - toCents(valorAbatido);

/** What comes on top of the total: what notes and returns change, and fine and interest, due or paid. */
export const besidesTotal = (order: PedidoJson): Cents =>
  payableCents(order) - toCents(order.valorTotal) + openCharges(order) + paidCharges(order);

export const paidCents = ({ pagamentos = [] }: PedidoJson): Cents =>
  pagamentos.filter(isEffective).reduce((sum, payment) => sum + toCents(payment.valorPago), 0);

/** As what a sale counts as paid that its customer has kept for the tax office, though no note had said so. */
export const KEPT_FOR_TAXES = "Impostos retidos pelo cliente";

export const keptForTaxes = ({ pagamentos = [] }: PedidoJson): Cents =>
  paidCents({ pagamentos: pagamentos.filter(({ formaPagamentoNome }) => formaPagamentoNome === KEPT_FOR_TAXES) });

const chargesIn = (payments: readonly PedidoPagamentoJson[]): Cents =>
  payments.reduce((sum, { encargosValor }) => sum + toCents(encargosValor), 0);

/** Fine and interest that came in with payments. They pay nothing of what was sold. */
export const paidCharges = ({ pagamentos = [] }: PedidoJson): Cents => chargesIn(pagamentos.filter(isEffective));

/** What was paid of the total itself, without what notes and returns have changed. */
export const paidOfTotal = (order: PedidoJson): Cents =>
  paidCents(order) && paidCents(order) - paidCharges(order) + toCents(order.valorTotal) - payableCents(order);

const enteredIn = ({ pagamentos = [] }: PedidoJson) => pagamentos.filter(({ situacao }) => situacao === "LANCADO");

/** What is still to be paid of the total, with the payments that were entered and wait for their postings. */
export function openCents(order: PedidoJson, { withEntered = false } = {}): Cents {
  const entered = withEntered ? enteredIn(order) : [];
  const waiting = entered.reduce((sum, payment) => sum + toCents(payment.valorPago), 0) - chargesIn(entered);
  return Math.max(0, payableCents(order) - paidCents(order) + paidCharges(order) - waiting);
}

/** Fine and interest that are still to be paid. */
export const openCharges = (order: PedidoJson, { withEntered = false } = {}): Cents =>
  Math.max(0, toCents(order.contract?.encargos) - (withEntered ? chargesIn(enteredIn(order)) : 0));

/** All that whoever pays today owes: what is open of the total, and what it costs to pay late. A courtesy costs nothing. */
export function owedCents(order: PedidoJson, options: { withEntered?: boolean } = {}): Cents {
  if (order.contract?.courtesy) return 0;
  const open = openCents(order, options);
  return open && open + openCharges(order, options);
}

/** Handed over in cash beyond what was owed, and given back. */
export const changeCents = (order: PedidoJson): Cents =>
  Math.max(0, paidCents(order) - paidCharges(order) - payableCents(order));

export const isCash = (payment: PedidoPagamentoJson): boolean =>
  givesChange(payment.tipoPagamento) && isEffective(payment);

/** What stays in the till of a payment: the change is given back from the cash that came last. */
export function keptCents(order: PedidoJson, payment: PedidoPagamentoJson): Cents {
  let change = changeCents(order);
  for (const cash of (order.pagamentos ?? []).filter(isCash).reverse()) {
    const back = Math.min(change, toCents(cash.valorPago));
    if (cash.id === payment.id) return toCents(cash.valorPago) - back;
    change -= back;
  }
  return toCents(payment.valorPago);
}

/** What the customer gets back, in the currency of the cash that came last: "R$ 45,10", "$ 13,94". */
export function changeText(order: PedidoJson): string {
  let reais = changeCents(order);
  const texts: string[] = [];
  for (const payment of (order.pagamentos ?? []).filter(isCash)) {
    const { valorPago, valorTipoMoeda, moedaTipoRecebimento = "", moedaCotacao } = payment;
    const kept = keptCents(order, payment);
    if (kept === toCents(valorPago) || !moedaTipoRecebimento || !moedaCotacao) continue;
    reais -= toCents(valorPago) - kept;
    const back = toCents(valorTipoMoeda) - exchange(kept, 1, moedaCotacao);
    texts.push(formataDinheiro(fromCents(back), moedaTipoRecebimento));
  }
  return [...(reais ? [formataDinheiro(fromCents(reais))] : []), ...texts].join(" e ");
}

/** Closed as soon as what it asks for is paid; an empty document never is. */
export const isCovered = (order: PedidoJson): boolean =>
  Boolean(order.produtos?.length || order.servicos?.length) &&
  paidCents(order) - paidCharges(order) >= payableCents(order);

/** The part of the whole discount that came with payment methods. */
export function methodsDiscount({ descontoValor, pagamentos = [] }: PedidoJson): Cents {
  const given = pagamentos.filter(isStanding).reduce((sum, payment) => sum + toCents(payment.descontoValor), 0);
  return Math.min(toCents(descontoValor), given);
}

/** The part of the whole discount that the seller gave, and that people type. */
export const sellersDiscount = (order: PedidoJson): Cents => toCents(order.descontoValor) - methodsDiscount(order);

/** The whole discount where the seller gives so much: what payments have brought stays beside it. */
export const withSellersDiscount = (order: PedidoJson, value: number | null): number =>
  fromCents(toCents(value) + methodsDiscount(order));

/**
 * The document without the discounts that were agreed on with charges from afar. Whoever pays one pays what he was asked for,
 * also when a note has said the whole amount meanwhile.
 */
export function asCharged(order: PedidoJson): PedidoJson {
  const agreed = (order.pagamentos ?? [])
    .filter((payment) => isEffective(payment) && payment.pagamentoOnlineId)
    .reduce((sum, payment) => sum + toCents(payment.descontoValor), 0);
  return agreed
    ? settleOrder({ ...order, descontoValor: fromCents(Math.max(0, toCents(order.descontoValor) - agreed)) })
    : order;
}

/** Sum of a service order's lines by their nature, in the order in which they are shown. */
const natures = {
  SERVICO_CATEGORIA_DESLOCAMENTO: "Deslocamento",
  SERVICO_CATEGORIA_TERCEIROS: "Serviço de terceiros",
  SERVICO_CATEGORIA_OUTROS: "Outros custos",
} as const;

export const serviceCategories = [
  { value: "SERVICO_CATEGORIA_UNSPECIFIED", text: "Serviço" },
  ...Object.entries(natures).map(([value, text]) => ({ value, text: text as string })),
];

export function totaisPorNatureza({ servicos = [] }: Pick<PedidoJson, "servicos">): { label: string; value: number }[] {
  return Object.entries(natures).flatMap(([nature, label]) => {
    const lines = servicos.filter(({ categoria }) => categoria === nature);
    const value = sum(lines.map(({ total }) => total));
    return value > 0 ? [{ label, value }] : [];
  });
}

export { isService };
