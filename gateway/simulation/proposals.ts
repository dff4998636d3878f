/** What the company wants to have in stock, and has ordered from João, for steps and sentences. */
import type { AnalisaResponseJson, SugestaoJson } from "#schema/sugestaocompras/sugestao_compras_pb.js";
import type { Deal } from "./paper.ts";
import { perTown, type ProductId, type Town } from "./town.ts";

export interface Order extends Deal {
  item: string;
  product: ProductId;
  quantity: number;
  came: number;
}
export const orders = perTown((): Order[] => []);
/** How many of a product there should always be. */
export const targets = perTown(() => new Map<ProductId, number>());

/** What the system proposes to buy. Baskets are made here: it asks for what goes into them. */
export async function proposal(town: Town): Promise<SugestaoJson[]> {
  const { items = [] } = await town.call<AnalisaResponseJson>("Ana", "POST", "/sugestao-compras/analisa", {
    ...{ method: "MINIMO", onlyToBuy: true, explodeComposition: true },
  });
  return items;
}
