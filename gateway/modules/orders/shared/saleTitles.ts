/** What customers have given for their sales, and still owe of them. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PagamentoParcelaJson, PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { proportion, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../../src/modules/orders/shared/totals.ts";
import { isCard } from "../../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../../core/context.ts";
import { isBooked, principalLeft } from "../../titles/shared/debt.ts";
import { replacedBy, successorsOf } from "../../titles/shared/successors.ts";
import { methodOf, titles, titlesOf } from "../../titles/shared/titles.ts";

/** Origin of the titles of sales. */
export const SALE = "PEDIDO";

/** By it an instalment finds its title. */
export const titleKey = ({ id }: PedidoPagamentoJson, { numero }: PagamentoParcelaJson): string => `${id}-${numero}`;

/** Without fines and interest. What he was let off is in none of them. */
export interface Given {
  money: Cents;
  /** With credit letters and cashback. */
  credit: Cents;
  owed: Cents;
}

const inAll = (parts: readonly Given[]): Given =>
  parts.reduce((sum, part) => ({ money: sum.money + part.money, credit: sum.credit + part.credit, owed: sum.owed + part.owed }), { money: 0, credit: 0, owed: 0 });

/** Of a title that others have taken the place of, its share of what was given for these. */
function givenForTitle(context: Context, title: ContasJson): Given {
  const payments = (title.pagamentos ?? []).filter(isBooked).map((payment): Given => {
    const cents = toCents(payment.valor) - toCents(payment.valorMulta) - toCents(payment.valorJuros);
    const isCredit = Boolean(payment.cartaCreditoId || methodOf(context, payment.formaPagamentoId)?.usarCarteiraCashback);
    return { money: isCredit ? 0 : cents, credit: isCredit ? cents : 0, owed: 0 };
  });
  const successors = title.baixadoSistema ? successorsOf(context, title) : [];
  if (!successors.length) return inAll([...payments, { money: 0, credit: 0, owed: title.situacao === "PENDENTE" ? toCents(title.valorAberto) : 0 }]);
  const later = inAll(successors.map((successor) => givenForTitle(context, successor)));
  const replaced = replacedBy(context, successors[0]).reduce((sum, part) => sum + principalLeft(part), 0);
  // Late charges may have gone into them; or they were agreed on for less.
  const whole = Math.max(replaced, successors.reduce((sum, { valor }) => sum + toCents(valor), 0));
  const shareOf = (cents: Cents) => proportion(cents, principalLeft(title), whole);
  return inAll([...payments, { money: shareOf(later.money), credit: shareOf(later.credit), owed: shareOf(later.owed) }]);
}

function givenWith(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): Given {
  const origemId = isCard(payment.tipoPagamento) ? [] : (payment.parcelas ?? []).map((part) => titleKey(payment, part));
  if (origemId.length) {
    const match = { origem: SALE, origemId };
    const own = titles(context).list({ match });
    // Who has deleted a debt has let it off.
    if (own.length || titles(context).hidden({ match, limit: 1 }).length) return inAll(own.map((title) => givenForTitle(context, title)));
  }
  const isCredit = payment.tipoPagamento === "CARTA CREDITO" || payment.usarCarteiraCashback;
  const cents = keptCents(order, payment);
  return { money: isCredit ? 0 : cents, credit: isCredit ? cents : 0, owed: 0 };
}

/** By the customer: cards are owed by their acquirers. With what the sale's note has charged on top. */
export function givenFor(context: Context, order: PedidoJson): Given {
  const payments = (order.pagamentos ?? []).filter(isEffective);
  return inAll([...payments.map((payment) => givenWith(context, order, payment)), ...titlesOf(context, "NFE", order.id!).map((title) => givenForTitle(context, title))]);
}
