/** Finds the user or person responsible for a document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../core/context.ts";
import { members } from "../../core/notifications.ts";
import { sellersOf } from "../people/shared/sellers.ts";
import { personOf } from "./shared/orders.ts";

/** The user who belongs to the document's seller, else whoever created it. */
export function sellerOf(context: Context, { vendedor, userId }: PedidoJson): string | undefined {
  const seller = personOf(context, vendedor?.id);
  const own = members(context).find(({ id }) => id === seller?.usuarioId);
  if (own) return own.id;
  const mails = new Set(seller?.contacts?.map(({ email }) => email?.toLowerCase()).filter(Boolean));
  return members(context).find(({ email }) => mails.has(email?.toLowerCase()))?.id ?? userId;
}

/** The user as the seller, if he is one. */
export function ownSeller(context: Context): PedidoJson["vendedor"] {
  const [person, other] = sellersOf(context, context.user);
  return person && !other ? { id: person.id, nome: person.name } : undefined;
}
