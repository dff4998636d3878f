/** Finds the user or person responsible for a document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { type Notice, notifyKeeper } from "../../core/notifications.ts";
import { sellersOf, usersOf } from "../people/shared/sellers.ts";

/** Tells the document's seller; while he is away whoever wrote it, else all who may see documents of its type. */
export function tellSeller(
  context: Context,
  order: PedidoJson,
  notice: Pick<Notice, "event" | "title" | "body">,
): void {
  const permission = `${documentType(order.tipo).permission}.consulta`;
  const sellers = usersOf(context, order.vendedor?.id);
  notifyKeeper(context, { ...notice, actionUrl: documentPath(order), permission }, sellers, order.userId);
}

/** The user as the seller, if he is one. */
export function ownSeller(context: Context): PedidoJson["vendedor"] {
  const [person, other] = sellersOf(context, context.user);
  return person && !other ? { id: person.id, nome: person.name } : undefined;
}
