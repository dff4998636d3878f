/** What lies in the shop: it is counted, and some of it is used by the company itself. */
import type { AjusteEstoqueJson, PedidosEmAbertoResponseJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import type { StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { newId } from "../core/records.ts";
import { elsewhere } from "./places.ts";
import { batchesOf } from "./production.ts";
import { toDeliver } from "./sales.ts";
import { step } from "./story.ts";
import { productIds, products, SHELF, type ProductId, type Sale, type Town } from "./town.ts";

const textOf = (product: ProductId, quantity: number) =>
  `${quantity} ${products[product].unit} of ${products[product].name}`;

const isWaiting = (town: Town, sale: Sale) =>
  Boolean(sale.isDelivered) && !town.cancelled.has(sale) && toDeliver(town, sale) > 0;

/** What is counted on the shelf: the depot is another place. */
const onShelf = (town: Town, product: ProductId) => town.paper.has("shop", product) - elsewhere(town, product);

export const countGoods = step<{ product: ProductId; missing: number }>({
  weight: 3,
  draw: (choice, town) => {
    // Of baskets that wait for a truck nobody says from which batch they are.
    const isClear = (id: ProductId) =>
      id !== "cesta" || !town.sales.some((sale) => sale.lines[0]!.product === id && isWaiting(town, sale));
    return { product: choice.one(productIds.filter(isClear)), missing: choice.one([0, 0, 1, 3]) };
  },
  says: ({ product, missing }, town) =>
    `Ana counts ${textOf(product, onShelf(town, product) - missing)}${missing ? `: ${missing} are gone` : ""}.`,
  take: async ({ product, missing }, town) => {
    const adjust = async (path: string, body: object) =>
      (await town.call<{ ajusteEstoque: AjusteEstoqueJson }>("Ana", "POST", `/ajuste-estoque${path}`, body))
        .ajusteEstoque;
    const { id: ajusteId } = await adjust("", { ajusteEstoque: { motivo: "Contagem" } });
    // Batches are counted apart, and nobody looks after them today.
    const inBatches = (product === "cesta" ? await batchesOf(town) : [])
      .filter(({ stockId }) => stockId === SHELF)
      .reduce((sum, { quantity = 0 }) => sum + quantity, 0);
    const quantidade = onShelf(town, product) - inBatches - missing;
    await adjust("/produto", { ajusteId, produto: { id: newId(), produtoId: product, quantidade } });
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
    town.paper.carry("shop", "lost", product, missing);
  },
});

/** Goods that leave without being sold. If it was a mistake, they come back. */
export const useGoods = step<{ product: ProductId; quantity: number; isMistake: boolean }>({
  weight: 2,
  draw: (choice) => ({
    product: choice.one(productIds),
    quantity: choice.number(1, 4),
    isMistake: choice.one([false, true]),
  }),
  says: ({ product, quantity, isMistake }) =>
    `Ana takes ${textOf(product, quantity)} for the shop itself${isMistake ? ", and cancels that" : ""}.`,
  take: async ({ product, quantity, isMistake }, town) => {
    const move = async (path: string, body: object) =>
      (await town.call<{ stockMovement: StockMovementJson }>("Ana", "POST", `/stock-movement${path}`, body))
        .stockMovement;
    const { id: movementId } = await move("", { stockMovement: { type: 1, motivo: "Uso próprio" } });
    await move("/add-produto", { movementId, item: { id: "1", produtoId: product, quantidade: quantity } });
    await move("/finaliza", { movementId });
    if (isMistake) await move("/cancela", { movementId, motivo: "Engano" });
    else town.paper.carry("shop", "used", product, quantity);
  },
});
