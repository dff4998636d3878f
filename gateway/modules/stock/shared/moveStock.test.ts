/*
 * Posts purchases, sales and counts of one company with `moveStock`, takes them back with
 * `reverseStock`, and compares what the products then say with the movements themselves. A
 * document is known by its origin and id, and a line by its id within it, so the same helper call
 * with the same id means the same document again. The tests share one company and its records,
 * which is why `beforeEach` gives each a fresh product and documents are mostly named after it.
 */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { afterAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { Context } from "../../../core/context.ts";
import { findRoute } from "../../../core/routes.ts";
import { makeTestCompanies } from "../../../core/testCompanies.ts";
import { moveStock, reverseStock, type StockLine } from "./moveStock.ts";

const companies = makeTestCompanies([{ id: "emporio", name: "Empório" }], findRoute);
afterAll(companies.close);

const context: Context = companies.as("emporio.admin");
const products = context.records(ProdutoSchema);
const sale = (origemId: string) => ({ origem: "VENDA" as const, origemId });
const entry = (origemId: string) => ({ origem: "NFE_ENTRADA" as const, origemId });
/**
 * The line id is "1" unless `more` names another, so a second line of the same document has to
 * bring its own or it would replace the first.
 */
const line = (produtoId: string, quantidade: number, more: Partial<StockLine> = {}): StockLine => ({
  lineId: "1",
  produtoId,
  quantidade,
  ...more,
});

/** What the movements say that there is: in all, and by location. */
function ledger(id: string): [number, Record<string, number>] {
  const places: Record<string, number> = {};
  for (const { produtoId, produtoPaiId, tipo, quantidade = 0, estoqueId = "" } of context
    .records(MovimentoEstoqueSchema)
    .list()) {
    // Movements of a variation count for its parent too, so the parent's ledger is the sum of its
    // variations.
    if (produtoId !== id && produtoPaiId !== id) continue;
    // Quantities are read as positive and `tipo` gives the direction. Rounding to six places at
    // each step keeps noise of the sum out of the exact comparison.
    places[estoqueId] =
      Math.round(((places[estoqueId] ?? 0) + (tipo === "SAIDA" ? -quantidade : quantidade)) * 1e6) / 1e6;
  }
  return [Math.round(Object.values(places).reduce((all, one) => all + one, 0) * 1e6) / 1e6, places];
}

function expectBalance(id: string, total: number): void {
  const { quantidadeEstoqueTotal, estoques = {}, estoquesList = [] } = products.get(id);
  const places = Object.fromEntries(Object.entries(estoques).map(([place, { quantidade }]) => [place, quantidade]));
  // The total is compared with a number from the test as well as with the ledger, since both could
  // be wrong in the same way. The map by location and its list must also agree.
  expect(quantidadeEstoqueTotal).toBe(total);
  expect([quantidadeEstoqueTotal, places]).toEqual(ledger(id));
  expect(estoquesList).toEqual(Object.values(estoques));
}

let coffee: string;
let turn = 0;
beforeEach(() => {
  coffee = products.create({ nome: `Café ${++turn}`, un: "KG" }).id!;
});

describe("a line moves once", () => {
  it("however often it is posted, and anew after it was taken back", () => {
    moveStock(context, entry("n1"), [line(coffee, 10, { custoUnitario: 20 })]);
    for (let i = 0; i < 3; i++) moveStock(context, sale(coffee), [line(coffee, -2)]);
    expectBalance(coffee, 8);
    for (let i = 0; i < 2; i++) reverseStock(context, sale(coffee));
    expectBalance(coffee, 10);
    moveStock(context, sale(coffee), [line(coffee, -2)]);
    reverseStock(context, sale(coffee), ["1", "unknown"]);
    moveStock(context, sale(coffee), [line(coffee, -3)]);
    expectBalance(coffee, 7);
  });

  it("and follows its line when that changes", () => {
    const other = products.create({ nome: "Outro" }).id!;
    const shelf = context.records(EstoqueSchema).create({ nome: `Loja ${turn}` }).id;
    moveStock(context, sale(coffee), [line(coffee, -2, { estoqueId: shelf }), line(coffee, -1, { lineId: "2" })]);
    moveStock(context, sale(coffee), [line(coffee, -5)]);
    expectBalance(coffee, -6);
    expect(products.get(coffee).estoques![shelf!].quantidade).toBe(-5);
    moveStock(context, sale(coffee), [line(other, -5)]);
    expectBalance(coffee, -1);
    moveStock(context, sale(coffee), [line(other, 0)]);
    expectBalance(other, 0);
  });

  it("and all lines of a call or none", () => {
    // The first line is valid and the second names no product. The balance of 0 afterwards shows
    // that the first wasn't kept.
    expect(() => moveStock(context, sale(coffee), [line(coffee, -2), line("missing", -1, { lineId: "2" })])).toThrow(
      /não está mais/,
    );
    expectBalance(coffee, 0);
  });
});

it("adds fractions without noise", () => {
  // Ten separate documents, as one would move only once. Added as plain floating point numbers,
  // ten times 0.1 gives 0.9999999999999999, and the balance is compared exactly.
  for (let i = 0; i < 10; i++) moveStock(context, sale(`${coffee} ${i}`), [line(coffee, 0.1)]);
  expectBalance(coffee, 1);
});

it("a form that was open meanwhile puts no stock back", async () => {
  moveStock(context, entry(coffee), [line(coffee, 12)]);
  // This copy still holds a stock of 12. It is sent back whole after the sale, and only its price
  // may be taken over.
  const open = products.get(coffee);
  moveStock(context, sale(coffee), [line(coffee, -2)]);
  await companies.call(context, "PUT", "/produtos", { id: coffee, produto: { ...open, valorUnitario: 9.9 } });
  expect(products.get(coffee).valorUnitario).toBe(9.9);
  expectBalance(coffee, 10);
});

// Columns: cost of the first entry, cost of the second, quantity sold, average once the first is
// taken back. Both entries together average 15. Subtracting the first from what is left would
// fail: in the first row 11 × 15 − 10 × 20 is −35 for one piece, in the second 15 × 15 − 10 × 10
// is 125 for five, so 25 instead of 20.
it.each([
  [20, 10, 9, 10],
  [10, 20, 5, 20],
])(
  "an entry at %i that is taken back after a sale leaves the goods at what they cost, and nothing changes if it is made again",
  (first, second, sold, average) => {
    // On a quick machine all of it happens in one millisecond.
    vi.useFakeTimers({ toFake: ["Date"] });
    // Restores the clock even when an expectation fails, or later tests would run with the time
    // standing still.
    onTestFinished(() => void vi.useRealTimers());
    const id = products.create({ nome: "Café" }).id!;
    moveStock(context, entry(`${id} a`), [line(id, 10, { custoUnitario: first })]);
    moveStock(context, entry(`${id} b`), [line(id, 10, { custoUnitario: second })]);
    moveStock(context, sale(id), [line(id, -sold)]);
    const before = products.get(id).custoMedio;
    reverseStock(context, entry(`${id} a`));
    expect(products.get(id).custoMedio).toBe(average);
    moveStock(context, entry(`${id} a`), [line(id, 10, { custoUnitario: first })]);
    expect(products.get(id).custoMedio).toBe(before);
  },
);

it("averages what came in, and takes it out of the average again", () => {
  const average = () => products.get(coffee).custoMedio;
  moveStock(context, entry(`${coffee} a`), [line(coffee, 10, { custoUnitario: 20 })]);
  moveStock(context, entry(`${coffee} b`), [line(coffee, 30, { custoUnitario: 24 })]);
  // 10 at 20 and 30 at 24 cost 920, which is 23 for each of the 40.
  expect(average()).toBe(23);
  moveStock(context, sale(coffee), [line(coffee, -4)]);
  reverseStock(context, sale(coffee));
  expect(average()).toBe(23);
  reverseStock(context, entry(`${coffee} b`));
  expect(average()).toBe(20);
  // Now nothing is left in stock. An entry at 50 that comes and goes must still leave the last
  // known cost of 20, although there are no goods to average it from.
  moveStock(context, sale(coffee), [line(coffee, -10)]);
  moveStock(context, entry(`${coffee} c`), [line(coffee, 1, { custoUnitario: 50 })]);
  reverseStock(context, entry(`${coffee} c`));
  expect(average()).toBe(20);
});

it("an order for next month that is cancelled doesn't bring back what its goods had cost when it was made", () => {
  moveStock(context, entry(`${coffee} a`), [line(coffee, 1, { custoUnitario: 14 })]);
  moveStock(context, sale(`${coffee} june`), [line(coffee, -12)]);
  moveStock(context, sale(coffee), [line(coffee, -4)]);
  // The stock was at -15 by now, so these 3 don't cover what is owed. The cancelled sale brings
  // back 4 that went out when the cost was 14, and the average must stay at 17 nevertheless.
  moveStock(context, entry(`${coffee} b`), [line(coffee, 3, { custoUnitario: 17 })]);
  reverseStock(context, sale(coffee));
  expect(products.get(coffee).custoMedio).toBe(17);
});

describe("goods that came in without a price are worth the cost of the register", () => {
  const sized = (precoCusto: number) => {
    const parent = products.create({ nome: "Camisa", un: "UN", precoCusto }).id!;
    const id = products.create({
      nome: "Camisa M",
      precoCusto,
      variation: { isVariationChild: true, variationKey: "m", parentId: parent },
    }).id!;
    // The parent can name its variation only once that exists and has an id, hence the second
    // step.
    products.update(parent, { ...products.get(parent), variations: { m: { id, active: true } } });
    return { parent, id, size: { variationProductId: id } };
  };
  const count = (id: string) => ({ origem: "AJUSTE" as const, origemId: `conta ${id}` });

  it("also after the next purchase has changed that cost", () => {
    const { parent, id, size } = sized(10);
    moveStock(context, count(id), [line(parent, 100, size)]);
    // The register's cost doubles after the count. The 100 counted pieces keep the 10 they were
    // worth then: with 10 more at 20 that is 1200 / 110, or 10.909091, for the variation and its
    // parent alike.
    for (const one of [parent, id]) products.update(one, { ...products.get(one), precoCusto: 20 });
    moveStock(context, entry(id), [line(parent, 10, { ...size, custoUnitario: 20 })]);
    expect([parent, id].map((one) => products.get(one).custoMedio)).toEqual([10.909091, 10.909091]);
    reverseStock(context, entry(id));
    expect(products.get(id).custoMedio).toBe(10);
  });

  it("and a sale that is cancelled leaves the cost of its product", () => {
    const { parent, id, size } = sized(3);
    const other = products.create({
      nome: "Camisa G",
      variation: { isVariationChild: true, variationKey: "g", parentId: parent },
    }).id!;
    moveStock(context, entry(id), [line(parent, 10, { ...size, custoUnitario: 3 })]);
    moveStock(context, entry(other), [line(parent, 10, { variationProductId: other, custoUnitario: 4 })]);
    moveStock(context, sale(id), [line(parent, -1, size)]);
    reverseStock(context, sale(id));
    // The parent averages both sizes, 70 / 20 = 3.5. The shirt that comes back had cost 3, which
    // must pull neither this average nor that of the other size.
    expect([parent, id, other].map((one) => products.get(one).custoMedio)).toEqual([3.5, 3, 4]);
  });
});

it("moves the variation and shows the sum on its parent", () => {
  const child = (key: string): ProdutoJson =>
    products.create({
      nome: `Avental ${key}`,
      variation: { isVariationChild: true, variationKey: key, parentId: coffee },
    });
  const [blue, red] = [child("blue"), child("red")];
  products.update(coffee, {
    ...products.get(coffee),
    variations: { blue: { id: blue.id, active: true }, red: { id: red.id, active: true } },
  });
  moveStock(context, entry(coffee), [
    line(coffee, 5, { variationProductId: blue.id }),
    line(coffee, 3, { lineId: "2", variationProductId: red.id }),
  ]);
  moveStock(context, sale(coffee), [line(coffee, -1, { variationProductId: blue.id })]);
  expectBalance(blue.id!, 4);
  expectBalance(coffee, 7);
  // The parent also keeps a copy of the quantity for each variation, which has to follow the
  // movement. A line that names the parent without a variation is refused.
  expect(products.get(coffee).variations!.blue.quantity).toBe(4);
  expect(() => moveStock(context, sale("x"), [line(coffee, -1)])).toThrow(/Escolha a variação/);
});

it("sells what is not there only where the company lets it", () => {
  moveStock(context, sale(`${coffee} a`), [line(coffee, -1)]);
  const configs = context.records(ConfigSchema);
  configs.create({ nome: "Empório", vendas: { bloquearEstoqueNegativo: true } }, context.orgId);
  // The first sale has already brought the stock to -1, and the message still speaks of 0.
  expect(() => moveStock(context, sale(`${coffee} b`), [line(coffee, -1)])).toThrow("há 0 KG em PADRAO");
  reverseStock(context, sale(`${coffee} a`));
  moveStock(context, entry(coffee), [line(coffee, 2)]);
  // Selling exactly what is there is allowed, as only a balance below 0 is refused.
  moveStock(context, sale(`${coffee} b`), [line(coffee, -2)]);
  // The setting belongs to the shared company and would otherwise refuse sales in tests that run
  // after this one.
  configs.remove(context.orgId);
  expectBalance(coffee, 0);
});
