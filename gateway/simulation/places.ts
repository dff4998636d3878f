/** Where goods lie: in the shop, or in other places of it. The account on paper calls all of them the shop, since all can be sold. */
import { DEPOT, perTown, type Town } from "./town.ts";

export interface Place {
  id: string;
  name: string;
  /** How many of each product were brought there. */
  goods: Map<string, number>;
}
export const places = perTown((): Place[] => [{ id: DEPOT, name: "the depot", goods: new Map() }]);

export const elsewhere = (town: Town, product: string): number =>
  places(town).reduce((sum, { goods }) => sum + (goods.get(product) ?? 0), 0);
