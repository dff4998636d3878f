/** Records of the signed-in customer. Those of others are treated as missing. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isAreaOpen, showsHistory } from "../../../../src/core/config/portalAreas.ts";
import { openPortal } from "../../../core/access/customers.ts";
import type { Context } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import { orders } from "../../orders/shared/orders.ts";

/** Id of the customer's person. Never empty, because an empty id would match documents without a customer. */
export function personId(context: Context): string {
  const id = context.customer.personId;
  if (!id) throw notFound("Seu cadastro ainda não foi ligado ao da empresa. Fale com ela.");
  return id;
}

/** Merged documents are left out; the new one is shown. */
const shown = ["PENDENTE", "FECHADO", "CANCELADO"];

/** An order that somebody has begun and left, with nothing in it, is none yet. */
const filled = [
  { fieldName: "valorTotal", operator: "GT", value: "0" },
  { fieldName: "produtos[*].id", operator: "NOT_NULL" },
  { fieldName: "servicos[*].id", operator: "NOT_NULL" },
] as const satisfies FilterConditionJson[];

/** The customer's documents, without online purchases by strangers who typed his CPF. */
export const ownDocuments = (context: Context, tipo: string | string[], situacao: string[] = shown) => ({
  match: { tipo, "pessoa.id": personId(context), "pessoa.digitado": false, situacao },
  ...(tipo === "ped" && { orConditions: filled }),
});

export function ownDocument(context: Context, id: string | undefined, tipo: string): PedidoJson {
  const order = id ? orders(context).find(id) : undefined;
  const { id: owner, digitado } = order?.pessoa ?? {};
  if (!order || order.tipo !== tipo || owner !== personId(context) || digitado || !shown.includes(order.situacao ?? ""))
    throw notFound("Documento não encontrado.");
  return order;
}

/** Whether the company shows an area, and its finished documents. */
export const hasArea = (context: Context, area: string): boolean =>
  isAreaOpen(openPortal(context.store, context.orgId), area);
export const hasHistory = (context: Context, area: string): boolean =>
  showsHistory(openPortal(context.store, context.orgId), area);
