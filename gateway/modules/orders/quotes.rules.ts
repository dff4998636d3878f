/** What becomes of a quote when the document that was made of it ends, or when it gets another customer. */
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { Context } from "../../core/context.ts";
import { followRecords } from "../../core/records.ts";
import { isOtherCustomer } from "./links.ts";
import { linkTo } from "./linked.ts";
import { joinSales } from "./shared/joining.ts";
import { changeOrder, orders, withEvent } from "./shared/orders.ts";

/** The quote as the document has made it that came of it. */
export const asConverted = (context: Context, quote: PedidoJson, made: PedidoJson): PedidoJson =>
  withEvent(
    context,
    {
      ...quote,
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
  );

/** The customer may come back: what was offered to him can be sold once more. A merged document ends for all that it was made of. */
export function reopenQuotes(context: Context, order: PedidoJson, end: string): void {
  for (const { pedidoId = "" } of order.pedidosVinculados ?? []) {
    const part = orders(context).find(pedidoId);
    if (part && part.mesclagemId === order.id) reopenQuotes(context, part, end);
  }
  const quote = order.origem === "orcamento" ? orders(context).find(order.origemId ?? "") : undefined;
  if (!quote || quote.convertidoParaId !== order.id || quote.situacao !== "FECHADO") return;
  const text = `Reaberto: ${documentLabel(order)} foi ${end}${documentType(order.tipo).artigo}`;
  const { convertidoParaId: _1, convertedBy: _2, dataHoraFechamento: _3, ...open } = quote;
  changeOrder(
    context,
    quote.id!,
    () => withEvent(context, { ...open, situacao: "PENDENTE" }, "PEDIDO_EVENT_TYPE_REOPENED", text),
    { right: null },
  );
}

joinSales("quotes", {
  changed: (context, order) => {
    // The other cycles of a contract go on.
    if (order.situacao === "CANCELADO" && order.tipo !== "TIPO_CONTRACT") reopenQuotes(context, order, "cancelad");
  },
  /** What one customer has answered is no answer of the next. */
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
  const quote = order.origem === "orcamento" ? orders(context).find(order.origemId ?? "") : undefined;
  if (quote?.situacao === "PENDENTE" && order.situacao !== "CANCELADO")
    changeOrder(context, quote.id!, (stored) => asConverted(context, stored, order), { right: null });
});
