/** Changes of a product that other areas cause, with all that follows from them. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import type { Context } from "../../../core/context.ts";
import { callRuleNow } from "../../../core/rules.ts";

/** Writes these members of the product, and no others. */
export const changeProduct = (context: Context, id: string | undefined, produto: ProdutoJson) =>
  callRuleNow(ProdutoService.method.update, { id, produto, updateMask: { paths: Object.keys(produto) } }, context);

/** What was last paid for it: its cost, as long as nobody has set another one. What came for nothing leaves it as it is. */
export function keepLastPrice(context: Context, id: string, precoUltimaCompra = 0): void {
  const product = precoUltimaCompra ? context.records(ProdutoSchema).find(id) : undefined;
  if (product && product.precoUltimaCompra !== precoUltimaCompra) changeProduct(context, id, { precoUltimaCompra });
}
