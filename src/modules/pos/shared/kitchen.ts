/** What the kitchen knows of an order's lines. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { round } from "../../../core/money/money.ts";

/** How much of a line is on paper in the kitchen; no more than was ordered, since somebody may have taken some back. */
export function toldQuantity({ quantidade, producaoEnviada, producaoQuantidade }: PedidoProdutoJson): number {
  const ordered = Number(quantidade ?? 0);
  return producaoEnviada ? Math.min(ordered, Number(producaoQuantidade || ordered)) : 0;
}

/** How much of it the kitchen has not heard of yet. */
export const untoldQuantity = (line: PedidoProdutoJson): number =>
  round(Number(line.quantidade ?? 0) - toldQuantity(line), 4);
