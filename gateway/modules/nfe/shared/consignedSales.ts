/** Sales that bill goods on consignment without a note that says so, as at the till. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { isLent } from "../../../../src/modules/orders/shared/lent.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";

/** Whether the sold goods were with the customer before. */
export const wasWithCustomer = (line: PedidoProdutoJson): boolean => Boolean(line.skipStockDecrease) && !isLent(line);

/** How much of each product a customer has bought so, but for these sales. */
export function soldWithoutNote(
  context: Context,
  personId: string,
  orderIds: readonly string[] = [],
): Map<string, number> {
  const sold = new Map<string, number>();
  const sales = orders(context).list({
    match: { "pessoa.id": personId, tipo: ["ped", "os"], situacao: ["PENDENTE", "FECHADO"] },
  });
  for (const { id = "", nfeSituacao, importado, produtos = [] } of sales)
    if (nfeSituacao !== "AUTORIZADA" && !importado && !orderIds.includes(id))
      for (const line of produtos.filter(wasWithCustomer))
        sold.set(productIdOf(line), (sold.get(productIdOf(line)) ?? 0) + Number(line.quantidade ?? 0));
  return sold;
}
