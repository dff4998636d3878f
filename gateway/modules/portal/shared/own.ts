/** What belongs to the customer who asks. Whatever is somebody else's does not exist for him. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isAreaOpen, showsHistory } from "../../../../src/core/config/portalAreas.ts";
import { openPortal } from "../../../core/access/customers.ts";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { orders } from "../../orders/shared/orders.ts";

/** Never empty: an account without a person has nothing, and not what has no customer. */
export function personId(context: Context): string {
  const id = context.customer.personId;
  if (!id) throw notFound("Seu cadastro ainda não foi ligado ao da empresa. Fale com ela.");
  return id;
}

/** Merged ones live on in the document that they became. */
const shown = ["PENDENTE", "FECHADO", "CANCELADO"];

/** What strangers bought with his CPF is not his: they may be its owner, and he may not. */
export const ownDocuments = (context: Context, tipo: string | string[], situacao: string[] = shown) => ({
  match: { tipo, "pessoa.id": personId(context), "pessoa.digitado": false, situacao },
});

export function ownDocument(context: Context, id: string | undefined, tipo: string): PedidoJson {
  const order = id ? orders(context).find(id) : undefined;
  const { id: owner, digitado } = order?.pessoa ?? {};
  if (!order || order.tipo !== tipo || owner !== personId(context) || digitado || !shown.includes(order.situacao ?? ""))
    throw notFound("Documento não encontrado.");
  return order;
}

/** Whether the company shows an area, and in it what is over. */
export const hasArea = (context: Context, area: string): boolean =>
  isAreaOpen(openPortal(context.store, context.orgId), area);
export const hasHistory = (context: Context, area: string): boolean =>
  showsHistory(openPortal(context.store, context.orgId), area);
