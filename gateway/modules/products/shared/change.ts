/** Changes of a product that other areas cause, with all that follows from them. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import { sourcesWhere } from "../../../../src/modules/stock/shared/sources.ts";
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

/**
 * Purchases at these prices were taken back: with them go their prices, unless another one came since. The last purchase that
 * stands counts, or what the register said before.
 */
export function recallLastPrices(context: Context, bought: readonly (readonly [id: string, price?: number])[]): void {
  const products = context.records(ProdutoSchema);
  for (const [id, own] of Map.groupBy(bought, ([productId]) => productId)) {
    const taken = new Set(own.map(([, price = 0]) => price));
    const now = products.find(id)?.precoUltimaCompra;
    if (!now || !taken.has(now)) continue;
    const movements = context.records(MovimentoEstoqueSchema);
    const purchases = { produtoId: id, origem: sourcesWhere("isPurchase") };
    const newest = [{ fieldName: "createdAt", direction: "DESC" as const }];
    const last = movements.first({
      match: { ...purchases, tipo: "ENTRADA", estornoDeId: "", estornadoPorId: "" },
      conditions: [{ fieldName: "custoUnitario", operator: "GT", value: "0" }],
      orderBy: newest,
    });
    // Other purchases may have come and gone since this one: what they said does not count either.
    const back = movements.first({
      match: purchases,
      conditions: [{ fieldName: "estornoDeId", operator: "NOT_NULL" }],
      orderBy: newest,
    });
    const { createdAt = new Date().toISOString() } = movements.find(back?.estornoDeId ?? "") ?? {};
    const before = products
      .versions(id)
      .filter(({ at }) => Date.parse(at) <= Date.parse(createdAt))
      .map(({ data }) => Number(data.precoUltimaCompra ?? 0))
      .find((price) => !taken.has(price));
    changeProduct(context, id, { precoUltimaCompra: last?.valorUnitario || last?.custoUnitario || before || 0 });
  }
}
