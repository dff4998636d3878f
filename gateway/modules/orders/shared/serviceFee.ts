import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dueFee, feeMembers } from "../../../../src/modules/orders/shared/serviceFee.ts";
import type { Context } from "../../../core/context.ts";
import { changeOrder } from "./orders.ts";
import { salesSettings } from "./settings.ts";

/** A table's order with its service fee, which it gets before anybody is asked for its money. */
export function withServiceFee(context: Context, order: PedidoJson): PedidoJson {
  const percent = dueFee(order, salesSettings(context).consumo);
  if (!percent) return order;
  return changeOrder(context, order.id!, (stored) => ({ ...stored, ...feeMembers(stored, percent) }), { right: null });
}
