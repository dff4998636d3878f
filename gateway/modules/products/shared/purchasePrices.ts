/** What was last paid for a product: its cost, as long as nobody has set another one. */
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import type { Context } from "../../../core/context.ts";
import { callRuleNow } from "../../../core/rules.ts";

/** What came for nothing leaves the price as it is. */
export function keepLastPrice(context: Context, id: string, precoUltimaCompra = 0): void {
  if (!precoUltimaCompra || !context.records(ProdutoSchema).find(id)) return;
  callRuleNow(ProdutoService.method.update, { id, produto: { precoUltimaCompra }, updateMask: { paths: ["precoUltimaCompra"] } }, context);
}
