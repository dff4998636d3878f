/** Where goods lie: in the shop, or in its depot. The account on paper calls both the shop, since both can be sold. */
import { perTown } from "./town.ts";

/** How many of each product were brought to the depot. */
export const inDepot = perTown(() => new Map<string, number>());
