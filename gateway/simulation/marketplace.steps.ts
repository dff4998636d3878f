/*
 * Plays a sale on the marketplace in three stages: somebody buys by an ad, the company fetches the
 * orders, and the money is paid out. An order waits in `ordered` between the first two. Fetching
 * puts its debt, payment and goods on paper, and the payout moves the money from the marketplace
 * to the bank.
 */
import type { PullOrdersResponseJson } from "#schema/marketplace/marketplace_pb.js";
import { advertise, ordered, titlesOfMarket } from "./marketplace.ts";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import { COMPANY, productIds, products, type ProductId } from "./town.ts";

/** Somebody buys by an ad. The company hears of it when it fetches its orders. */
export const buyAtMarket = step<{ product: ProductId; quantity: number }>({
  weight: 3,
  draw: (choice) => ({
    product: choice.one(productIds.filter((id) => products[id].unit === "UN")),
    quantity: choice.number(1, 3),
  }),
  says: ({ product, quantity }) => `Somebody buys ${quantity} UN of ${products[product].name} on the marketplace.`,
  take: async ({ product, quantity }, town) => {
    // The first purchase of a product publishes its ad. Later ones get the same ad with the price
    // of that time.
    const ad = await advertise(town, product);
    const { id } = await town.call<{ id: string }>("stranger", "POST", "/public/mercado", { id: ad.id, quantity });
    town.tell(`It costs ${reais(quantity * ad.price)}.`);
    ordered(town).push({ id, product, quantity, cents: quantity * ad.price });
  },
});

export const fetchOrders = step<{ isDoneTwice: boolean }>({
  hasHappened: true,
  weight: 4,
  draw: (choice, town) => {
    // The order is dropped; the draw only asks that one is waiting.
    choice.one(ordered(town));
    return { isDoneTwice: choice.one([false, true]) };
  },
  says: ({ isDoneTwice }) =>
    `Ana fetches what was sold on the marketplace${isDoneTwice ? ", and so does Bruna at the same time" : ""}.`,
  take: async ({ isDoneTwice }, town) => {
    const fetch = () => town.call<PullOrdersResponseJson>("Ana", "POST", "/marketplace/listings/pull-orders");
    // Two fetches run side by side, and together they must import each order once: with 3 waiting,
    // answers of 3 and 0 or 2 and 1 pass, while 3 and 3 throw.
    const answers = await Promise.all(isDoneTwice ? [fetch(), fetch()] : [fetch()]);
    const imported = answers.reduce((sum, answer) => sum + (answer.imported ?? 0), 0);
    // Empties the shared list and keeps what was in it.
    const wanted = ordered(town).splice(0);
    if (imported !== wanted.length) throw new Error(`${wanted.length} orders were placed, and ${imported} came in.`);
    for (const deal of wanted) {
      // The order itself ties debt, payment and goods together on paper.
      town.paper.owe("buyer", COMPANY, deal.cents, "goods", deal);
      town.paper.pay("buyer", "marketplace", deal.cents, "marketplace", deal);
      town.paper.carry("shop", "buyer", deal.product, deal.quantity, deal);
    }
  },
});

export const marketPaysOut = step<object>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    // A balance of 0 is filtered out, so there is something to pay.
    choice.one([town.paper.lies("marketplace")].filter(Boolean));
    return {};
  },
  says: (_, town) => `The marketplace pays out ${reais(town.paper.lies("marketplace"))}, and Ana enters it.`,
  take: async (_, town) => {
    // Each open title is paid with its own remaining debt, while the paper moves the whole sum at
    // once.
    for (const { id, divida } of await titlesOfMarket(town))
      await town.call("Ana", "POST", "/contas/add-pagamento", {
        id,
        tipo: "rec",
        pagamento: { formaPagamentoId: "pix", valor: divida },
      });
    town.paper.pay("marketplace", "bank", town.paper.lies("marketplace"), "office");
  },
});
