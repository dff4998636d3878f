/*
 * Checks the sums behind a product's cost and prices, and then which price a sale gets. The first
 * groups go from what was paid to the cash price and on to the credit and wholesale prices that
 * hang on it. The last group passes price tables through tabelasDaVenda, which picks and orders
 * them for a buyer, and hands the result to resolvePreco. There a price of 0 means that no table
 * has one for the product, not that it is free.
 */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { ItemJson, TabelaPrecoJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { describe, expect, it } from "vitest";
import { chosenVariation } from "./chosenVariation";
import { calculaCusto, calculaPrecos, custoComMargem, lucroDaMargemSobreVenda, variacao } from "./costs";
import { precoDeVenda, precosComAVista, resolvePreco, tabelasDaVenda, type Buyer } from "./prices";

describe("costs and prices", () => {
  it("counts everything that comes on top of what was paid", () => {
    const product = {
      precoCusto: 100,
      custoFrete: 5,
      custoComissao: 3,
      margemOutrasDespesas: 2,
      custoDiferencaAliquota: 4,
      margemCusto: 10,
    };
    // (100 + 5 + 3 + 2 % of 100 + 4) × 1.10 = 125.40. The other expenses are a percentage of the
    // price paid alone, and the margin comes on top of the whole sum.
    expect(custoComMargem(product)).toBe(125.4);
    // A cost of 0 counts as none, so the last purchase takes its place: 80 + 2. With neither of
    // them, freight alone makes no cost.
    expect(custoComMargem({ precoCusto: 0, precoUltimaCompra: 80, custoFrete: 2 })).toBe(82);
    expect(custoComMargem({ custoFrete: 5, margemCusto: null })).toBe(0);
  });

  // First row: 48 + 1.20 + 3 % of 48 = 50.64, then 30 % on top gives 65.83, and from there 5 %
  // more on credit and 10 % less in wholesale. ICMS weighs on the profit alone: 30 / 0.82 = 36.59
  // on top of 100, and nothing when the margin is 0.
  it.each([
    [
      { custo: 48, frete: 1.2, comissao: 3, margemLucro: 30, margemAprazo: 5, descontoAtacado: 10 },
      50.64,
      [65.83, 69.12, 59.25],
    ],
    [{ custo: 100, margemLucro: 30, icms: 18 }, 100, [136.59, 136.59, 136.59]],
    [{ custo: 100, margemLucro: 0, icms: 18 }, 100, [100, 100, 100]],
    [{ custo: 10.5, margemLucro: 35 }, 10.5, [14.18, 14.18, 14.18]],
    [{ custo: 0, frete: 3, margemLucro: 30 }, 0, [0, 0, 0]],
  ])("%o", (inputs, cost, [avista, aprazo, atacado]) => {
    expect(calculaCusto(inputs)).toBe(cost);
    expect(calculaPrecos(inputs)).toEqual({ avista, aprazo, atacado });
  });

  it("knows the profit behind a margin on the price, and no change without a price", () => {
    // 30 % of the price is profit, so 70 % is cost, and 30 / 70 = 42.857 %.
    expect(lucroDaMargemSobreVenda(30)).toBeCloseTo(42.857, 3);
    expect(variacao(65.83, 49.9)).toBeCloseTo(31.9, 1);
    expect(variacao(65.83, 0)).toBeUndefined();
  });
});

describe("prices beside the cash price", () => {
  const oil = { valorUnitario: 54.9, margemLucroAprazo: 5, margemDescontoAtacado: 10 };

  it("follow it by their percentage, unless somebody has set them otherwise", () => {
    // 54.90 + 5 % is 57.65 and 54.90 − 10 % is 49.41. The old prices match their percentages, so
    // they count as derived and are worked out again from 64.90.
    expect(precosComAVista(64.9, { ...oil, precoVendaAprazo: 57.65, precoVendaAtacado: 49.41 })).toEqual({
      precoVendaAprazo: 68.15,
      precoVendaAtacado: 58.41,
    });
    // 60 and 45 don't match the percentages, so they were typed in and are left out of the result.
    expect(precosComAVista(64.9, { ...oil, precoVendaAprazo: 60, precoVendaAtacado: 45 })).toEqual({});
    // Who has typed 0 % has the cash price on credit too.
    const same = { valorUnitario: 15, precoVendaAprazo: 15, precoVendaAtacado: 12 };
    expect(precosComAVista(18, same)).toEqual({ precoVendaAprazo: 18 });
  });

  it("are not below it on credit, nor above it in wholesale, for a size that has only a cash price of its own", () => {
    const shirt = { valorUnitario: 80, precoVendaAprazo: 84, precoVendaAtacado: 70 };
    const pricesOf = (size: ProdutoJson) => {
      const { precoVendaAprazo, precoVendaAtacado } = chosenVariation(shirt, size);
      // Both ways to a size's price have to agree, or the chosen variation would show another
      // price than the sale charges.
      expect(["aprazo", "atacado"].map((list) => precoDeVenda(size, list, shirt))).toEqual([
        precoVendaAprazo,
        precoVendaAtacado,
      ]);
      return [precoVendaAprazo, precoVendaAtacado];
    };
    expect(pricesOf({ valorUnitario: 90 })).toEqual([90, 70]);
    expect(pricesOf({ valorUnitario: 60 })).toEqual([84, 60]);
    expect(pricesOf({})).toEqual([84, 70]);
    // The parent's credit price equals its cash price, so it is no price of its own, and the
    // size's cash price counts instead of 80.
    expect(precoDeVenda({ valorUnitario: 60 }, "aprazo", { ...shirt, precoVendaAprazo: 80 })).toBe(60);
  });

  it("never make credit cheaper than cash, nor wholesale dearer, once the cash price has changed alone", () => {
    const others = { precoVendaAprazo: 55, precoVendaAtacado: 40 };
    expect(precoDeVenda({ valorUnitario: 60, ...others }, "aprazo")).toBe(60);
    expect(precoDeVenda({ valorUnitario: 35, ...others }, "atacado")).toBe(35);
  });
});

describe("the price of a sale", () => {
  const coffee = { id: "coffee", fabricanteId: "serra", valorUnitario: 32.9, precoVendaAtacado: 29, precoCusto: 20 };
  // The members in more come last, so itens given there replace the 8 % off for the maker "serra"
  // instead of adding to it.
  const table = (more: TabelaPrecoJson): TabelaPrecoJson => ({
    itens: [{ fabricanteId: "serra", percentual: -8 }],
    ...more,
  });
  const restaurants = table({ id: "restaurants", grupos: [{ grupoId: "bars" }] });
  const price = (tables: TabelaPrecoJson[], buyer: Buyer = {}, named?: TabelaPrecoJson) =>
    resolvePreco(tabelasDaVenda(tables, buyer, named), coffee).preco;

  it("goes by group, and leaves everybody else alone", () => {
    // 32.90 − 8 % = 30.268, rounded to the cent.
    expect(price([restaurants], { grupoId: "bars" })).toBe(30.27);
    expect(price([restaurants], { grupoId: "others" })).toBe(0);
    expect(price([restaurants], { clienteId: "", grupoId: "" })).toBe(0);
  });

  it("takes the table named, else the closest one that has a price", () => {
    const own = table({
      clientes: [{ clienteId: "ana" }],
      itens: [
        { produtoId: "coffee", preco: 25 },
        { fabricanteId: "serra", percentual: 50 },
      ],
    });
    // Made for the same client but without a price for coffee, so the search has to go on to the
    // group's table.
    const silent = table({ clientes: [{ clienteId: "ana" }], itens: [{ produtoId: "tea", preco: 5 }] });
    const store = table({ canal: "CANAL_LOJA_VIRTUAL", itens: [{ produtoId: "coffee", preco: 31 }] });
    const manual = table({
      aplicacao: "APLICACAO_MANUAL",
      base: "BASE_CUSTO",
      itens: [{ produtoId: "coffee", percentual: 10 }],
    });
    const ana: Buyer = { clienteId: "ana", grupoId: "bars", canal: "CANAL_LOJA_VIRTUAL" };
    const all = [store, restaurants, manual, silent, own];
    // The entry for the product wins over the one for its maker, and the client's table wins
    // although it stands last in the list.
    expect(price(all, ana)).toBe(25);
    expect(price([store, silent, restaurants], ana)).toBe(30.27);
    expect(price(all, { canal: "CANAL_LOJA_VIRTUAL" })).toBe(31);
    expect(price(all, { canal: "CANAL_LOJA_FISICA" })).toBe(0);
    // Cost 20 + 10 % = 22. A manual table counts only when it is named, and then goes before the
    // client's own. Named but inactive, it gives 0 and no other table steps in.
    expect(price(all, ana, manual)).toBe(22);
    expect(price(all, ana, { ...manual, inativa: true })).toBe(0);
  });

  it("takes a group's table for the way in which the sale is paid", () => {
    const members = (base: "BASE_AVISTA" | "BASE_APRAZO", ...itens: ItemJson[]): TabelaPrecoJson => ({
      base,
      grupos: [{ grupoId: "members" }],
      itens,
    });
    const off: ItemJson = { produtoId: "seed", percentual: -10 };
    const both = [members("BASE_AVISTA", off), members("BASE_APRAZO", off)];
    const seed = { id: "seed", valorUnitario: 100, precoVendaAprazo: 120 };
    const paid = (tables: TabelaPrecoJson[], lista?: string, product: ProdutoJson = seed) =>
      resolvePreco(tabelasDaVenda(tables, { grupoId: "members", lista }), product).preco;
    // Both orders, so that the way of payment decides and not the place in the list. On credit it
    // is 120 − 10 % = 108.
    for (const tables of [both, both.toReversed()])
      expect([paid(tables), paid(tables, "avista"), paid(tables, "aprazo")]).toEqual([90, 90, 108]);
    // A new product is in neither of them.
    expect(paid(both, "avista", { ...seed, id: "new" })).toBe(0);
    // With no table for credit, the group's cash table still applies, from its own base: 100 − 10
    // %.
    expect(paid([both[0]!], "aprazo")).toBe(90);
  });

  it("takes the newest of several tables for the same buyers, whatever they are called", () => {
    const bars = (nome: string, createdAt: string, preco: number) =>
      table({ nome, fields: { createdAt }, grupos: [{ grupoId: "bars" }], itens: [{ produtoId: "coffee", preco }] });
    const lists = [bars("Bares", "2026-01-02T12:00:00.000Z", 25), bars("Bares 2027", "2027-01-02T12:00:00.000Z", 27)];
    for (const tables of [lists, lists.toReversed()]) expect(price(tables, { grupoId: "bars" })).toBe(27);
  });

  it("keeps the fractions of a cent that a screw costs, and makes none for others", () => {
    const off = (product: ProdutoJson, item: object) =>
      resolvePreco([{ itens: [{ produtoId: product.id, ...item }] }], product).preco;
    const screw = { id: "screw", valorUnitario: 0.0349 };
    // The screw's price has parts of a cent, so 0.03141 keeps four decimals; cheese has none, so
    // 72.4058 becomes 72.41.
    expect([
      off(screw, { preco: 0.0333 }),
      off(screw, { percentual: -10 }),
      off({ id: "cheese", valorUnitario: 74.9 }, { percentual: -3.33 }),
    ]).toEqual([0.0333, 0.0314, 72.41]);
  });

  it("gives a product without an entry the table's base price, unless that is the cash price", () => {
    expect(price([table({ itens: [], base: "BASE_ATACADO" })])).toBe(29);
    // Coffee has no credit price, so that base falls back to the cash price of 32.90.
    expect(price([table({ itens: [], base: "BASE_APRAZO" })])).toBe(32.9);
    expect(price([table({ itens: [] })])).toBe(0);
    // Staff may buy everything at cost; a reseller's margins on some goods give away no others.
    const atCost = [[], [{ produtoId: "tea", percentual: 20 }]].map((itens) => table({ itens, base: "BASE_CUSTO" }));
    expect(atCost.map((one) => price([one]))).toEqual([20, 0]);
  });

  it("of a variation without prices is its parent's", () => {
    const child = { id: "coffee-500", valorUnitario: 0 };
    expect(precoDeVenda(child, "atacado", coffee)).toBe(29);
    expect(precoDeVenda(coffee, "aprazo")).toBe(32.9);
    // The child has no maker and no price; both come from the parent, whose maker's entry then
    // takes 8 % off 32.90.
    expect(resolvePreco([restaurants], child, coffee).preco).toBe(30.27);
  });
});
