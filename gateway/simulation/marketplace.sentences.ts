/*
 * Holds the marketplace against the shop, in what it offers and in what it owes. Expected figures
 * come from the ads and unfetched orders that the steps keep, from free stock and from the paper;
 * the others are read from the system.
 */
import type { ListingJson } from "#schema/marketplace/marketplace_pb.js";
import { ads, ordered, titlesOfMarket } from "./marketplace.ts";
import { areAllForSale } from "./production.ts";
import { cents, freeStock } from "./sales.ts";
import { sentence } from "./story.ts";
import { products } from "./town.ts";

export const offers = sentence("The marketplace offers what can be sold, and no piece twice", async (town, compare) => {
  const ids = [...ads(town).values()].map(({ listing }) => listing);
  if (!ids.length) return;
  // Must come before the list is read, since the quantities compared are those after this update.
  await town.call("Ana", "POST", "/marketplace/listings/sync-stock", { ids });
  const found = await town.list<ListingJson>("/marketplace/listings/list", {});
  for (const [product, { listing }] of ads(town)) {
    if (product === "cesta" && !areAllForSale(town)) continue;
    // Orders not fetched yet are taken off the free stock: 10 free and 3 ordered leave 7 to offer,
    // and less than nothing counts as 0.
    const sold = ordered(town).reduce((sum, one) => sum + (one.product === product ? one.quantity : 0), 0);
    const { publishedQuantity = 0 } = found.find(({ id }) => id === listing) ?? {};
    compare(products[product].name, String(Math.max(0, freeStock(town, product) - sold)), String(publishedQuantity));
  }
});

export const owes = sentence(
  "The marketplace owes what was sold through it, until it pays out",
  async (town, compare) => {
    const owed = (await titlesOfMarket(town)).reduce((sum, { divida }) => sum + cents(divida), 0);
    compare("owed by the marketplace", town.paper.lies("marketplace"), owed);
  },
);
