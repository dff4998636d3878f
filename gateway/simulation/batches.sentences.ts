/*
 * Compares the batches that the system reports with what the simulation remembers itself: the last
 * day and the block of each work, and the baskets that lie in each place on paper. Batches are
 * asked for only once there is some work; until then both checks go on with an empty list.
 */
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { isBlocked } from "../../src/modules/stock/shared/expiry.ts";
import { batchesOf, works } from "./production.ts";
import { elsewhere, places } from "./places.ts";
import { sentence } from "./story.ts";
import { SHELF } from "./town.ts";

export const lastDays = sentence(
  "A batch has the last day that was typed last, wherever that was, and nobody sells goods of a blocked one",
  async (town, compare) => {
    const batches = works(town).length ? await batchesOf(town) : [];
    // Without a blocked work no sale could pass the filter below, so the call is spared.
    const sold = works(town).some(({ blockedAt }) => blockedAt)
      ? await town.list<MovimentoEstoqueJson>("/movimentos-estoque/list", { produtoId: "cesta", origem: "VENDA" })
      : [];
    for (const [place, { batch, expires = "none", blockedAt }] of works(town).entries())
      for (const one of batches.filter(({ batchNumber }) => batchNumber === batch)) {
        const about = `batch of work ${place + 1}`;
        compare(`last day of the ${about}`, expires, one.expirationDate ?? "none");
        compare(`whether the ${about} is blocked`, String(Boolean(blockedAt)), String(isBlocked(one)));
        // Goods that leave have a negative quantity. The moments are compared as text, and a
        // missing one counts as "", which is never later than a block.
        const sales = sold.filter(
          ({ createdAt = "", quantidade = 0, lotes = [] }) =>
            blockedAt && createdAt > blockedAt && quantidade < 0 && lotes.some(({ id }) => id === one.id),
        );
        compare(`sales of the ${about} since it was blocked`, "0", String(sales.length));
      }
  },
);

export const batchesInPlaces = sentence("No batch holds more than lies in its place", async (town, compare) => {
  const lies = new Map(places(town).map(({ id, goods }) => [id, goods.get("cesta") ?? 0]));
  // The shelf has what the other places don't: of 10 baskets in the shop, with 4 elsewhere, 6 are
  // left for it.
  lies.set(SHELF, town.paper.has("shop", "cesta") - elsewhere(town, "cesta"));
  const batches = works(town).length ? await batchesOf(town) : [];
  for (const [id, quantity] of lies) {
    const held = batches.reduce((sum, one) => sum + (one.stockId === id ? (one.quantity ?? 0) : 0), 0);
    // Fewer in batches than in the place is fine: 3 held of 5 compares 3 with 3, but 7 held of 5
    // compares 5 with 7 and differs.
    compare(`baskets in batches in ${id}`, String(Math.min(held, quantity)), String(held));
  }
});
