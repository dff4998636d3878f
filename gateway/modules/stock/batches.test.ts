import "./batches.rules.ts";
import "./locations.rules.ts";
import "./serials.rules.ts";
import { BatchSchema, type BatchJson } from "#schema/batch/batch_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { afterAll, beforeEach, expect, it } from "vitest";
import type { Context } from "../../core/context.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies } from "../../core/testCompanies.ts";
import { moveStock } from "./shared/moveStock.ts";

const companies = makeTestCompanies([{ id: "emporio", name: "Empório" }], findRoute);
afterAll(companies.close);

const context: Context = companies.as("emporio.admin");
const call = async <T>(verb: "POST" | "PUT" | "DELETE", path: string, body: object): Promise<T> =>
  (await companies.call(context, verb, path, body as never)) as T;
const day = (days: number) => new Date(new Date().setHours(0, 0, 0, 0) + days * 86_400_000).toISOString();
const products = context.records(ProdutoSchema);
const total = (id: string) => products.get(id).quantidadeEstoqueTotal ?? 0;

let turn = 0;
let cheese: string;
beforeEach(() => {
  cheese = products.create({ nome: `Queijo ${++turn}`, un: "KG", hasBatchControl: true }).id!;
});
const create = async (batch: BatchJson) =>
  (await call<{ batch: BatchJson }>("POST", "/batch-control", { batch: { productId: cheese, ...batch } })).batch;
const list = async (request: object = {}) =>
  (await call<{ batchList: BatchJson[] }>("POST", "/batch-control/list", { productIds: [cheese], ...request }))
    .batchList;

it("a new batch takes what lies there without one, and only the rest is new", async () => {
  moveStock(context, { origem: "NFE_ENTRADA", origemId: cheese }, [{ lineId: "1", produtoId: cheese, quantidade: 6 }]);
  const first = await create({ batchNumber: "A", quantity: 4 });
  expect([first.quantity, total(cheese)]).toEqual([4, 6]);
  const second = await create({ quantity: 5 });
  expect([second.quantity, total(cheese)]).toEqual([5, 9]);
  expect(second.batchNumber).toMatch(/^L\d{4}/);
  await expect(create({ batchNumber: "a" })).rejects.toThrow();
  expect(await list()).toHaveLength(2);
});

it("a form that was open while the shop sold gives nothing back", async () => {
  const open = await create({ batchNumber: "A", quantity: 4 });
  moveStock(context, { origem: "VENDA", origemId: cheese }, [{ lineId: "1", produtoId: cheese, quantidade: -1.5 }]);
  const { quantity: _, ...unchanged } = open;
  const save = async (batch: BatchJson) =>
    (await call<{ batch: BatchJson }>("PUT", "/batch-control", { id: open.id, batch })).batch;
  expect(await save({ ...unchanged, supplierName: "Queijaria" })).toMatchObject({
    quantity: 2.5,
    supplierName: "Queijaria",
  });
  expect(await save({ ...open, quantity: 2 })).toMatchObject({ quantity: 2 });
  expect(total(cheese)).toBe(2);
  await expect(call("DELETE", `/batch-control/${open.id}`, {})).rejects.toThrow(/ainda tem mercadoria/);
});

it("a batch that was blocked meanwhile stays blocked when an older form is saved", async () => {
  const { quantity: _, ...opened } = await create({ batchNumber: "A", quantity: 4, supplierName: "Sítio" });
  const save = (batch: BatchJson) => call("PUT", "/batch-control", { id: opened.id, batch: { ...opened, ...batch } });
  moveStock(context, { origem: "VENDA", origemId: cheese }, [{ lineId: "1", produtoId: cheese, quantidade: -1 }]);
  await new Promise((done) => setTimeout(done, 5));
  await save({ status: "BATCH_STATUS_BLOCKED" });
  await save({ supplierName: "", manufacturingDate: day(-2) });
  const [stored] = await list();
  expect(stored).toMatchObject({ status: "BATCH_STATUS_BLOCKED", manufacturingDate: day(-2), quantity: 3 });
  expect(stored.supplierName).toBeFalsy();
});

it("the state follows from the day and the quantity, but for what is blocked", async () => {
  const batch = await create({ batchNumber: "A", quantity: 4, expirationDate: day(0) });
  await create({ batchNumber: "B" });
  const states = async (request?: object) =>
    Object.fromEntries(
      (await list(request)).map(({ batchNumber, status = "BATCH_STATUS_ACTIVE" }) => [batchNumber, status]),
    );
  expect(await states()).toEqual({ A: "BATCH_STATUS_ACTIVE", B: "BATCH_STATUS_DEPLETED" });
  // As if a day had gone by.
  context.records(BatchSchema).update(batch.id!, { ...batch, expirationDate: day(-1) });
  expect(await states({ statuses: ["BATCH_STATUS_EXPIRED"] })).toEqual({ A: "BATCH_STATUS_EXPIRED" });
  const saved = await call<{ batch: BatchJson }>("PUT", "/batch-control", {
    id: batch.id,
    batch: { ...batch, quantity: undefined, status: "BATCH_STATUS_BLOCKED" },
  });
  expect(saved.batch.status).toBe("BATCH_STATUS_BLOCKED");
});

it("what has expired is written off once", async () => {
  const [old, fresh] = [
    await create({ quantity: 2.4, expirationDate: day(-2) }),
    await create({ quantity: 8, expirationDate: day(7) }),
  ];
  const writeOff = () =>
    call("POST", "/batch-control/expired-output", { batchIds: [old.id, fresh.id], reason: "Vencido" });
  expect(await writeOff()).toMatchObject({
    successfulOutputs: 1,
    failedOutputs: 1,
    results: [{ quantity: 2.4 }, { message: "O lote não está vencido." }],
  });
  expect(await writeOff()).toMatchObject({ failedOutputs: 2 });
  expect(total(cheese)).toBe(8);
});

it("a location's new name reaches batches, balances and shelves, and the standard one keeps its own", async () => {
  const location = (
    await call<{ estoque: { id: string } }>("POST", "/estoques", { estoque: { nome: `Feira ${turn}` } })
  ).estoque;
  await create({ batchNumber: "A", stockId: location.id, quantity: 3 });
  products.update(cheese, {
    ...products.get(cheese),
    localizacoes: [{ estoqueNome: `Feira ${turn}`, localizacao: "A-12" }],
  });
  await call("PUT", `/estoques/${location.id}`, { estoque: { ...location, nome: `Quiosque ${turn}` } });
  expect(await list()).toMatchObject([{ stockName: `Quiosque ${turn}` }]);
  const { estoques, localizacoes } = products.get(cheese);
  expect([estoques![location.id].estoqueNome, localizacoes![0]]).toEqual([
    `Quiosque ${turn}`,
    { estoqueNome: `Quiosque ${turn}`, localizacao: "A-12" },
  ]);
  await expect(call("DELETE", `/estoques/${location.id}`, {})).rejects.toThrow(/ainda tem produtos em estoque/);
  const standard = context.records(EstoqueSchema).first({ match: { nome: "PADRAO" } })!;
  await expect(call("PUT", `/estoques/${standard.id}`, { estoque: { ...standard, nome: "Loja" } })).rejects.toThrow(
    /não muda de nome/,
  );
  await expect(call("DELETE", `/estoques/${standard.id}`, {})).rejects.toThrow(/não pode ser excluído/);
});

it("units without a number get one in the list, and no more than there are", async () => {
  const { id: grinder } = products.create({ nome: `Moedor ${turn}`, un: "UN", hasSerialControl: true });
  const { id: shop } = context.records(EstoqueSchema).create({ nome: `Loja ${turn}` });
  moveStock(context, { origem: "NFE_ENTRADA", origemId: grinder! }, [
    { lineId: "1", produtoId: grinder!, quantidade: 1, estoqueId: shop },
  ]);
  const add = (serialNumber: string) =>
    call<{ serial: object }>("POST", "/serial-control", {
      serial: { productId: grinder, stockId: shop, serialNumber },
    });
  const { serial } = await add(" M 1 ");
  expect(serial).toMatchObject({ serialNumber: "M1", stockName: `Loja ${turn}` });
  await expect(add("M2")).rejects.toThrow(/já têm número/);
  await call("PUT", `/serial-control/${(serial as { id: string }).id}`, {
    serial: { ...serial, status: "SERIAL_STATUS_SOLD", notes: "Revisado" },
  });
  const { serialList } = await call<{ serialList: object[] }>("POST", "/serial-control/list", {
    productIds: [grinder],
    statuses: ["SERIAL_STATUS_AVAILABLE"],
  });
  expect(serialList).toMatchObject([{ notes: "Revisado" }]);
});
