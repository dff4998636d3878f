/** Payments by one card charge for several documents. The terminal knows only the whole amount, so they are paid and cancelled together. */
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "./orders.ts";

const isSame = (payment: PedidoPagamentoJson) => (other: PedidoPagamentoJson) =>
  Boolean(payment.cartaoComprovante) &&
  other.id !== payment.id &&
  other.cartaoComprovante === payment.cartaoComprovante &&
  isEffective(other);

/** The document's payments of the same card charge. */
export const withSameCard = ({ pagamentos = [] }: PedidoJson, payment: PedidoPagamentoJson): PedidoPagamentoJson[] =>
  pagamentos.filter(isSame(payment));

/** Other documents paid by the same card charge. */
export function paidBySameCard(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): PedidoJson[] {
  const { cartaoComprovante, createdAt } = payment;
  if (!cartaoComprovante) return [];
  // Documents paid with it have changed since, which limits the search.
  const since = createdAt && new Date(Date.parse(createdAt) - 60_000).toISOString();
  const found = orders(context).list({
    conditions: [
      { fieldName: "pagamentos[*].cartaoComprovante", value: cartaoComprovante },
      ...(since ? [{ fieldName: "updatedAt", operator: "GTE" as const, value: since }] : []),
    ],
  });
  return found.filter((other) => other.id !== order.id && withSameCard(other, payment).length);
}
