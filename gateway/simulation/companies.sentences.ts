/*
 * Asks for the shared goods in the name of each shop, and compares the answer with the state and
 * price that the simulation keeps for that shop. What is missing from the answer counts as
 * deleted.
 */
import type { ListProdutoResponseJson } from "#schema/produto/service_pb.js";
import { group, shops, type Shop } from "./companies.ts";
import { reais } from "./paper.ts";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";

export const sharedGoods = sentence(
  "What one company of a group deletes or switches off, the others go on using",
  async (town, compare) => {
    if (!group(town).goods.length) return;
    for (const shop of Object.keys(shops) as Shop[]) {
      const asked = { ids: group(town).goods.map(({ id }) => id) };
      const { produtoList = [] } = await town.call<ListProdutoResponseJson>(
        shops[shop],
        "POST",
        "/produtos/list",
        asked,
      );
      for (const { id, name, state, price, isSorted } of group(town).goods) {
        const found = produtoList.find((one) => one.id === id);
        // Only goods that the first shop entered have a category, and it is checked only there.
        if (found && isSorted && shop === "shop")
          compare(`category of ${name}`, group(town).categoryId!, found.categoriaId ?? "");
        const isOff = found?.situacao === "INATIVO";
        // State and price make one text, so a single comparison covers both; a deleted one has no
        // price.
        compare(
          `${name} in the ${shop}`,
          state[shop] === "deleted" ? "deleted" : `${state[shop]}, ${reais(price[shop])}`,
          found ? `${isOff ? "off" : "sold"}, ${reais(cents(found.valorUnitario))}` : "deleted",
        );
      }
    }
  },
);
