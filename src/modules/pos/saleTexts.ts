/** How the till sums a sale up beside its lines. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "@/core/format/numbers";
import { isByWeight } from "@/modules/products/shared/weight";

const isMeasured = (item: PedidoProdutoJson): boolean =>
  isByWeight(item) || /^(LT?|M|M2)$/i.test(item.un ?? "") || !Number.isInteger(item.quantidade);

/** "3 itens": what is weighed or measured counts once. */
export const piecesText = (items: readonly PedidoProdutoJson[]): string =>
  countText(
    items.reduce((count, item) => count + (isMeasured(item) ? 1 : Number(item.quantidade)), 0),
    "item",
    "itens",
  );

/** What the customer has to pay by now: the total with the taxes of its note, or what is left of it. */
export function dueOf({ id, situacao, valorTotalPago, divida, valorTotal }: PedidoJson) {
  const isOpen = !situacao || situacao === "PENDENTE";
  return { isRest: isOpen && Boolean(valorTotalPago), valor: id && isOpen ? divida : valorTotal };
}
