/*
 * Pins down the rules for accepting a supplier's note: which profit margin applies, what an item
 * costs per piece in stock, which prices follow from that and which steps of the checklist still
 * hold the note back. The functions get plain notes and margins, so the numbers of each case can
 * be worked out by hand. Checklist steps are read by their position, 1 for the products of the
 * items and 3 for the instalments, so a change in the order of the steps breaks these tests.
 */
import { describe, expect, it } from "vitest";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { dayOf } from "@/core/money/days";
import {
  avisoConversao,
  checklist,
  costRow,
  dicaConversao,
  type Margins,
  nextInstalment,
  resolveLucro,
  usualNature,
} from "./acceptance";
import { piecesEach } from "./shared/stockUnits";

/**
 * Product "p" has a margin of 0 and falls back to the 30 of its category, while "q" has its own
 * 25. The company's default of 0 gives nothing.
 */
const margins: Margins = {
  margensProduto: { p: { margemLucro: 0, categoriaId: "c" }, q: { margemLucro: 25, categoriaId: "c" } },
  margensCategoria: { c: 30 },
  padrao: 0,
};
const options = {
  naturezaOperacao: "Compra para revenda",
  cadastrarProdutoNaoVinculado: false,
  atualizaPreco: true,
  ignorarDivergenciaDuplicatas: false,
};

describe("where the profit comes from", () => {
  // The rows run from the strongest source to the weakest. A price typed on the item wins and
  // leaves the profit at 0; a margin of 0 on the product counts as none, so the search goes on to
  // the category.
  it.each([
    ["the item's own price", { produtoId: "p", vendaPrecoAvista: 9 }, 0, "item"],
    ["the product", { produtoId: "q" }, 25, "produto"],
    ["the product's category", { produtoId: "p" }, 30, "categoria"],
    ["nowhere", {}, 0, "nenhuma"],
  ])("%s", (_, item, lucro, origem) => expect(resolveLucro(item, margins)).toEqual({ lucro, origem }));
  it("the company", () =>
    expect(resolveLucro({}, { ...margins, padrao: 35 })).toEqual({ lucro: 35, origem: "configuracao" }));
  it("leaves fuel at its pump's price", () => {
    const margensProduto = { diesel: { margemLucro: 0, categoriaId: "", naBomba: true } };
    // With the company's 35 percent the cost of 5.3 would lead to 7.155, so the expected 5.899
    // shows that the margin is not applied to this product.
    const own = { ...margins, margensProduto, padrao: 35 };
    const item = { produtoId: "diesel", quantidade: 5000, custo: 5.3, vendaPrecoAvistaAnterior: 5.899 };
    const options = {
      naturezaOperacao: "Compra para revenda",
      cadastrarProdutoNaoVinculado: false,
      atualizaPreco: true,
      ignorarDivergenciaDuplicatas: false,
    };
    expect(costRow(item, 0, own, options).precoVista).toBe(5.899);
  });
});

// The 1200 are spread over 10 × 12 = 120 pieces, which makes 10 each, and 35 percent on top gives
// 13.5.
it("ten boxes of twelve are 120 pieces, each with its share of the cost", () => {
  const item = {
    produtoId: "x",
    quantidade: 10,
    un: "CX",
    valorUnitario: 120,
    total: 1200,
    conversaoFator: 12,
    conversaoUn: "UN",
    margemLucro: 35,
  };
  const row = costRow(item, 0, margins, options);
  expect(row).toMatchObject({ custoBase: 10, precoVista: 13.5, alerta: "" });
  // The \s also accepts a non-breaking space after the currency sign.
  expect(row.sub).toMatch(/^10 CX × R\$\s120,00 = 120 no estoque$/);
  expect(dicaConversao(item)).toBe("10 CX entram no estoque como 120 UN");
});

// The factor is the taxed quantity divided by the quantity sold: 144 / 100 = 1.44 and 1000 / 10 =
// 100. There is none when the taxed unit is not the one asked for, nor when two different units
// carry the same quantity, since 10 boxes and 10 pieces would wrongly suggest one piece in each
// box. "M²" and "M2" count as the same unit.
it.each([
  [
    "a box of tiles taxed by its area",
    { un: "CX", quantidade: 100, unTribNfe: "M²", quantidadeTribNfe: 144 },
    "M2",
    1.44,
  ],
  ["a roll taxed by the metre", { un: "RL", quantidade: 10, unTribNfe: "M", quantidadeTribNfe: 1000 }, "M", 100],
  ["taxed by something else", { un: "CX", quantidade: 10, unTribNfe: "KG", quantidadeTribNfe: 100 }, "M2", undefined],
  ["taxed as it is sold", { un: "SC", quantidade: 10, unTribNfe: "SC", quantidadeTribNfe: 10 }, "SC", 1],
  [
    "the quantity repeated for another unit",
    { un: "CX", quantidade: 10, unTribNfe: "UN", quantidadeTribNfe: 10 },
    "UN",
    undefined,
  ],
])("the note tells what enters stock: %s", (_, item, unit, factor) => expect(piecesEach(item, unit)).toBe(factor));

// Without a factor the quantity is taken over one to one, so 10 boxes become 10 M2 and the notice
// makes that visible. Where both units are the same there is nothing to tell.
it("says what enters stock in another unit, above all when nobody gave a factor", () => {
  const item = { quantidade: 10, un: "CX", conversaoUn: "M2" };
  expect(avisoConversao(item)).toBe("10 CX entram no estoque como 10 M2");
  expect(avisoConversao({ ...item, conversaoUn: "CX" })).toBe("");
});

it("the price on credit follows the product's own surcharge, not the profit once more", () => {
  // The cash price is 10 plus 50 percent, 15, and the surcharge of 5 percent on that gives 15.75.
  const own = { ...margins, margensProduto: { x: { margemLucro: 50, margemLucroAprazo: 5, categoriaId: "" } } };
  expect(costRow({ produtoId: "x", quantidade: 1, total: 10 }, 0, own, options)).toMatchObject({
    precoVista: 15,
    precoPrazo: 15.75,
  });
  // An earlier price on credit is kept, even though the surcharge would give 15.75.
  expect(
    costRow({ produtoId: "x", quantidade: 1, total: 10, vendaPrecoAprazoAnterior: 17 }, 0, own, options).precoPrazo,
  ).toBe(17);
  // Without a surcharge a new product takes its profit margin, and one that has prices keeps what is between them.
  const item = { quantidade: 1, total: 10, margemLucro: 20, vendaPrecoAvista: 100 };
  // A new product gets 100 × 1.2 = 120. One with earlier prices keeps their ratio, 88 / 80 = 1.1,
  // and so gets 110.
  const onCredit = (more: NfeProdutoJson) => costRow({ ...item, ...more }, 0, margins, options).precoPrazo;
  expect([onCredit({}), onCredit({ vendaPrecoAvistaAnterior: 80, vendaPrecoAprazoAnterior: 88 })]).toEqual([120, 110]);
});

// A box costs 192 / 2 = 96 against a known cost of 4, so the step stays open until a factor is
// given; 24 brings it back to 4. A factor of 1 passes as well, because somebody has stated it. A
// total of 9 makes 4.5 each, close enough to the known cost to need no factor.
it("a box at the price of many pieces comes in once somebody has said how many it holds", () => {
  const known = { ...margins, margensProduto: { p: { margemLucro: 0, categoriaId: "", custo: 4 } } };
  const item = { produtoId: "p", produtoNomeNfe: "MOLHO", un: "CX", conversaoUn: "UN", quantidade: 2, total: 192 };
  const links = (more: NfeProdutoJson) => checklist({ produtos: [{ ...item, ...more }] }, known, options, true)[1]!;
  expect(links({}).dica).toBe("Informe no fator quantas unidades (UN) vêm em cada CX de MOLHO.");
  expect([{}, { conversaoFator: 24 }, { conversaoFator: 1 }, { total: 9 }].map((more) => links(more).ok)).toEqual([
    false,
    true,
    true,
    true,
  ]);
});

// No cost is known for this product, so its earlier sale price of 6 is the yardstick. A bunch at
// 600 / 20 = 30 lies above it and stops the step, while a factor of 20 brings the cost down to
// 1.5. The last case costs 30 / 20 = 1.5 from the start and passes without a factor.
it("a bunch of a flower that was never bought before doesn't come in as one flower that costs more than it is sold for", () => {
  const rose = { produtoId: "p", un: "MC", conversaoUn: "UN", quantidade: 20, total: 600, vendaPrecoAvistaAnterior: 6 };
  const comesIn = (more: NfeProdutoJson) =>
    checklist({ produtos: [{ ...rose, ...more }] }, margins, options, true)[1]!.ok;
  expect([{}, { conversaoFator: 20 }, { un: "HT", total: 30 }].map(comesIn)).toEqual([false, true, true]);
});

// Here the unit bought is smaller than the one in stock: a kilo costs 1708.8 / 192 = 8.9, while a
// bar is known at 85.44. The factor is therefore below 1, 20 / 192 rounded to 0.1042.
it("steel that is bought by weight and kept in bars comes in once somebody has said how many bars there are, and whole", () => {
  const known = { ...margins, margensProduto: { p: { margemLucro: 0, categoriaId: "", custo: 85.44 } } };
  const kilos = { produtoId: "p", produtoNomeNfe: "TUBO", un: "KG", conversaoUn: "BR", quantidade: 192, total: 1708.8 };
  const links = (more: NfeProdutoJson) => checklist({ produtos: [{ ...kilos, ...more }] }, known, options, true)[1]!;
  expect(links({}).dica).toBe(
    "Informe no fator quantas unidades (BR) vêm em cada KG de TUBO. Se 192 KG são 20 BR, o fator é 0,1042.",
  );
  expect([links({}).ok, links({ conversaoFator: 0.1042 }).ok]).toEqual([false, true]);
  // 192 × 0.1042 is 20.0064, and the rounding of the factor must not show up as a fraction of a
  // bar.
  expect(avisoConversao({ ...kilos, conversaoFator: 0.1042 })).toBe("192 KG entram no estoque como 20 BR");
  // A real fraction stays: 4999 × 0.001 is 4.999 tonnes.
  expect(avisoConversao({ ...kilos, conversaoUn: "TON", quantidade: 4999, conversaoFator: 0.001 })).toBe(
    "4.999 KG entram no estoque como 4,999 TON",
  );
});

describe("instalments", () => {
  it("follow thirty days after the last, with the rest", () => {
    // The rest is 1000 - 400 = 600, and thirty days after 10 March is 9 April. One instalment
    // exists already, so the next is number 2.
    const note = { total: 1000, duplicatas: [{ valor: 400, vencimento: "2026-03-10T15:00:00Z" }] };
    const next = nextInstalment(note)!;
    expect([next.numero, next.valor, dayOf(next.vencimento!)]).toEqual(["2", 600, "2026-04-09"]);
    // With the new instalment the sum reaches 1000, so there is no further one to propose.
    expect(nextInstalment({ ...note, duplicatas: [...note.duplicatas, next] })).toBeUndefined();
  });
  it("have to add up, unless somebody says that they need not", () => {
    const note = { total: 1000, produtos: [], duplicatas: [{ valor: 900, vencimento: "2026-03-10T15:00:00Z" }] };
    const last = (ignored: boolean) =>
      checklist(note, margins, { ...options, ignorarDivergenciaDuplicatas: ignored }, true)[3]!;
    expect(last(false).ok).toBe(false);
    // The ignored difference of 100 lets the step pass, but it still asks for attention.
    expect(last(true)).toMatchObject({ ok: true, atencao: true });
    expect(last(true).detalhe).toContain("divergência ignorada");
    // A missing due date holds the step back even when the difference in the sum is ignored.
    delete (note.duplicatas[0] as { vencimento?: string }).vencimento;
    expect(last(true)).toMatchObject({ ok: false, dica: "Há parcela sem vencimento. Informe quando ela vence." });
  });
  it("ask for the work alone where own material comes back in the same note", () => {
    const produtos = [
      { cfop: "5902", total: 1300, impostos: { ipi: { valor: 65 } } },
      { cfop: "5124", total: 200 },
    ];
    // The total is made of 1300 for the returned material, 65 of tax on it and 200 for the work.
    // The proposal is 200; the step accepts either that or the full 1565, but not 1300, which
    // matches neither.
    const note = { total: 1565, produtos, duplicatas: [] };
    const next = nextInstalment(note)!;
    const step = (valor: number) =>
      checklist({ ...note, duplicatas: [{ ...next, valor }] }, margins, options, true)[3]!.ok;
    expect([next.valor, step(200), step(1565), step(1300)]).toEqual([200, true, true, false]);
  });
  it("are not asked for where goods were only lent or consigned, or come from another branch", () => {
    const last = (...cfops: string[]) =>
      checklist({ total: 1000, produtos: cfops.map((cfop) => ({ cfop })) }, margins, options, true)[3]!.ok;
    // One item that was really bought is enough: "5917" alone asks for no instalments, but
    // together with "5102" it does.
    expect([last("5917"), last("5152", "5409", "5557"), last("5917", "5102")]).toEqual([true, true, false]);
  });
});

// The purpose is a return in both cases, so the item's cfop alone decides which nature is
// proposed.
it("what another branch sends back comes into stock with its note, and what a customer does with the return of his sale", () => {
  const natures = ["5209", "5202"].map((cfop) => usualNature({ finalidadeEmissao: "dev", produtos: [{ cfop }] }));
  expect(natures).toEqual(["Compra para revenda", "Devolução de venda"]);
});

// The link to the product is not enough when it has variations; the step passes only once the
// variation is named.
it("an item of a product with variations says which one came", () => {
  const own = { ...margins, margensProduto: { shirt: { margemLucro: 0, categoriaId: "", temVariacoes: true } } };
  const link = (variationProductId?: string) =>
    checklist({ produtos: [{ produtoId: "shirt", variationProductId }] }, own, options, true)[1]!;
  expect([link(), link("m")]).toMatchObject([
    { ok: false, dica: "Escolha a variação de 1 item." },
    { ok: true, dica: "" },
  ]);
});

// The same item without a product fails under a purchase for resale and passes under the nature
// for own use, so the nature decides whether the link is needed.
it("items that don't enter stock need no product", () => {
  const note = { total: 0, produtos: [{ produtoNomeNfe: "Papel" }] };
  expect(checklist(note, margins, options, true)[1]!.ok).toBe(false);
  expect(checklist(note, margins, { ...options, naturezaOperacao: "Uso e consumo" }, true)[1]).toMatchObject({
    ok: true,
    detalhe: "Uso e consumo: vínculo dispensado",
  });
});

// The flour costs 400 / 4 = 100 each, yet both prices stay 0 and no alert is raised. A typed price
// of 130 still wins over that rule.
it("an ingredient that is not sold gets no price, unless somebody types one", () => {
  const own = { ...margins, margensProduto: { flour: { margemLucro: 0, categoriaId: "", soInsumo: true } } };
  const flour = { produtoId: "flour", quantidade: 4, total: 400 };
  expect(costRow(flour, 0, own, options)).toMatchObject({ precoVista: 0, precoPrazo: 0, alerta: "" });
  expect(costRow({ ...flour, vendaPrecoAvista: 130 }, 0, own, options).precoVista).toBe(130);
});
