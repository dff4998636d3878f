import { expect, it } from "vitest";
import { fromCents, lineTotal } from "@/core/money/money";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import {
  calculaQuantidade,
  type EntryKind,
  isUntold,
  nextPlace,
  questionOf,
  rulesOf,
  staysInHand,
  takesRun,
  whyWaiting,
  withSaid,
} from "./itemEntry";

const variations = { m: { id: "s-m", displayName: "M" }, g: { id: "s-g", displayName: "G" } };
const goods: Record<string, ItemModel> = {
  priced: { id: "1", un: "UN", valorUnitario: 10 },
  unpriced: { id: "1", un: "UN", valorUnitario: 0 },
  described: { id: "1", un: "UN", valorUnitario: 0, descricaoAdicionalVenda: true },
  measured: { id: "1", un: "M2", valorUnitario: 10 },
  sized: { id: "1", un: "UN", valorUnitario: 10, produto: { variations } },
};

it.each<[string, EntryKind, string | undefined, string]>([
  ["priced", "sale", undefined, "quantity"],
  // How much of it is known by whoever has it in his hand; the price he may have to look up.
  ["unpriced", "sale", "price", "quantity"],
  ["unpriced", "purchase", "price", "quantity"],
  ["unpriced", "agreement", "price", "price"],
  ["unpriced", "count", undefined, "quantity"],
  ["described", "sale", "text", "text"],
  ["measured", "parts", "area", "quantity"],
  ["measured", "partsByArea", undefined, "quantity"],
  ["sized", "till", "variation", "quantity"],
])("%s goods in a %s: asks for the %s, and the cursor goes to the %s", (name, kind, question, place) => {
  const rules = rulesOf(kind);
  const asked = questionOf(goods[name]!, rules);
  expect([asked, nextPlace(asked, rules)]).toEqual([question, place]);
});

it.each<[string, ItemModel, EntryKind, boolean]>([
  ["sold by area", { id: "1", un: "M2" }, "sale", true],
  ["described each time", { id: "1", un: "UN", descricaoAdicionalVenda: true }, "offer", true],
  ["like any other", { id: "1", un: "UN" }, "sale", false],
  ["sold by area at the till", { id: "1", un: "M2" }, "till", false],
])("what is %s stays in hand or not", (_name, item, kind, expected) =>
  expect(staysInHand(item, rulesOf(kind))).toBe(expected),
);

it("asks for a missing price once the quantity is said, and takes a purchase without one", () => {
  const [sale, purchase] = [rulesOf("sale"), rulesOf("purchase")];
  expect(nextPlace("price", purchase, { isCounted: true })).toBe("price");
  expect([sale, purchase].map((rules) => questionOf(goods.unpriced!, rules, true))).toEqual(["price", undefined]);
});

it("what the host says comes before its row, and what it leaves open does not", () => {
  expect(rulesOf("till", { mostraDesconto: false, movimentaEstoque: undefined, venda: {} })).toEqual({
    ...rulesOf("till"),
    mostraDesconto: false,
  });
});

it.each<[EntryKind, object, object]>([
  ["sale", { total: 50 }, { quantidade: 5, valorUnitario: 10 }],
  ["purchase", { total: 50, quantidade: 4 }, { quantidade: 4, valorUnitario: 12.5 }],
  ["agreement", { quantidade: 3, valorUnitario: 8 }, { quantidade: 1, valorUnitario: 8 }],
])("in a %s, %j before the item makes it %j", (kind, said, expected) => {
  expect(withSaid(goods.priced!, said, rulesOf(kind))).toMatchObject(expected);
});

it.each<[EntryKind, ItemModel, object, boolean]>([
  ["sale", {}, {}, true],
  ["till", {}, {}, false],
  ["count", {}, {}, false],
  ["sale", { quantidade: 3 }, {}, false],
  ["sale", { valorUnitario: 0 }, {}, false],
  ["sale", { valorUnitario: 0 }, { valorUnitario: 39 }, true],
  ["purchase", { valorUnitario: 0 }, {}, true],
  ["purchase", { produto: { variations, hasBatchControl: true } }, {}, false],
])("a %s of sizes with %j and %j typed before takes a whole run: %s", (kind, own, said, expected) => {
  const item = { ...goods.sized, ...own };
  expect(takesRun(item, said, rulesOf(kind), () => Number(item.valorUnitario))).toBe(expected);
});

it.each<[ItemModel, string | undefined]>([
  [{ valorUnitario: 0 }, "Informe o preço"],
  [{ un: "KG" }, "Informe o peso"],
  [{ un: "KG", quantidade: 0.3 }, undefined],
  [{ un: "KG", quantidade: 1006, estoque: 26.5 }, "Confira o peso"],
  [{ un: "KG", quantidade: 120, estoque: 200 }, undefined],
  [{ un: "G", quantidade: 350, estoque: 0 }, undefined],
  [{ quantidade: 1004, estoque: 34 }, "Confira a quantidade"],
  [{ quantidade: 500, estoque: 0 }, undefined],
  [{ quantidade: 1000, estoque: 12_000 }, undefined],
  [{ produto: { hasBatchControl: true } }, "Escolha o lote"],
  [{ produto: { hasSerialControl: true } }, "Escolha a série"],
])("a scanned item with %j waits: %s", (own, reason) => {
  expect(whyWaiting({ ...goods.priced, ...own }, rulesOf("till"))).toBe(reason);
});

it.each([
  [17.47, 49.9],
  [50, 6.49],
  [3.33, 89.9],
  [100, 74.9],
  [5.02, 129.9],
])("buys for exactly %d at %d", (total, price) => {
  expect(fromCents(lineTotal(price, calculaQuantidade(total, price)))).toBe(total);
});

it.each([
  ["bought goods", {}, true],
  ["what was produced by a recipe", { composto: true, composicaoFixa: true }, true],
  ["a kit, whose parts leave in its place", { composto: true }, false],
])("asks for the batch of %s: %s is %s", (_, product, asks) => {
  expect(isUntold({ produto: { hasBatchControl: true, ...product } } as ItemModel)).toBe(asks);
});
