/** Books payments of sales that are stored as past ones, on their original days. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { methodOf } from "../titles/shared/titles.ts";
import { post } from "./postings.rules.ts";

export function bookPastPayments(context: Context, order: PedidoJson): void {
  for (const payment of (order.pagamentos ?? []).filter(isEffective))
    post(context, order, payment, methodOf(context, payment.formaPagamentoId), { till: true, titles: true });
}
