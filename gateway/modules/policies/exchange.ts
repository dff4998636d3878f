/**
 * Letters for goods of a sale without a name (`soTroca`) pay for the same products, such as in another size. For anything else
 * somebody has to release them, and then they are letters like all others.
 */
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { toCents, type Cents } from "../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { demandFree } from "../titles/shared/creditLetters.ts";

interface Exchange {
  letters: CartaCreditoJson[];
  /** What these letters pay beyond the products for which they were given. */
  beyond: Cents;
}

function exchangeOf(context: Context, order: PedidoJson): Exchange {
  const letters = context.records(CartaCreditoSchema);
  const paid = (order.pagamentos ?? []).filter(isEffective).flatMap((payment) => {
    const letter = payment.cartaCreditoId ? letters.find(payment.cartaCreditoId) : undefined;
    return letter?.soTroca ? [{ letter, cents: keptCents(order, payment) }] : [];
  });
  const returned = paid.flatMap(
    ({ letter }) => context.records(DevolucaoSchema).find(letter.origemId!)?.produtos ?? [],
  );
  const products = new Set(returned.map(({ produtoId }) => produtoId));
  const worth = (order.produtos ?? [])
    .filter(({ produtoId }) => products.has(produtoId))
    .reduce((total, { valorTotal }) => total + toCents(valorTotal), 0);
  return {
    letters: paid.map(({ letter }) => letter),
    beyond: Math.max(0, paid.reduce((total, { cents }) => total + cents, 0) - worth),
  };
}

/** Whether such a letter has paid for the sale: then its goods bring no other one. */
export const isExchanged = (context: Context, order: PedidoJson): boolean =>
  exchangeOf(context, order).letters.length > 0;

joinSales("exchange", {
  check: (context, order) => {
    if (order.situacao === "CANCELADO") return;
    const { letters, beyond } = exchangeOf(context, order);
    const whole = letters.reduce((total, { saldo }) => total + toCents(saldo), 0);
    if (beyond) demandFree(context, letters[0]!, beyond, Math.max(beyond, whole));
  },
  stored: (context, order) => {
    if (order.situacao === "CANCELADO") return;
    const { letters, beyond } = exchangeOf(context, order);
    const records = context.records(CartaCreditoSchema);
    if (beyond) for (const { id } of letters) records.update(id!, { ...records.get(id!), soTroca: false });
  },
});
