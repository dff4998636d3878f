/** Quotes under their own service, which uses the rules of sales documents. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { QuoteService } from "#schema/pedido/quotes_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { callRule, rule } from "../../core/rules.ts";
import { invalid } from "../../core/errors.ts";
import type { Context } from "../../core/context.ts";
import { orders } from "../orders/shared/orders.ts";

/**
 * Throws unless the document is of type "orc", and names `parentId` as the field at fault.
 */
function demandQuote(context: Context, id = ""): void {
  if (orders(context).get(id).tipo !== "orc") throw invalid("Este documento não é um orçamento.", "parentId");
}

// The type is set after the spread, so whatever type the request brings is overwritten.
rule(QuoteService.method.createQuote, ({ pedido = {} }, context) =>
  callRule(PedidoService.method.create, { pedido: { ...pedido, tipo: "orc" } }, context),
);

/** Splits a variation into its product and the variation, as sales documents store it. Reminders name only the variation. */
function withFamily(context: Context, line: PedidoProdutoJson = {}): PedidoProdutoJson {
  // The empty object covers both a line without a product id and a product that isn't found;
  // either way the line passes unchanged.
  const { id, variation } = (line.produtoId && context.records(ProdutoSchema).find(line.produtoId)) || {};
  // A line for product "v" whose parent is "p" becomes product "p" with variation "v".
  return variation?.parentId ? { ...line, produtoId: variation.parentId, variationProductId: id } : line;
}

// The product is taken out of the request, converted and put back, while `parentId` travels on in
// the rest.
rule(QuoteService.method.addQuoteProduct, ({ product, ...request }, context) => {
  demandQuote(context, request.parentId);
  return callRule(PedidoService.method.addProduct, { ...request, product: withFamily(context, product) }, context);
});

// A service line needs no conversion, so the request goes on as it came.
rule(QuoteService.method.addQuoteService, (request, context) => {
  demandQuote(context, request.parentId);
  return callRule(PedidoService.method.addService, request, context);
});
