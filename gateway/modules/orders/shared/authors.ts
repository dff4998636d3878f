/** Who has written something into a sale: that need not be who receives its money. */
import { isDeepStrictEqual } from "node:util";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../../core/context.ts";
import { orders } from "./orders.ts";

/** `of` answers what it is about, such as the sale's notes. */
export function authorOf(
  context: Context,
  order: PedidoJson,
  of: (order: PedidoJson) => unknown,
): UserJson | undefined {
  const now = of(order);
  const written = orders(context)
    .versions(order.id!)
    .findLast(({ data }) => isDeepStrictEqual(of(data as PedidoJson), now));
  return context.users.find(written?.userId ?? "");
}
