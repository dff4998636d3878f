import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "../../../../src/core/format/numbers.ts";
import { isKit, stockParts } from "../../../../src/modules/products/shared/composition.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { movementOf, type StockDocument, type StockLine } from "./moveStock.ts";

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

/** Splits a kit into its parts, since it has no stock itself. The parts share its cost in proportion to their own. */
export function inParts(context: Context, document: StockDocument, line: StockLine): StockLine[] {
  const products = context.records(ProdutoSchema);
  const product = products.find(productIdOf(line));
  // Keep lines whole that were moved as a whole before.
  if (!product || !isKit(product) || movementOf(context, document, line.lineId)) return [line];
  const parts = stockParts(product, line.quantidade).filter(({ partId }) => partId);
  if (!parts.length) return [line];
  const costs = parts.map(({ produtoId }) => toNumber(products.find(produtoId)?.precoCusto));
  const planned = parts.reduce((sum, { quantidade }, index) => sum + Math.abs(quantidade) * costs[index]!, 0);
  const pieces = parts.reduce((sum, { quantidade }) => sum + Math.abs(quantidade), 0);
  const total = (line.custoUnitario ?? 0) * Math.abs(line.quantidade);
  return parts.map(({ partId, produtoId, quantidade }, index) => ({
    lineId: `${line.lineId}/${partId}`,
    produtoId,
    quantidade,
    estoqueId: line.estoqueId,
    custoUnitario: planned ? (total * costs[index]!) / planned : pieces && total / pieces,
  }));
}
