/** Counts of what lies on the shelf. */
import type { AjusteEstoqueJson, PedidosEmAbertoResponseJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { newId } from "../core/records.ts";
import { elsewhere } from "./places.ts";
import { batchesOf } from "./production.ts";
import { toDeliver } from "./sales.ts";
import { SHELF, type ProductId, type Sale, type Town } from "./town.ts";

export const isWaiting = (town: Town, sale: Sale) =>
  Boolean(sale.isDelivered) && !town.cancelled.has(sale) && toDeliver(town, sale) > 0;

/** What is counted on the shelf: the depot is another place. */
export const onShelf = (town: Town, product: ProductId) => town.paper.has("shop", product) - elsewhere(town, product);

/** Ana counts so many on the shelf, and finishes the count. */
export async function countOnShelf(town: Town, product: ProductId, found: number): Promise<void> {
  const adjust = async (path: string, body: object) =>
    (await town.call<{ ajusteEstoque: AjusteEstoqueJson }>("Ana", "POST", `/ajuste-estoque${path}`, body))
      .ajusteEstoque;
  const { id: ajusteId } = await adjust("", { ajusteEstoque: { motivo: "Contagem" } });
  // Batches are counted apart, and nobody looks after them today.
  const inBatches = (product === "cesta" ? await batchesOf(town) : [])
    .filter(({ stockId }) => stockId === SHELF)
    .reduce((sum, { quantity = 0 }) => sum + quantity, 0);
  await adjust("/produto", { ajusteId, produto: { id: newId(), produtoId: product, quantidade: found - inBatches } });
  // What was sold and waits for its truck lies there as well, and Ana says so of each order that she is asked for.
  const { pedidos: told = [] } = await town.call<PedidosEmAbertoResponseJson>(
    "Ana",
    "POST",
    "/ajuste-estoque/pedidos-em-aberto",
    { ajusteId },
  );
  const pedidos = told.flatMap(({ id }) =>
    town.sales.some((sale) => sale.id === id && isWaiting(town, sale)) ? id! : [],
  );
  if (pedidos.length) await adjust("/pedidos", { ajusteId, pedidos });
  await adjust("/finaliza", { ajusteId });
}
