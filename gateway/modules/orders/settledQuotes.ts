/** Quotes that stay open though their customer has decided: he took the other one, bought at the till, or his deal was closed. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isOpenDeal } from "../../../src/modules/crm/shared/outcomes.ts";
import type { Context } from "../../core/context.ts";
import { findDeal } from "../crm/shared/deals.ts";
import { hasBoughtLike } from "./shared/inactivity.ts";
import { changeOrder, withEvent } from "./shared/orders.ts";

const itemsOf = ({ produtos = [], servicos = [] }: PedidoJson): string[] =>
  [...produtos.map(({ produtoId }) => produtoId), ...servicos.map(({ servicoId }) => servicoId)].filter(
    (id) => id !== undefined,
  );

/** Why the customer is no longer asked about a quote by itself, or "". One that was sent anew counts from then on. */
function whySettled(context: Context, quote: PedidoJson): string {
  const { origem, origemId, pessoa, valorTotal, createdAt, events = [] } = quote;
  const deal = origem === "crm.deal" ? findDeal(context, origemId) : undefined;
  if (deal && !isOpenDeal(deal)) return "a oportunidade deste orçamento está encerrada";
  const sent = events.findLast(({ type }) => type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER");
  const offered = new Set(itemsOf(quote));
  // A regular customer goes on buying other things while he thinks about it.
  const isInstead = (order: PedidoJson) => order.tipo === "orc" || itemsOf(order).some((id) => offered.has(id));
  return hasBoughtLike(context, pessoa?.id, valorTotal, sent?.createdAt ?? createdAt, isInstead)
    ? "o cliente comprou depois deste orçamento"
    : "";
}

/** Whether the customer has decided, which the quote's history then tells once. */
export function isSettled(context: Context, quote: PedidoJson): boolean {
  const why = whySettled(context, quote);
  const text = `O cliente não é mais lembrado: ${why}`;
  if (why && !quote.events?.some(({ description }) => description === text))
    changeOrder(context, quote.id!, (stored) => withEvent(context, stored, "PEDIDO_EVENT_TYPE_NOTICE_FAILED", text), {
      right: null,
    });
  return Boolean(why);
}
