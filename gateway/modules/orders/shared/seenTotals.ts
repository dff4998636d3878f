/** What others have seen that a sale asks for. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { sellersDiscount } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";

/** What stands for so long was seen by whoever bought it. */
const SEEN = 10 * 60_000;

/** What a sale asks for, without discounts of payment methods. */
export const askedBy = (order: PedidoJson): Cents =>
  toCents(order.valorTotal) + toCents(order.descontoValor) - sellersDiscount(order);

/** The most that others have seen it ask for. */
export function mostSeen({ totalVisto = {}, ...order }: PedidoJson, user: string): Cents {
  const { pediu, userId = order.userId ?? "", em = order.createdAt! } = totalVisto;
  const isSeen = userId !== user || Date.now() - Date.parse(em) > SEEN;
  return Math.max(toCents(pediu), isSeen ? askedBy(order) : 0);
}

/** For a document that takes the place of others: what they have asked for together. */
export const seenTogether = (context: Context, parts: readonly PedidoJson[]): PedidoJson["totalVisto"] => ({
  pediu: fromCents(parts.reduce((sum, part) => sum + mostSeen(part, context.caller.user?.id ?? ""), 0)),
});
