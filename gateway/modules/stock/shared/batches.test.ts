/*
 * Runs `moveStock` and `reverseStock` against the records of a test company, first for products
 * kept in batches, then for products with serial numbers. Before each test a new product gets its
 * goods through an entry, and the test then sells, returns, counts or reverses and reads the
 * outcome from the batch, serial, product and movement records. A movement is known by its origin
 * and line, so many steps run twice to show that a repetition changes nothing. All tests share one
 * company, which is why the product's id usually serves as the origin's id too.
 */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { BatchSchema, type BatchJson } from "#schema/batch/batch_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { afterAll, beforeEach, describe, expect, it } from "vitest";
import type { Context } from "../../../core/context.ts";
import { findRoute } from "../../../core/routes.ts";
import { makeTestCompanies } from "../../../core/testCompanies.ts";
import { movementOf, moveStock, reverseStock, type StockLine } from "./moveStock.ts";

const companies = makeTestCompanies([{ id: "emporio", name: "Empório" }], findRoute);
afterAll(companies.close);

const context: Context = companies.as("emporio.admin");
const products = context.records(ProdutoSchema);
const entry = (origemId: string) => ({ origem: "NFE_ENTRADA" as const, origemId });
const sale = (origemId: string) => ({ origem: "VENDA" as const, origemId });
/**
 * Counts from local midnight today, so `day(0)` is the start of today and `day(-1)` that of
 * yesterday. Goods dated `day(0)` can still be sold.
 */
const day = (days: number) => new Date(new Date().setHours(0, 0, 0, 0) + days * 86_400_000).toISOString();

/**
 * Keeps product and location names apart, as the records of earlier tests stay until the company
 * is closed.
 */
let turn = 0;
let product: string;
/**
 * Reads `product` when called, so it follows a test that puts another product in its place. The
 * default line id is what `movementOf` and `returnOf` refer to below.
 */
const line = (quantidade: number, more: Partial<StockLine> = {}): StockLine => ({
  lineId: "1",
  produtoId: product,
  quantidade,
  ...more,
});

describe("batches", () => {
  // Keyed by number, so of two batches with the same number only the last one shows. Tests that
  // make such pairs list the records themselves.
  const held = () =>
    Object.fromEntries(
      context
        .records(BatchSchema)
        .list({ match: { productId: product } })
        .map((batch) => [batch.batchNumber!, batch.quantity]),
    );
  const batch = (batchNumber: string): BatchJson =>
    context.records(BatchSchema).first({ match: { productId: product, batchNumber } })!;

  beforeEach(() => {
    product = products.create({ nome: `Queijo ${++turn}`, un: "KG", hasBatchControl: true }).id!;
    // The entry is not in order of expiry, so the order of arrival can't pass for the right
    // choice. It brings 16.4 KG in all: 7.4 that can be sold (2.4 in A, 5 in B) and 9 that expired
    // yesterday in X.
    moveStock(context, entry(product), [
      line(5, { lineId: "late", batch: { batchNumber: "B", expirationDate: day(40) } }),
      line(2.4, { lineId: "soon", batch: { batchNumber: "A", expirationDate: day(0) } }),
      line(9, { lineId: "old", batch: { batchNumber: "X", expirationDate: day(-1) } }),
    ]);
  });

  it("give what expires first where nobody chooses, never what has expired, and get it back exactly", () => {
    // The second round has the same origin and line and must not sell again. Of 3.4, A gives its
    // 2.4 and B the missing 1, which leaves 4 there; X is passed over though its day is the
    // earliest.
    for (let i = 0; i < 2; i++) moveStock(context, sale(product), [line(-3.4)]);
    expect(held()).toEqual({ A: 0, B: 4, X: 9 });
    const { lotes, saldo } = movementOf(context, sale(product), "1")!;
    expect(lotes?.map(({ batchNumber, quantidade, saldo }) => [batchNumber, quantidade, saldo])).toEqual([
      ["A", 2.4, 0],
      ["B", 1, 4],
    ]);
    // The balance of the product still counts expired goods: 16.4 - 3.4 = 13.
    expect(saldo).toBe(13);
    for (let i = 0; i < 2; i++) reverseStock(context, sale(product));
    expect(held()).toEqual({ A: 2.4, B: 5, X: 9 });
  });

  it("take back what is theirs, though another one has the same number", () => {
    product = products.create({ nome: `Iogurte ${turn}`, un: "UN", hasBatchControl: true }).id!;
    // Two batches named F1 that differ only in their last day. Selling 7 empties both, and the
    // returns of 3, 2 and 2 must fill them up to 3 and 4 again, although the shares don't match
    // the batches one to one.
    const days = { "2027-05-01T03:00:00.000Z": 3, "2027-12-01T03:00:00.000Z": 4 };
    for (const [expirationDate, quantity] of Object.entries(days))
      moveStock(context, { origem: "MANUAL", origemId: `${product} ${expirationDate}` }, [
        line(quantity, { batch: { batchNumber: "F1", expirationDate } }),
      ]);
    moveStock(context, sale(product), [line(-7)]);
    for (const quantity of [3, 2, 2])
      moveStock(context, { origem: "DEVOLUCAO", origemId: crypto.randomUUID() }, [
        line(quantity, { returnOf: { ...sale(product), lineId: "1" } }),
      ]);
    const there = context.records(BatchSchema).list({ match: { productId: product } });
    expect(Object.fromEntries(there.map(({ expirationDate, quantity }) => [expirationDate, quantity]))).toEqual(days);
  });

  it("that have expired are not there for whoever may not sell below zero", () => {
    const configs = context.records(ConfigSchema);
    const config = configs.find(context.orgId) ?? configs.create({ nome: "Loja" }, context.orgId);
    configs.update(context.orgId, { ...config, vendas: { ...config.vendas, bloquearEstoqueNegativo: true } });
    try {
      // The balance of 16.4 would cover 8, but only 7.4 of it hasn't expired. The refused sale
      // leaves nothing behind, so the same origin and line can sell exactly 7.4 next.
      expect(() => moveStock(context, sale(product), [line(-8)])).toThrow("há 7,4 KG, e 9 KG vencidas, em");
      moveStock(context, sale(product), [line(-7.4)]);
      expect(held()).toEqual({ A: 0, B: 0, X: 9 });
    } finally {
      // The company is shared, and a later test sells 17 units before any came in, which this
      // setting would refuse.
      configs.update(context.orgId, config);
    }
  });

  it("are left alone by others when one was chosen", () => {
    // Choosing B overrides the order of expiry: 5 - 0.35 = 4.65, while A stays full.
    moveStock(context, sale(product), [line(-0.35, { batch: { id: batch("B").id } })]);
    expect(held()).toEqual({ A: 2.4, B: 4.65, X: 9 });
    expect(() => moveStock(context, sale("x"), [line(-1, { batch: { id: batch("X").id } })])).toThrow(
      /X .* está vencido/,
    );
    expect(() => moveStock(context, sale("x"), [line(-3, { batch: { id: batch("A").id } })])).toThrow(/tem só 2,4 KG/);
    // What a sale may not take from an expired batch, a movement of origin VENCIMENTO may.
    moveStock(context, { origem: "VENCIMENTO", origemId: product }, [line(-9, { batch: { id: batch("X").id } })]);
    expect(held()).toEqual({ A: 2.4, B: 4.65, X: 0 });
    // Sold in time, and only the quantity changes afterwards.
    const sold = batch("B");
    context.records(BatchSchema).update(sold.id!, { ...sold, expirationDate: day(-1) });
    // The reversal brings B back to 5, and the same sale line then takes 0.25, which leaves 4.75.
    // It is accepted although B has expired by now, whereas the new sale from X above was refused.
    reverseStock(context, sale(product));
    moveStock(context, sale(product), [line(-0.25, { batch: { id: sold.id } })]);
    expect(held().B).toBe(4.75);
  });

  it("move to another location under their number, with their days", () => {
    const { id: shop } = context.records(EstoqueSchema).create({ nome: `Loja ${turn}` });
    // Kept before the move, because afterwards two batches are called B and a search by number
    // could find either.
    const source = { id: batch("B").id };
    // Both lines name the batch at the source. The incoming one can't add to that record, as it
    // lies elsewhere, so the shop gets a batch of its own with the same number and day.
    moveStock(context, { origem: "MANUAL", origemId: product }, [
      line(-2, { lineId: "from", batch: source }),
      line(2, { lineId: "to", batch: source, estoqueId: shop }),
    ]);
    const [there] = context.records(BatchSchema).list({ match: { productId: product, stockId: shop } });
    expect(there).toMatchObject({ batchNumber: "B", quantity: 2, expirationDate: day(40) });
    expect(context.records(BatchSchema).get(source.id!).quantity).toBe(3);
  });

  it("keep their own last day under a number that is there already, and take over one that nobody knew", () => {
    // X arrives with another day than the X in stock and becomes a second batch. B has the same
    // day and grows from 5 to 6. C first comes without a day, then the next line supplies one, so
    // both end up in one batch of 3.
    moveStock(context, entry(`${product} again`), [
      line(4, { lineId: "fresh", batch: { batchNumber: "X", expirationDate: day(20) } }),
      line(1, { lineId: "same", batch: { batchNumber: "B", expirationDate: day(40) } }),
      line(1, { lineId: "unknown", batch: { batchNumber: "C" } }),
      line(2, { lineId: "known", batch: { batchNumber: "C", expirationDate: day(50) } }),
    ]);
    // The number alone fits two batches, and the sale takes from the one that hasn't expired: 4 -
    // 1 = 3.
    moveStock(context, sale(product), [line(-1, { batch: { batchNumber: "X" } })]);
    const batches = context.records(BatchSchema).list({ match: { productId: product } });
    const told = batches.map(({ batchNumber, expirationDate, quantity }) => [batchNumber, expirationDate, quantity]);
    // Sorting compares each row as text, and ISO days sort by time, so the expired X comes before
    // the fresh one.
    expect(told.sort()).toEqual([
      ["A", day(0), 2.4],
      ["B", day(40), 6],
      ["C", day(50), 3],
      ["X", day(-1), 9],
      ["X", day(20), 3],
    ]);
  });

  it("learn their supplier when the goods come in, also when they were made before", () => {
    const batches = context.records(BatchSchema);
    // Puts the empty batch where entries without a location go, since the purchases below name
    // none either.
    const { stockId } = batch("A");
    const { id } = batches.create({ batchNumber: "N", productId: product, stockId, quantity: 0 });
    for (const [origemId, pessoaNome] of [
      ["n1", "Fazenda"],
      ["n2", "Outro"],
    ]) {
      moveStock(context, { origem: "COMPRA", origemId: `${product} ${origemId}`, pessoaId: origemId, pessoaNome }, [
        line(1, { batch: { id } }),
      ]);
    }
    // The first purchase fills in the supplier that was missing, and the second adds its unit
    // without replacing him.
    expect(batches.get(id!)).toMatchObject({ quantity: 2, supplierId: "n1", supplierName: "Fazenda" });
  });

  it("take returned goods back, each share once", () => {
    moveStock(context, sale(product), [line(-3.4)]);
    const back = (id: string, quantity: number) =>
      moveStock(context, { origem: "DEVOLUCAO", origemId: `${product} ${id}` }, [
        line(quantity, { returnOf: { ...sale(product), lineId: "1" } }),
      ]);
    // Of the sold 3.4, A gave 2.4 and B 1. The first 2 all go back to A, and repeating them adds
    // nothing. The later 1.4 fills A with 0.4 and gives B its 1.
    for (let i = 0; i < 2; i++) back("a", 2);
    expect(held()).toEqual({ A: 2, B: 4, X: 9 });
    back("b", 1.4);
    expect(held()).toEqual({ A: 2.4, B: 5, X: 9 });
  });

  it("hold no goods that were sold before they came in", () => {
    product = products.create({ nome: `Geleia ${turn}`, un: "UN", hasBatchControl: true }).id!;
    moveStock(context, sale(product), [line(-17)]);
    const made = { origem: "PRODUCAO" as const, origemId: product };
    // The same origin and line with a new quantity corrects the movement instead of adding to it.
    // With 17 already sold, 38 leaves 21 in the batch and 40 leaves 23, never 61.
    for (const quantity of [38, 40]) {
      for (let i = 0; i < 2; i++) moveStock(context, made, [line(quantity, { batch: { batchNumber: "OP1" } })]);
      expect([held(), products.get(product).quantidadeEstoqueTotal]).toEqual([{ OP1: quantity - 17 }, quantity - 17]);
    }
    reverseStock(context, made);
    // Without the production the batch is empty rather than negative, and the shortage of 17 shows
    // only in the product's total.
    expect([held(), products.get(product).quantidadeEstoqueTotal]).toEqual([{ OP1: 0 }, -17]);
  });

  it("lose what a count has missed, and others the rest when they were sold empty since", () => {
    moveStock(context, sale(product), [line(-2)]);
    // A has 0.4 left after the sale, but the count misses 1. A drops to 0, and the other 0.6 comes
    // out of B: 5 - 0.6 = 4.4.
    moveStock(context, { origem: "AJUSTE", origemId: product }, [line(-1, { batch: { id: batch("A").id } })]);
    expect(held()).toEqual({ A: 0, B: 4.4, X: 9 });
  });

  it("refuse that an entry is taken back once its goods are gone", () => {
    moveStock(context, sale(product), [line(-1, { batch: { id: batch("B").id } })]);
    // Only the line that brought 5 into B is to be reversed. With 4 left that can't be done in
    // full, so nothing changes and the total stays at 16.4 - 1 = 15.4.
    expect(() => reverseStock(context, entry(product), ["late"])).toThrow(/restam 4/);
    expect(products.get(product).quantidadeEstoqueTotal).toBe(15.4);
  });
});

describe("serial numbers", () => {
  // A record without a status counts as available.
  const units = () =>
    Object.fromEntries(
      context
        .records(SerialSchema)
        .list({ match: { productId: product } })
        .map((unit) => [unit.serialNumber!, unit.status ?? "SERIAL_STATUS_AVAILABLE"]),
    );
  const id = (serialNumber: string) =>
    context.records(SerialSchema).first({ match: { productId: product, serialNumber } })!.id!;

  beforeEach(() => {
    product = products.create({ nome: `Moedor ${++turn}`, un: "UN", hasSerialControl: true }).id!;
    // Entered twice but counted once, so there are three units and not six. "M 1" is written with
    // a space on purpose: the tests find it as M1.
    for (let i = 0; i < 2; i++)
      moveStock(context, entry(product), [line(3, { serial: { serialNumbers: ["M 1", "M2", "M3"] } })]);
  });

  it("are taken once, and free again after a cancellation", () => {
    const one = { serial: { ids: [id("M1")] } };
    moveStock(context, sale(`${product} a`), [line(-1, one)]);
    expect(() => moveStock(context, sale(`${product} b`), [line(-1, one)])).toThrow(/M1 .* já saiu do estoque/);
    expect(products.get(product).quantidadeEstoqueTotal).toBe(2);
    // The entry can't be undone while one of its units is sold. Once that sale is reversed, all
    // three are available again.
    expect(() => reverseStock(context, entry(product))).toThrow(/M1 .* não pode ser estornada/);
    reverseStock(context, sale(`${product} a`));
    expect(new Set(Object.values(units()))).toEqual(new Set(["SERIAL_STATUS_AVAILABLE"]));
    moveStock(context, sale(`${product} b`), [line(-1, one)]);
    expect(units().M1).toBe("SERIAL_STATUS_SOLD");
    // The units named must agree with the quantity, and here two stand against a line of one.
    expect(() => moveStock(context, sale("c"), [line(-1, { serial: { ids: [id("M2"), id("M3")] } })])).toThrow(
      /há 2 para 1/,
    );
  });

  it("come back with a return, and are lost when a count misses them", () => {
    moveStock(context, sale(product), [line(-2, { serial: { ids: [id("M1"), id("M2")] } })]);
    const returnOf = { ...sale(product), lineId: "1" };
    moveStock(context, { origem: "DEVOLUCAO", origemId: `${product} a` }, [
      line(1, { returnOf, serial: { ids: [id("M2")] } }),
    ]);
    // This return names no unit. M2 is back already, so M1 is the only one of that sale line still
    // out, and it is the one that returns.
    for (let i = 0; i < 2; i++)
      moveStock(context, { origem: "DEVOLUCAO", origemId: `${product} b` }, [line(1, { returnOf })]);
    moveStock(context, { origem: "AJUSTE", origemId: product }, [line(-1, { serial: { ids: [id("M3")] } })]);
    expect(units()).toEqual({ M1: "SERIAL_STATUS_AVAILABLE", M2: "SERIAL_STATUS_AVAILABLE", M3: "SERIAL_STATUS_LOST" });
    // One entry, one sale, two returns and one count: the repeated calls have left no movements of
    // their own.
    expect(context.records(MovimentoEstoqueSchema).list({ match: { produtoId: product } })).toHaveLength(5);
  });
});
