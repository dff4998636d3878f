/** Ana joins her two shops: what one enters, both sell, until one of them no longer does. */
import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { group, otherShop, shops, type Shared, type Shop } from "./companies.ts";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import { BRANCH, ORG, type Town } from "./town.ts";

const places = Object.keys(shops) as Shop[];

/**
 * Enters a mug in the name of one shop and notes it for both, because the shops are joined before
 * anything is entered.
 */
async function enter(town: Town, shop: Shop, price: number): Promise<void> {
  // Deleted goods stay in the list, so the count only grows and no name comes twice. `enterShared`
  // announces the same number, as it counts before the push.
  const name = `Caneca ${group(town).goods.length + 1}`;
  const isSorted = shop === "shop";
  const { produto } = await town.call<{ produto: ProdutoJson }>(shops[shop], "POST", "/produtos", {
    produto: {
      ...{ nome: name, un: "UN", valorUnitario: price / 100, situacao: "ATIVO" },
      ...(isSorted && { categoriaId: group(town).categoryId }),
    },
  });
  // Both shops begin with the same state and price; from here on each has its own entry, which can
  // go its own way.
  group(town).goods.push({
    ...{ id: produto.id!, name, isSorted },
    state: { shop: "sold", branch: "sold" },
    price: { shop: price, branch: price },
  });
}

export const joinShops = step<object>({
  weight: 2,
  draw: (choice, town) => {
    choice.one([town].filter(() => !group(town).isJoined));
    return {};
  },
  says: () =>
    "Ana joins her two shops: from now on they share their goods, and each deletes for itself. The first one is a mug for 10.00.",
  take: async (_, town) => {
    // Goods are what the shops share, and a delete in one of them is to leave them to the other;
    // `sharedGoods` holds the system to that.
    const sync = [{ collection: "ORG_GROUP_COLLECTION_PRODUTO", onDelete: "ORG_GROUP_DELETE_KEEP" }];
    await town.call("Ana", "POST", "/org-group", { group: { name: "Lojas", orgIds: [ORG, BRANCH], sync } });
    const { categoria } = await town.call<{ categoria: CategoriaJson }>("Ana", "POST", "/categorias", {
      categoria: { nome: "Canecas" },
    });
    // This has to be noted before the first mug is entered, since `enter` takes the category's id
    // from here.
    Object.assign(group(town), { isJoined: true, categoryId: categoria.id });
    await enter(town, "shop", 1000);
  },
});

export const enterShared = step<{ shop: Shop; price: number }>({
  weight: 2,
  draw: (choice, town) => {
    choice.one([town].filter(() => group(town).isJoined));
    // Whole amounts in cents: 15 becomes 1500.
    return { shop: choice.one(places), price: choice.number(10, 20) * 100 };
  },
  says: ({ shop, price }, town) => `The ${shop} enters mug ${group(town).goods.length + 1}, for ${reais(price)}.`,
  take: ({ shop, price }, town) => enter(town, shop, price),
});

/** Something that this shop has not deleted. */
const known = (goods: readonly Shared[], shop: Shop) => goods.filter(({ state }) => state[shop] !== "deleted");

export const changeSharedPrice = step<{ shop: Shop; one: Shared; price: number }>({
  weight: 4,
  // The shop is drawn first, since it may change only what it has not deleted itself; goods that
  // are switched off still count. Prices start at 21, above those at entry, so that the first
  // change always shows.
  draw: (choice, town) => {
    const shop = choice.one(places);
    return { shop, one: choice.one(known(group(town).goods, shop)), price: choice.number(21, 40) * 100 };
  },
  says: ({ shop, one, price }) => `The ${shop} changes the price of ${one.name} to ${reais(price)}.`,
  take: async ({ shop, one, price }, town) => {
    await town.call(shops[shop], "PUT", "/produtos", {
      ...{ id: one.id, produto: { valorUnitario: price / 100 }, updateMask: { paths: ["valorUnitario"] } },
    });
    // A new price reaches the other shop too, unless that one has deleted the mug. If the branch
    // changes 1000 to 2500, both have 2500; had the shop deleted it before, its entry would stay
    // at 1000.
    for (const place of [shop, otherShop(shop)]) if (one.state[place] !== "deleted") one.price[place] = price;
  },
});

export const dropShared = step<{ shop: Shop; one: Shared; state: "off" | "deleted" }>({
  weight: 4,
  // A mug that is off can still be deleted or switched off again; a deleted one is no longer drawn
  // for this shop.
  draw: (choice, town) => {
    const shop = choice.one(places);
    return { shop, one: choice.one(known(group(town).goods, shop)), state: choice.one(["off", "deleted"]) };
  },
  says: ({ shop, one, state }) => `The ${shop} no longer sells ${one.name}: it is ${state} there.`,
  take: async ({ shop, one, state }, town) => {
    if (state === "deleted") await town.call(shops[shop], "DELETE", `/produtos/${one.id}`);
    else
      await town.call(shops[shop], "PUT", "/produtos", {
        ...{ id: one.id, produto: { situacao: "INATIVO" }, updateMask: { paths: ["situacao"] } },
      });
    // Unlike a price, the state changes for this shop alone: it can be "deleted" here and still
    // "sold" in the other.
    one.state[shop] = state;
  },
});
