/*
 * Checks the supplier's account and the costs behind prices against what the purchase steps have
 * noted on paper and in `costForPrice`. Both are compared in cents.
 */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";
import { products, SUPPLIER } from "./town.ts";
import { billsOf, costForPrice, creditsOf } from "./purchases.ts";

export const whatSuppliersGet = sentence(
  "The company owes its supplier what it has kept of his goods, less what he got",
  async (town, compare) => {
    const sum = (titles: readonly { divida?: number }[]) => titles.reduce((all, { divida }) => all + cents(divida), 0);
    // Bills raise what is owed, and credits for returned goods lower it. The paper's balance has
    // the opposite sign.
    compare("owed to the supplier", -town.paper.owes(SUPPLIER), sum(await billsOf(town)) - sum(await creditsOf(town)));
  },
);

export const pricingCosts = sentence(
  "Prices are worked out from all that was paid for the last goods, freight included, or from the supplier's newer list",
  async (town, compare) => {
    const found = await town.list<ProdutoJson>("/produtos/list", {});
    for (const [id, paid] of costForPrice(town)) {
      const { precoCusto = 0 } = found.find((product) => product.id === id) ?? {};
      // A cost per piece may be a endless fraction, such as 100 / 3, so less than 0.01 cent apart
      // counts as equal, and the same number is then passed twice.
      const isSame = Math.abs(paid - 100 * precoCusto) < 0.01;
      compare(`cost of ${products[id].name} for its price`, paid, isSame ? paid : 100 * precoCusto);
    }
  },
);
