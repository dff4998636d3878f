/** Who in the company hears of a document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { members } from "../../../core/notifications.ts";
import { personOf } from "./orders.ts";

/** The user who sells as this person, else whoever wrote the document. */
export function sellerOf(context: Context, { vendedor, userId }: PedidoJson): string | undefined {
  const mails = new Set(personOf(context, vendedor?.id)?.contacts?.map(({ email }) => email?.toLowerCase()).filter(Boolean));
  return members(context).find(({ email }) => mails.has(email?.toLowerCase()))?.id ?? userId;
}

const pages: Record<string, string> = { os: "/ordens-servico", orc: "/orcamentos", TIPO_AUTHORIZATION: "/autorizacoes" };
export const pageOf = ({ tipo = "" }: PedidoJson): string => pages[tipo] ?? "/pedidos";
