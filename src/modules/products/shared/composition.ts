/** Products that are made of others. */
import type { ComposicaoItemJson, ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "../../../core/format/numbers.ts";
import { round } from "../../../core/money/money.ts";

/** A part as products and order items hold it. */
export interface Part {
  id?: string;
  /** In a product's composition. */
  itemId?: string;
  /** In an order item's own copy. */
  produtoId?: string;
  quantidade?: number;
  /** In an order item's copy: what a part is made of that is put together at the sale itself. */
  composicao?: readonly Part[];
}

/** For how many units a composition is written; without a yield, for one. */
export const rendimentoDe = ({ rendimento }: ProdutoJson): number =>
  toNumber(rendimento) > 0 ? toNumber(rendimento) : 1;

/** The quantity of a part with what is lost in the making. */
export const withLoss = ({ quantidade = 0, perdaPercentual = 0 }: ComposicaoItemJson): number =>
  quantidade * (1 + perdaPercentual / 100);

/** Put together at the sale, from parts that leave stock in its place; a recipe was produced before. */
export const isKit = ({ composto, composicaoFixa }: Pick<ProdutoJson, "composto" | "composicaoFixa">): boolean =>
  Boolean(composto && !composicaoFixa);

interface StockPart {
  /** Tells the parts of one line apart; empty for the product itself. */
  partId: string;
  produtoId: string;
  quantidade: number;
}

/**
 * What leaves the stock when a product is sold. A recipe was produced before, so it goes itself; a kit is put together
 * at the sale, from the parts that the order item holds or else from those of the product.
 */
export function stockParts(product: ProdutoJson, quantity: number, parts?: readonly Part[]): StockPart[] {
  const own = { partId: "", produtoId: product.id!, quantidade: quantity };
  if (!isKit(product)) return [own];
  // An order item's copy is for one unit already.
  const list: readonly Part[] = parts?.length ? parts : (product.composicao ?? []);
  const yields = parts?.length ? 1 : rendimentoDe(product);
  const taken = list.flatMap((part, index) => {
    const produtoId = part.produtoId || part.itemId;
    if (!produtoId) return [];
    const own = {
      partId: part.id || String(index + 1),
      produtoId,
      quantidade: round((toNumber(part.quantidade) / yields) * quantity, 6),
    };
    if (!part.composicao?.length) return own;
    return stockParts({ id: produtoId, composto: true }, own.quantidade, part.composicao).map((inner) => ({
      ...inner,
      partId: `${own.partId}/${inner.partId}`,
    }));
  });
  return taken.length ? taken : [own];
}
