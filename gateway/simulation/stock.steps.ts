/** What lies in the shop: it is counted, and some of it is used by the company itself. */
import type { StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { countOnShelf, isWaiting, onShelf } from "./counting.ts";
import { step } from "./story.ts";
import { productIds, products, type ProductId } from "./town.ts";

const textOf = (product: ProductId, quantity: number) =>
  `${quantity} ${products[product].unit} of ${products[product].name}`;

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
    await countOnShelf(town, product, onShelf(town, product) - missing);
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
