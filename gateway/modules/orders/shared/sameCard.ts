/** One card charge may have paid several documents. Its terminal knows the whole amount only, so they are paid by it together or not at all. */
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

/** Payments of a document that came with the same charge. */
export const withSameCard = ({ pagamentos = [] }: PedidoJson, payment: PedidoPagamentoJson): PedidoPagamentoJson[] =>
  pagamentos.filter(isSame(payment));

/** Other documents that it has paid. */
export function paidBySameCard(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): PedidoJson[] {
  const { cartaoComprovante, createdAt } = payment;
  if (!cartaoComprovante) return [];
  // All were paid at the same moment, and have changed since; a whole history need not be read.
  const since = createdAt && new Date(Date.parse(createdAt) - 60_000).toISOString();
  const found = orders(context).list({
    conditions: [
      { fieldName: "pagamentos[*].cartaoComprovante", value: cartaoComprovante },
      ...(since ? [{ fieldName: "updatedAt", operator: "GTE" as const, value: since }] : []),
    ],
  });
  return found.filter((other) => other.id !== order.id && withSameCard(other, payment).length);
}
