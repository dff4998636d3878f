/*
 * Compares the stock of each size on paper with the product's record, and then the sum of the
 * sizes with the record's total.
 */
import { sentence } from "./story.ts";
import { readShirt, shirt, shirts, sizeOf, sizes } from "./sizes.ts";

export const eachSize = sentence("The shop has what came, less what left, size by size", async (town, compare) => {
  // Before the shirts have sizes there is no product to read.
  if (!shirts(town).id) return;
  const found = await readShirt(town);
  let all = 0;
  for (const size of sizes) {
    const lies = town.paper.has("shop", shirt(size));
    all += lies;
    compare(`shirts of size ${size}`, String(lies), String(sizeOf(found, size).quantity ?? 0));
  }
  compare("all shirts", String(all), String(found.quantidadeEstoqueTotal ?? 0));
});
