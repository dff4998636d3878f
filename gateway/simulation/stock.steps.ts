/** What lies in the shop: it is counted, and some of it is used by the company itself. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { countOnShelf, isWaiting, onShelf } from "./counting.ts";
import { step } from "./story.ts";
import { customers, productIds, products, type Customer, type ProductId } from "./town.ts";

const textOf = (product: ProductId, quantity: number) =>
  `${quantity} ${products[product].unit} of ${products[product].name}`;

export const countGoods = step<{ product: ProductId; missing: number }>({
  weight: 3,
  draw: (choice, town) => {
    // Of baskets that wait for a truck nobody says from which batch they are.
    const isClear = (id: ProductId) =>
      id !== "cesta" || !town.sales.some((sale) => sale.lines[0]!.product === id && isWaiting(town, sale));
    // Two of the four entries are 0, so a count can also just confirm what is there. With 12 on
    // the shelf and 3 missing, Ana counts 9.
    return { product: choice.one(productIds.filter(isClear)), missing: choice.one([0, 0, 1, 3]) };
  },
  says: ({ product, missing }, town) =>
    `Ana counts ${textOf(product, onShelf(town, product) - missing)}${missing ? `: ${missing} are gone` : ""}.`,
  take: async ({ product, missing }, town) => {
    await countOnShelf(town, product, onShelf(town, product) - missing);
    // The paper has to lose the same quantity as the count does, or the two would differ from here
    // on. With nothing missing it carries 0.
    town.paper.carry("shop", "lost", product, missing);
  },
});

/** Goods that leave without being sold. If it was a mistake, they come back. */
export const useGoods = step<{ product: ProductId; quantity: number; isMistake: boolean }>({
  weight: 2,
  draw: (choice) => ({
    product: choice.one(productIds),
    quantity: choice.number(1, 4),
    isMistake: choice.one([false, true]),
  }),
  says: ({ product, quantity, isMistake }) =>
    `Ana takes ${textOf(product, quantity)} for the shop itself${isMistake ? ", and cancels that" : ""}.`,
  // The movement is created empty, gets its goods, and is then finished; each later call needs the
  // id that the first one returns.
  take: async ({ product, quantity, isMistake }, town) => {
    const move = async (path: string, body: object) =>
      (await town.call<{ stockMovement: StockMovementJson }>("Ana", "POST", `/stock-movement${path}`, body))
        .stockMovement;
    // Type 1 takes goods out of the shop; takeFromPerson brings them in with type 0.
    const { id: movementId } = await move("", { stockMovement: { type: 1, motivo: "Uso próprio" } });
    await move("/add-produto", { movementId, item: { id: "1", produtoId: product, quantidade: quantity } });
    await move("/finaliza", { movementId, sameGoods: false });
    // A cancelled movement leaves no trace on the paper, since the goods are back: of 3 taken by
    // mistake the shop still has all 3. Otherwise they are carried from "shop" to "used".
    if (isMistake) await move("/cancela", { movementId, motivo: "Engano" });
    else town.paper.carry("shop", "used", product, quantity);
  },
});

/**
 * One address serves whoever brings the goods. It is spread after the person's own data in the
 * note, so it wins over fields of the same name. City, state and city code belong together and
 * must be changed together.
 */
const place = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "12",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
  endCidadeCod: "3106200",
};
const taxes = { manual: true, icms: { origem: "0", cst: "102" }, pis: { cst: "49" }, cofins: { cst: "49" } };

/** Private people issue no notes: the company writes one for what they have brought. */
export const takeFromPerson = step<{ name: Customer; product: ProductId; quantity: number; isLater: boolean }>({
  hasHappened: true,
  weight: 2,
  draw: (choice) => ({
    name: choice.one(["Joana", "Otto"]),
    product: choice.one(["pote", "queijo", "vestido"]),
    quantity: choice.number(1, 4),
    isLater: choice.one([true, false]),
  }),
  says: ({ name, product, quantity, isLater }) =>
    `${name} brings ${textOf(product, quantity)}. Ana enters that, and issues the company's own note${isLater ? " the day after" : ""}.`,
  take: async ({ name, product, quantity, isLater }, town) => {
    // The price is what the product costs the shop, in cents.
    const [pessoa, each] = [{ nome: name, ...customers[name] }, products[product].cost];
    const move = (path: string, body: object) =>
      town.call<{ stockMovement: StockMovementJson }>("Ana", "POST", `/stock-movement${path}`, body);
    // Shared by the stock movement and the note, so that quantity and price can't differ between
    // them. The system gets the price in reais and the paper gets cents: 3 pieces at 450 are sent
    // as 4.5 each and carried as 1350.
    const goods = { produtoId: product, quantidade: quantity, valorUnitario: each / 100 };
    const { stockMovement } = await move("", { stockMovement: { type: 0, pessoa, motivo: "Trazido por cliente" } });
    await move("/add-produto", { movementId: stockMovement.id, item: { id: "1", ...goods } });
    await move("/finaliza", { movementId: stockMovement.id });
    // Carried as soon as the movement is finished, not when the note is issued: with a later note
    // the goods already lie in the shop overnight.
    town.paper.carry(name, "shop", product, quantity, undefined, each * quantity);
    if (isLater) {
      // Going on 24 hours and then setting the clock gives 00:05 of the next day, whatever the
      // hour is now: from 23:00 on the 3rd it is 00:05 on the 4th. This is local time, and
      // setHours returns milliseconds.
      const midnight = new Date(Date.now() + 86_400_000).setHours(0, 5, 0, 0);
      await town.waitUntil(midnight);
      // Eight hours on it is 08:05, so the note is written in the morning and bears a later day
      // than the movement.
      await town.waitUntil(midnight + 8 * 60 * 60_000);
    }
    const item = { ...goods, produtoNomeNfe: products[product].name, un: products[product].unit, ncm: "04069020" };
    const { nfe } = await town.call<{ nfe: NfeJson }>("Ana", "POST", "/nfe", {
      nfe: {
        ...{ pessoa: { ...pessoa, ...place }, tipoOperacao: "e", naturezaOperacao: "COMPRA" },
        produtos: [{ ...item, cfop: "1102", impostos: taxes }],
      },
    });
    // The note must exist before it can be issued: the id comes from the answer to its creation.
    await town.call("Ana", "POST", `/nfe/${nfe.id}/emitir`);
  },
});
