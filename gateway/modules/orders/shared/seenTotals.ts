/** What others have seen that a sale asks for. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { sellersDiscount } from "../../../../src/modules/orders/shared/totals.ts";

/** What stands for so long was seen by whoever bought it. */
const SEEN = 10 * 60_000;

/** What a sale asks for, without discounts of payment methods. */
export const askedBy = (order: PedidoJson): Cents =>
  toCents(order.valorTotal) + toCents(order.descontoValor) - sellersDiscount(order);

/** The most that others have seen it ask for. */
export function mostSeen({ totalVisto = {}, ...order }: PedidoJson, user: string): Cents {
  const { pediu, userId = "", em = order.createdAt! } = totalVisto;
  const isSeen = userId !== user || Date.now() - Date.parse(em) > SEEN;
  return Math.max(toCents(pediu), isSeen ? askedBy(order) : 0);
}
