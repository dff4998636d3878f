/** Minimum and maximum stock of products. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../../core/context.ts";
import { parentOf } from "./prices.ts";

interface StockLimits {
  minimum: number;
  maximum: number;
}

const limitsIn = ({
  quantidadeMinima = 0,
  quantidadeMaxima = 0,
}: Pick<ProdutoJson, "quantidadeMinima" | "quantidadeMaxima">): StockLimits | undefined =>
  quantidadeMinima || quantidadeMaxima ? { minimum: quantidadeMinima, maximum: quantidadeMaxima } : undefined;

/** The limits of a product: its own, else those of the nearest parent category with any. */
export function stockLimits(context: Context): (product: ProdutoJson) => StockLimits {
  const known = new Map<string, StockLimits | undefined>();
  const ofCategory = (id = "", below: readonly string[] = []): StockLimits | undefined => {
    if (!id || below.includes(id)) return undefined;
    if (!known.has(id)) {
      const category = context.records(CategoriaSchema).find(id) ?? {};
      known.set(id, limitsIn(category) ?? ofCategory(category.parentId, [...below, id]));
    }
    return known.get(id);
  };
  return (product) =>
    limitsIn(product) ??
    ofCategory(product.categoriaId || parentOf(context, product)?.categoriaId) ?? { minimum: 0, maximum: 0 };
}
