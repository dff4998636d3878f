/** Changes of products by other areas, with everything that follows. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import { sourcesWhere } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { callRuleNow } from "../../../core/rules.ts";

const changeOne = (context: Context, id: string | undefined, produto: ProdutoJson) =>
  callRuleNow(ProdutoService.method.update, { id, produto, updateMask: { paths: Object.keys(produto) } }, context);

/** Changes only these members of the product. What a size or colour was bought for last is told of the whole product too. */
export function changeProduct(context: Context, id: string | undefined, produto: ProdutoJson) {
  const answer = changeOne(context, id, produto);
  const { precoUltimaCompra } = produto;
  const parentId = answer.produto?.variation?.parentId;
  const parent = parentId && precoUltimaCompra ? context.records(ProdutoSchema).find(parentId) : undefined;
  if (parent && parent.precoUltimaCompra !== precoUltimaCompra) changeOne(context, parentId, { precoUltimaCompra });
  return answer;
}

/** Sets the last purchase price, from which the cost follows unless it was changed by hand. Free goods change nothing. */
export function keepLastPrice(context: Context, id: string, precoUltimaCompra = 0): void {
  const product = precoUltimaCompra ? context.records(ProdutoSchema).find(id) : undefined;
  if (product && product.precoUltimaCompra !== precoUltimaCompra) changeProduct(context, id, { precoUltimaCompra });
}

/** Restores the last price after a purchase was undone, unless a newer one was set since: that of the last valid purchase, else the earlier one. */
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
    // Skip prices of purchases that were undone too.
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
