/** Reopens quotes when the document made from them ends, and clears their answers when the customer changes. */
import { isDeepStrictEqual } from "node:util";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";

import { fromCents, proportion, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { sellersDiscount, withSellersDiscount } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { followRecords } from "../../core/records.ts";
import { linkTo } from "./linked.ts";
import { isOtherCustomer } from "../people/shared/otherCustomer.ts";
import { joinSales } from "./shared/joining.ts";
import { quotedCents, salesOf } from "./quoteRest.ts";
import { changeOrder, orders, withEvent } from "./shared/orders.ts";
import { movedOn } from "./shared/stages.ts";

/** The quote after its conversion into the document `made`, which says as much as an answer of the customer. */
export const asConverted = (context: Context, quote: PedidoJson, made: PedidoJson): PedidoJson =>
  withEvent(
    context,
    {
      ...movedOn(context, quote, "APROVADO"),
      situacao: "FECHADO",
      dataHoraFechamento: new Date().toISOString(),
      convertedBy: context.caller.user?.name,
      convertidoParaId: made.id,
      pedidosVinculados: [
        ...(quote.pedidosVinculados ?? []).filter(({ pedidoId }) => pedidoId !== made.id),
        linkTo(made, quote),
      ],
    },
    "PEDIDO_EVENT_TYPE_CONVERTED",
    `Virou ${documentLabel(made)}`,
    // The sale of its rest finds it moved on already.
    { antes: quote.convertidoParaId ? stageBefore(quote) : quote.acompanhamento },
  );

/** The stage in which the quote was before its sale had moved it on. */
function stageBefore({ acompanhamento, events = [] }: PedidoJson): PedidoJson["acompanhamento"] {
  const sold = events.findLast(({ type }) => type === "PEDIDO_EVENT_TYPE_CONVERTED");
  const { antes } = JSON.parse(sold?.details || "{}") as { antes?: PedidoJson["acompanhamento"] };
  return acompanhamento?.code === "APROVADO" && antes ? antes : acompanhamento;
}

/** The quotes from which a document was made, also through merged documents, each with the document made directly from it. */
function quotesBehind(context: Context, order: PedidoJson): { quote: PedidoJson; made: PedidoJson }[] {
  const quote = order.origem === "orcamento" ? orders(context).find(order.origemId ?? "") : undefined;
  const parts = (order.pedidosVinculados ?? []).flatMap(({ pedidoId = "" }) => orders(context).find(pedidoId) ?? []);
  return [
    ...(quote ? [{ quote, made: order }] : []),
    ...parts.filter(({ mesclagemId }) => mesclagemId === order.id).flatMap((part) => quotesBehind(context, part)),
  ];
}

/** Reopens the quotes of a document that has ended, since the customer may come back. One whose rest was sold as well stays sold. */
export function reopenQuotes(context: Context, order: PedidoJson, end: string): void {
  const text = `Reaberto: ${documentLabel(order)} foi ${end}${documentType(order.tipo).artigo}`;
  for (const { quote, made } of quotesBehind(context, order)) {
    if (!quote.convertidoParaId || quote.situacao !== "FECHADO") continue;
    const { convertidoParaId: _1, convertedBy: _2, dataHoraFechamento: _3, ...open } = quote;
    const pedidosVinculados = open.pedidosVinculados?.filter(({ pedidoId }) => pedidoId !== made.id);
    const other = salesOf(context, { ...quote, pedidosVinculados }).at(-1);
    changeOrder(
      context,
      quote.id!,
      () => {
        if (other) return { ...quote, pedidosVinculados, convertidoParaId: other.id };
        return withEvent(
          context,
          { ...open, situacao: "PENDENTE", pedidosVinculados, acompanhamento: stageBefore(quote) },
          "PEDIDO_EVENT_TYPE_REOPENED",
          text,
        );
      },
      { right: null },
    );
  }
}

const takenIn = ({ produtos = [], servicos = [] }: PedidoJson) =>
  [...produtos, ...servicos].map(({ id, quantidade }) => [id, quantidade]);

/**
 * What was taken off the quote as a whole was for all of it: who takes only a part gets his share, until the seller types another amount. The rest of
 * the quote keeps what is left. A lower price comes on top.
 */
function withQuotesDiscount(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const discount = before ? sellersDiscount(before) : 0;
  if (!before || order.origem !== "orcamento" || sellersDiscount(order) !== discount) return order;
  if (isDeepStrictEqual(takenIn(order), takenIn(before))) return order;
  const quote = orders(context).find(order.origemId ?? "");
  const whole = toCents(quote?.valorSubtotal);
  if (!quote || !whole || !sellersDiscount(quote)) return order;
  const shareOf = (sale: PedidoJson) =>
    proportion(sellersDiscount(quote), Math.min(quotedCents(quote, sale), whole), whole);
  // Nothing is left of it while everything is exchanged, and it comes back with the other goods.
  return shareOf(before) === discount
    ? { ...order, descontoValor: withSellersDiscount(order, fromCents(shareOf(order))) }
    : order;
}

joinSales("quotes", {
  // The quote of an order that is open again stays sold.
  after: ["merges"],
  amounts: (context, order, before) =>
    order.situacao === "PENDENTE" ? withQuotesDiscount(context, order, before) : order,
  changed: (context, order) => {
    // Contracts have further cycles, so one cancelled cycle does not reopen the quote.
    if (order.situacao === "CANCELADO" && order.tipo !== "TIPO_CONTRACT") reopenQuotes(context, order, "cancelad");
  },
  /** Clears the former customer's answer. */
  complete: (_, order, before) => {
    if (order.tipo !== "orc" || !before?.respostaCliente || !isOtherCustomer(before.pessoa, order.pessoa)) return order;
    const { respostaCliente: _1, respostaClienteInfo: _2, ...unanswered } = order;
    return unanswered;
  },
});

followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || action !== "RESTORE") return;
  const context = new Context(store, { orgId: org });
  const order = orders(context).get(id);
  if (order.situacao === "CANCELADO") return;
  for (const { quote, made } of quotesBehind(context, order)) {
    const other = orders(context).find(quote.convertidoParaId ?? "");
    // The quote was sold again meanwhile, so the document must not be restored.
    if (other && other.id !== made.id)
      throw invalid(
        `O orçamento nº ${quote.numero}, do qual ${documentLabel(order)} foi criad${documentType(order.tipo).artigo}, já virou ${documentLabel(other)}. Cancele um antes de restaurar o outro.`,
      );
    if (quote.situacao === "PENDENTE")
      changeOrder(context, quote.id!, (stored) => asConverted(context, stored, made), { right: null });
  }
});
