/*
 * Works out from targets, free stock and open orders what should be bought, and compares it with
 * the proposal product by product. Missing baskets are not bought, but turned into the material
 * they need.
 */
import { areAllForSale } from "./production.ts";
import { orders, proposal, targets } from "./proposals.ts";
import { freeStock } from "./sales.ts";
import { sentence } from "./story.ts";
import { basket, productIds, products, type ProductId, type Town } from "./town.ts";

/** What is missing of a product, beside what is ordered. */
const missing = (town: Town, id: ProductId): number => {
  const ordered = orders(town).reduce((sum, one) => sum + (one.product === id ? one.quantity - one.came : 0), 0);
  // Less than zero means a surplus, which then covers part of what the baskets need.
  return (targets(town).get(id) ?? 0) - freeStock(town, id) - ordered;
};

export const whatToBuy = sentence(
  "The proposal asks for each product once: for what is needed, less what is there and ordered",
  async (town, compare) => {
    if (!targets(town).size || !areAllForSale(town)) return;
    const rows = await proposal(town);
    // Spare baskets give no material back, so they count as none missing.
    const baskets = Math.max(0, missing(town, "cesta"));
    for (const id of productIds.filter((one) => one !== "cesta")) {
      const forBaskets = baskets * (basket[id as keyof typeof basket] ?? 0);
      const found = rows.reduce((sum, row) => sum + (row.productId === id ? (row.suggestedQuantity ?? 0) : 0), 0);
      // Rounding to six places first keeps a sum like 12.0000000001 from becoming 13.
      const wanted = Math.max(0, Math.ceil(Number((missing(town, id) + forBaskets).toFixed(6))));
      compare(`${products[id].name} to buy`, String(wanted), String(found));
    }
  },
);
