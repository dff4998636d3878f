import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dueFee, feeMembers } from "../../../../src/modules/orders/shared/serviceFee.ts";
import type { Context } from "../../../core/context.ts";
import { changeOrder } from "./orders.ts";
import { salesSettings } from "./settings.ts";

/** The order with the service fee that its table still owes. */
export function withDueFee(context: Context, order: PedidoJson): PedidoJson {
  const percent = dueFee(order, salesSettings(context).consumo);
  return percent ? { ...order, ...feeMembers(order, percent) } : order;
}

/** Stores the service fee of a table's order, which it gets before anybody is asked for its money. */
export const withServiceFee = (context: Context, order: PedidoJson): PedidoJson =>
  withDueFee(context, order) === order
    ? order
    : changeOrder(context, order.id!, (stored) => withDueFee(context, stored), { right: null });
