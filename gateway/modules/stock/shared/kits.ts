import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "../../../../src/core/format/numbers.ts";
import { isKit, stockParts } from "../../../../src/modules/products/shared/composition.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { movementOf, type StockDocument, type StockLine } from "./moveStock.ts";

/** A part that is a kit itself costs what its recipe says, unless somebody has typed its cost. */
const costInKit = ({ precoCusto, precoComposicao }: ProdutoJson = {}) =>
  toNumber(precoCusto) || toNumber(precoComposicao);

/**
 * Refuses kits in manual entries and counts, where their parts must be named. What was sold of one that had a stock of its own
 * until then may be missing there, and has to come back to 0.
 */
export function refuseKit(product: ProdutoJson | undefined, field: string): void {
  if (!product || !isKit(product) || !product.composicao?.length || Number(product.quantidadeEstoqueTotal) < 0) return;
  throw invalid(
    `"${product.nome}" é montado na venda e não tem estoque próprio. Lance os produtos de que ele é feito.`,
    field,
  );
}

/** What leaves the stock when a product is sold as the register has it; kits within kits are put together then as well. */
export function partsInStock(
  context: Context,
  product: ProdutoJson,
  quantity: number,
  path: readonly string[] = [],
): ReturnType<typeof stockParts> {
  const around = [...path, product.id!];
  return stockParts(product, quantity).flatMap((part) => {
    const inner = part.partId ? context.records(ProdutoSchema).find(part.produtoId) : undefined;
    return inner && !around.includes(inner.id!) ? partsInStock(context, inner, part.quantidade, around) : [part];
  });
}

/**
 * Splits a kit into its parts, and these into theirs, since it has no stock itself. The parts share its cost in proportion
 * to their own.
 */
export function inParts(
  context: Context,
  document: StockDocument,
  line: StockLine,
  path: readonly string[] = [],
): StockLine[] {
  const products = context.records(ProdutoSchema);
  const product = products.find(productIdOf(line));
  // Keep lines whole that were moved as a whole before.
  if (!product || !isKit(product) || movementOf(context, document, line.lineId)) return [line];
  const parts = stockParts(product, line.quantidade).filter(({ partId }) => partId);
  if (!parts.length) return [line];
  const around = [...path, product.id!];
  const costs = parts.map(({ produtoId }) => costInKit(products.find(produtoId)));
  const planned = parts.reduce((sum, { quantidade }, index) => sum + Math.abs(quantidade) * costs[index]!, 0);
  const pieces = parts.reduce((sum, { quantidade }) => sum + Math.abs(quantidade), 0);
  const total = (line.custoUnitario ?? 0) * Math.abs(line.quantidade);
  return parts.flatMap(({ partId, produtoId, quantidade }, index) => {
    const part = {
      lineId: `${line.lineId}/${partId}`,
      produtoId,
      quantidade,
      estoqueId: line.estoqueId,
      custoUnitario: planned ? (total * costs[index]!) / planned : pieces && total / pieces,
    };
    return around.includes(produtoId) ? [part] : inParts(context, document, part, around);
  });
}
