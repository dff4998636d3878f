/** Prices of the shop, and its list, which goes out to others and comes back. */
import type { ExportProductsResponseJson, ImportResponseJson } from "#schema/produto/service_pb.js";
import { reais } from "./paper.ts";
import { costForPrice } from "./purchases.ts";
import { newPrices, priceToday } from "./sales.ts";
import { leavesAll } from "./seen.ts";
import { step } from "./story.ts";
import { perTown, productIds, products, type ProductId, type Town } from "./town.ts";

/**
 * Writes cents as lists have them, with a comma and no mark for thousands: 123450 becomes
 * “1234,50”.
 */
const comma = (cents: number) => (cents / 100).toFixed(2).replace(".", ",");
const readList = (town: Town, fileString: string) =>
  town.call<ImportResponseJson>("Ana", "POST", "/produtos/import", {
    ...{ fileString, fileName: "lista.csv", updateIfExists: true, overwriteIfExists: true },
  });

/** Where a price is typed: on the product's page, as a percentage for many, or in a list. */
const ways = {
  page: (town: Town, id: ProductId, price: number) =>
    town.call("Ana", "PUT", "/produtos", {
      ...{ id, produto: { valorUnitario: price / 100 }, updateMask: { paths: ["valorUnitario"] } },
    }),
  percentage: (town: Town, id: ProductId, price: number) => {
    // The percentage starts from the price of today, not from the one in `products`. To get from
    // 1000 to 1370 cents it is 100 * (1.37 - 1), about 37; it isn't rounded, so that the price
    // aimed at is met as closely as possible.
    const percentual = 100 * (price / priceToday(town, id) - 1);
    return town.call("Ana", "POST", "/altera_preco", { ids: [id], tipoPrecoAlterar: "avista", percentual });
  },
  // The line has no id, so the product is found by its name.
  list: (town: Town, id: ProductId, price: number) =>
    readList(town, `Nome;Preço\n${products[id].name};${comma(price)}`),
};

export const changeShelfPrice = step<{ product: ProductId; price: number; way: keyof typeof ways }>({
  weight: 2,
  draw: (choice, town) => {
    const product = choice.one(productIds);
    // New prices start from the one in `products`, so that changes don't pile up: 1000 can become
    // 1100, 1370, 950, or 1000 again after another price.
    const price = Math.round(products[product].price * choice.one([1.1, 1.37, 0.95, 1]));
    // The result isn't used. The call is there for its empty list, which leaves nothing to choose
    // when the price would stay the same.
    choice.one(price === priceToday(town, product) ? [] : [price]);
    return { product, price, way: choice.one(["page", "percentage", "list"]) };
  },
  says: ({ product, price, way }) => `${products[product].name} costs ${reais(price)} from now on (${way}).`,
  take: async ({ product, price, way }, town) => {
    await ways[way](town, product, price);
    // Noted after the call, whichever way was taken, so that a failed change leaves the expected
    // price alone.
    newPrices(town).set(product, price);
  },
});

/** What goods will cost from now on: the next prices are worked out from it, and what lies in the shop is worth what was paid. */
export const readSuppliersList = step<{ product: ProductId; cost: number }>({
  weight: 2,
  draw: (choice) => {
    const product = choice.one(productIds);
    return { product, cost: Math.round(products[product].cost * choice.one([1.2, 0.9])) };
  },
  says: ({ product, cost }) =>
    `Ana reads the supplier's new list: ${products[product].name} will cost her ${reais(cost)}.`,
  take: async ({ product, cost }, town) => {
    // The list has a column for the cost and none for the selling price.
    await readList(town, `Nome;Preço de custo\n${products[product].name};${comma(cost)}`);
    // Only the cost for later prices is noted. Goods on paper keep what was paid for them, so
    // their average cost stays.
    costForPrice(town).set(product, cost);
  },
});

/** Lists that somebody outside works on. */
const lists = perTown((): string[] => []);

export const sendList = step<object>({
  weight: 2,
  draw: () => ({}),
  says: () => "Ana sends the list of all goods to a partner.",
  take: async (_, town) => {
    const { export: file } = await town.call<ExportProductsResponseJson>("Ana", "POST", "/produtos/export", {
      format: "EXPORT_FORMAT_CSV",
    });
    // The file comes as base64 and is kept as text, just as it will be read in again. Lists are
    // added at the end, so a place goes on meaning the same list.
    lists(town).push(Buffer.from(file!.fileContent!, "base64").toString());
  },
});

export const readListAgain = step<{ place: number }>({
  hasHappened: true,
  weight: 2,
  // A list isn't taken out when it comes back, so the same one can be read in more than once.
  draw: (choice, town) => ({ place: choice.one([...lists(town).keys()]) }),
  says: ({ place }) => `List ${place + 1} comes back as it was, and Ana reads it in.`,
  take: ({ place }, town) =>
    leavesAll(town, async () => {
      // A count that the answer leaves out is taken as 0. Even one line that fails is an error,
      // since the system wrote the list itself.
      const { failed = 0 } = await readList(town, lists(town)[place]!);
      if (failed) throw new Error(`${failed} lines of the company's own list can't be read.`);
      return true;
    }),
});
