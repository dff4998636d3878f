/** The documents of some types, for whoever may see them. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { demandRight, orders } from "./orders.ts";

export function listedOrders(context: Context, types: readonly string[]): PedidoJson[] {
  for (const tipo of types) demandRight(context, { tipo }, "consulta");
  return orders(context).list({ conditions: [{ fieldName: "tipo", operator: "IN", value: types.join(",") }] });
}
