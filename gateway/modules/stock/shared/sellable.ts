/** How much of a product can be sold: its usable stock, or for a kit what its parts allow. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { TRACE, usableStock } from "./batches.ts";
import { partsInStock } from "./kits.ts";

/** Fifteen times a fifteenth of a piece leaves a trace of it missing in stock: what is nearly whole is whole. */
const wholeAgain = (quantity: number): number =>
  Math.abs(quantity - Math.round(quantity)) < TRACE ? Math.round(quantity) : quantity;

/** Available stock of a product or part, without expired and blocked goods. */
export function freeOf(context: Context, id: string): number {
  const product = context.records(ProdutoSchema).find(id);
  return product ? wholeAgain(usableStock(context, product)) : 0;
}

/** Quantity that can be sold; for a kit, as many as its parts allow. */
export function stockOf(context: Context, product: ProdutoJson): number {
  const parts = partsInStock(context, product, 1);
  if (parts.length === 1 && parts[0]!.produtoId === product.id)
    return Math.max(0, Math.floor(freeOf(context, product.id!)));
  const needs = new Map<string, number>();
  for (const { produtoId, quantidade } of parts) needs.set(produtoId, (needs.get(produtoId) ?? 0) + quantidade);
  const counts = [...needs].map(([id, need]) => (need > 0 ? freeOf(context, id) / need : Infinity));
  return Math.max(0, Math.floor(wholeAgain(Math.min(...counts))));
}

/** Items that were sold but are not in stock, about which the staff must tell customer or supplier. */
export const missingGoods = (context: Context, { produtos = [] }: PedidoJson): string[] =>
  produtos.flatMap((line) => {
    const product = context.records(ProdutoSchema).find(productIdOf(line));
    const isMissing =
      product && partsInStock(context, product, 1).some(({ produtoId }) => freeOf(context, produtoId) < 0);
    return isMissing ? (line.nome ?? "") : [];
  });
