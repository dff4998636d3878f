/*
 * Three steps change the stock of shirts: one creates the product and gives it sizes, one sells a
 * size and may take it back, and one corrects a count. Each works through the town's API first and
 * then writes the same movement on paper, so that the two can be compared later. The first step
 * stores the product's id, without which the other two have no size to draw.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { reais } from "./paper.ts";
import { cents } from "./sales.ts";
import { readShirt, shirt, SHIRT, shirts, sizeOf, sizes, type Size } from "./sizes.ts";
import { step } from "./story.ts";
import { COMPANY, type Town } from "./town.ts";

const PRICE = 5990;

/** Somebody has typed in a number of shirts, and sees that they differ: their stock goes to its sizes. */
export const giveSizes = step<{ counted: number[] }>({
  weight: 2,
  draw: (choice, town) => {
    // The drawn value is not used: once the product has an id the list is empty, so the sizes are
    // given only once.
    choice.one(shirts(town).id ? [] : [SHIRT]);
    return { counted: sizes.map(() => choice.number(0, 9)) };
  },
  says: ({ counted }) => `Ana gives the shirts sizes: ${sizes.map((size, at) => `${counted[at]} ${size}`).join(", ")}.`,
  take: async ({ counted }, town) => {
    const { produto } = await town.call<{ produto: ProdutoJson }>("Ana", "POST", "/produtos", {
      produto: { nome: "Camiseta", un: "UN", situacao: "ATIVO", valorUnitario: PRICE / 100 },
    });
    const { id: produtoId } = produto;
    const total = counted.reduce((sum, one) => sum + one, 0);
    // Counts of 2, 3 and 4 add 9 shirts and then take 9 away, so the stock is back at 0 before the
    // sizes bring their own 9. A total of 0 sends no adjustment.
    for (const quantidade of total ? [total, -total] : [])
      await town.call("Ana", "POST", "/produtos/ajusta-estoque", {
        ...{ motivo: "Tamanhos", ajusteEstoque: [{ produtoId, quantidade }] },
      });
    const variations = Object.fromEntries(
      sizes.map((size, at) => [size, { attributes: { Tamanho: size }, quantity: counted[at] }]),
    );
    await town.call("Ana", "PUT", "/produtos", {
      ...{ id: produtoId, produto: { variations }, updateMask: { paths: ["variations"] } },
    });
    // Stored only after the sizes are saved, because the other steps take an id to mean that every
    // size can be found.
    shirts(town).id = produtoId;
    for (const [at, size] of sizes.entries()) town.paper.carry("supplier", "shop", shirt(size), counted[at]!);
  },
});

const drawSize = (town: Town) => (shirts(town).id ? sizes : []);

/** Now and then all of them come back. */
export const sellShirts = step<{ size: Size; quantity: number; comeBack: boolean }>({
  weight: 3,
  draw: (choice, town) => ({
    size: choice.one(drawSize(town)),
    quantity: choice.number(1, 3),
    comeBack: choice.number(0, 2) === 2,
  }),
  says: ({ size, quantity, comeBack }) =>
    `Somebody buys ${quantity} shirts of size ${size} by Pix${comeBack ? ", and brings them back" : ""}.`,
  take: async ({ size, quantity, comeBack }, town) => {
    // The order line needs the id of the size beside that of the product, and only the product's
    // record tells it.
    const { id: variationProductId } = sizeOf(await readShirt(town), size);
    const line = { produtoId: shirts(town).id, variationProductId, quantidade: quantity };
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: { tipo: "ped", produtos: [line] },
    });
    const deal = { id: pedido.id! };
    const asked = cents(pedido.divida);
    town.paper.owe("stranger", COMPANY, quantity * PRICE, "shirts", deal);
    town.paper.carry("shop", "stranger", shirt(size), quantity, deal);
    // Notes what the system asks beside what the price gives: 3 shirts should cost 3 × 5990 =
    // 17970 cents.
    town.paper.ask("stranger", "the till, for shirts", asked, quantity * PRICE);
    town.tell(`They cost ${reais(asked)}.`);
    await town.call("Ana", "POST", `/pedidos/${deal.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
    town.paper.pay("stranger", "bank", asked, "Ana", deal);
    if (!comeBack) return;
    await town.call("Ana", "POST", `/pedidos/${deal.id}/cancel`, { reason: "Não serviu" });
    // Coming back undoes all three movements under the same deal: the debt with a minus, the
    // shirts to the shop, and the money out of the bank.
    town.paper.owe("stranger", COMPANY, -quantity * PRICE, "cancelled", deal);
    town.paper.carry("stranger", "shop", shirt(size), quantity, deal);
    town.paper.pay("bank", "stranger", asked, "Ana", deal);
  },
});

/** Another size lies in the wrong box: one gets more, and the other fewer. */
export const countShirts = step<{ size: Size; quantity: number }>({
  weight: 2,
  draw: (choice, town) => ({ size: choice.one(drawSize(town)), quantity: choice.number(0, 9) }),
  says: ({ size, quantity }) => `Ana types on the product's page that there are ${quantity} shirts of size ${size}.`,
  take: async ({ size, quantity }, town) => {
    const { variations = {} } = await readShirt(town);
    // Takes the quantity out of every entry and puts one back only for the counted size, so the
    // update states no stock for the others.
    const entries = Object.entries(variations).map(([key, { quantity: _, ...entry }]) => [
      key,
      entry.attributes!.Tamanho === size ? { ...entry, quantity } : entry,
    ]);
    await town.call("Ana", "PUT", "/produtos", {
      ...{ id: shirts(town).id, produto: { variations: Object.fromEntries(entries) } },
      updateMask: { paths: ["variations"] },
    });
    // Only the difference moves: 2 typed where the paper has 5 carries -3 from “lost”, which
    // leaves 2 in the shop.
    town.paper.carry("lost", "shop", shirt(size), quantity - town.paper.has("shop", shirt(size)));
  },
});
