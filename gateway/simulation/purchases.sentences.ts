import { cents, openTitles } from "./sales.ts";
import { sentence } from "./story.ts";
import { SUPPLIER } from "./town.ts";
import { billsOf } from "./purchases.ts";

export const whatSuppliersGet = sentence(
  "The company owes its supplier what it has kept of his goods, less what he got",
  async (town, compare) => {
    const credits = await openTitles(town, { tipo: "rec", origem: "DEVOLUCAO_COMPRA" });
    const sum = (titles: readonly { divida?: number }[]) => titles.reduce((all, { divida }) => all + cents(divida), 0);
    compare("owed to the supplier", -town.paper.owes(SUPPLIER), sum(await billsOf(town)) - sum(credits));
  },
);
