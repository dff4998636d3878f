/** What customers have paid for their sales, and still owe. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PagamentoParcelaJson, PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { sum } from "../../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../../src/modules/orders/shared/totals.ts";
import { isPassedOn } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { type Given, givenForTitle, inAll } from "../../titles/shared/given.ts";
import { withSuccessors } from "../../titles/shared/successors.ts";
import { titles, titlesOf } from "../../titles/shared/titles.ts";

/** Origin of titles that belong to sales. */
export const SALE = "PEDIDO" as const;

/** Key that links an instalment to its title. */
export const titleKey = ({ id }: PedidoPagamentoJson, { numero }: PagamentoParcelaJson): string => `${id}-${numero}`;

/** The keys of all instalments of a payment. */
export const titleKeys = (payment: PedidoPagamentoJson): string[] =>
  (payment.parcelas ?? []).map((part) => titleKey(payment, part));

/** The title of an instalment. It knows what has changed since the sale, such as the day on which it is due. */
export const titleOfPart = (
  context: Context,
  payment: PedidoPagamentoJson,
  part: PagamentoParcelaJson,
): ContasJson | undefined => titles(context).first({ match: { origem: SALE, origemId: titleKey(payment, part) } });

/** Titles of a sale that the customer himself owes or owed, without those of cards and wallets, whose operators owe them. */
export function debtsOfSale(context: Context, { pagamentos = [] }: PedidoJson): ContasJson[] {
  const origemId = pagamentos.filter(({ tipoPagamento }) => !isPassedOn(tipoPagamento)).flatMap(titleKeys);
  return origemId.length ? titles(context).list({ match: { origem: SALE, origemId } }) : [];
}

/** What he still owes of a sale that was put on credit, such as on a boleto, the earliest due first. It may stand in other titles by now. */
export const openDebtsOfSale = (context: Context, { pagamentos = [] }: PedidoJson): ContasJson[] =>
  withSuccessors(context, debtsOfSale(context, { pagamentos: pagamentos.filter(isEffective) }))
    .filter(({ situacao }) => situacao === "PENDENTE")
    .toSorted((one, other) => (one.vencimento ?? "").localeCompare(other.vencimento ?? ""));

/** Months of contracts with what is still owed of them, where they were put on credit, or when that was paid. */
export function withCredit(context: Context, list: readonly PedidoJson[]): PedidoJson[] {
  const billed = list.filter(({ contract, situacao }) => contract && situacao === "FECHADO");
  const all = debtsOfSale(context, {
    pagamentos: billed.flatMap(({ pagamentos = [] }) => pagamentos.filter(isEffective)),
  });
  if (!all.length) return [...list];
  const byPart = Map.groupBy(all, ({ origemId }) => origemId);
  return list.map((order) => {
    const parts = (order.pagamentos ?? []).flatMap(titleKeys).flatMap((key) => byPart.get(key) ?? []);
    if (!parts.length) return order;
    const debts = withSuccessors(context, parts);
    const open = debts.filter(({ situacao }) => situacao === "PENDENTE");
    const [dueDays, paidDays] = [
      open.flatMap(({ vencimento = [] }) => vencimento).sort(),
      debts.flatMap(({ ultimoPagamentoEm = [] }) => ultimoPagamentoEm).sort(),
    ];
    // Others' months may stand in the same invoice.
    const owed = Math.min(Number(order.valorTotal), sum(open.map(({ valorAberto }) => valorAberto)));
    const credit = open.length ? { aReceber: owed, aReceberAte: dueDays[0] } : { recebidoEm: paidDays.at(-1) };
    return { ...order, contract: { ...order.contract, ...credit } };
  });
}

function givenWith(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): Given {
  const origemId = isPassedOn(payment.tipoPagamento) ? [] : titleKeys(payment);
  if (origemId.length) {
    const match = { origem: SALE, origemId };
    const own = titles(context).list({ match });
    // A deleted title counts as a waived debt.
    if (own.length || titles(context).hidden({ match, limit: 1 }).length)
      return inAll(own.map((title) => givenForTitle(context, title)));
  }
  const isCredit = payment.tipoPagamento === "CARTA CREDITO" || payment.usarCarteiraCashback;
  const cents = keptCents(order, payment);
  return { money: isCredit ? 0 : cents, credit: isCredit ? cents : 0, returned: 0, owed: 0, letOff: 0 };
}

/** What the customer has given for the sale, with taxes added by its note. Payments by card or wallet count: their operators owe them. */
export function givenFor(context: Context, order: PedidoJson): Given {
  const payments = (order.pagamentos ?? []).filter(isEffective);
  return inAll([
    ...payments.map((payment) => givenWith(context, order, payment)),
    ...titlesOf(context, "NFE", order.id!).map((title) => givenForTitle(context, title)),
  ]);
}
