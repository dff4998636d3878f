/** A quote is a sales document like the others: its own rules say who may make it. */
import { QuoteService } from "#schema/pedido/quotes_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { callRule, rule } from "../../core/rules.ts";
import { invalid } from "../../core/errors.ts";
import type { Context } from "../../core/context.ts";
import { orders } from "../orders/shared/orders.ts";

function demandQuote(context: Context, id = ""): void {
  if (orders(context).get(id).tipo !== "orc") throw invalid("Este documento não é um orçamento.", "parentId");
}

rule(QuoteService.method.createQuote, ({ pedido = {} }, context) =>
  callRule(PedidoService.method.create, { pedido: { ...pedido, tipo: "orc" } }, context),
);

rule(QuoteService.method.addQuoteProduct, (request, context) => {
  demandQuote(context, request.parentId);
  return callRule(PedidoService.method.addProduct, request, context);
});

rule(QuoteService.method.addQuoteService, (request, context) => {
  demandQuote(context, request.parentId);
  return callRule(PedidoService.method.addService, request, context);
});
