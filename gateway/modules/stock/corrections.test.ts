import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  CorrecaoMovimentoSchema,
  type CorrecaoMovimentoJson,
  type EfetivarResponseJson,
} from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { correctMovements } from "./shared/corrections.ts";
import { stockLocation } from "./shared/locations.ts";
import { moveStock, reverseStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
let ana: Context;
let store: string;
let depot: string;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  store = stockLocation(ana).id!;
  depot = ana.records(EstoqueSchema).create({ nome: "DEPÓSITO" }).id!;
});
afterAll(() => shop.close());

const call = <T>(path: string, body: object, verb = "POST") =>
  shop.call<T>(ana, verb, `/correcao-movimento${path}`, body);
const save = async (correcaoMovimento: CorrecaoMovimentoJson, id = "") =>
  (await call<{ correcaoMovimento: CorrecaoMovimentoJson }>(id && `/${id}`, { correcaoMovimento }, id ? "PUT" : "POST"))
    .correcaoMovimento;
const effect = (id = "") => call<EfetivarResponseJson>(`/${id}/efetivar`, {});
const stock = (id: string, place = store) => ana.records(ProdutoSchema).get(id).estoques?.[place]?.quantidade ?? 0;
const sale = (origemId: string) => ({ origem: "VENDA" as const, origemId, referencia: "Pedido Nº 1" });
const product = (id: string, quantidade: number, more = {}) => {
  ana.records(ProdutoSchema).create({ nome: id, un: "UN", ...more }, id);
  moveStock(ana, { origem: "MANUAL", origemId: `inicial ${id}` }, [
    { lineId: "1", produtoId: id, quantidade, custoUnitario: 10 },
  ]);
};
const from = (
  produtoOrigemId: string,
  produtoDestinoId: string,
  kinds = ["SAIDA"],
  estoqueDestinoId = store,
): CorrecaoMovimentoJson => ({
  motivo: "Produto errado",
  produtoOrigemId,
  produtoDestinoId,
  estoqueOrigemId: store,
  estoqueDestinoId,
  tipoMovimento: kinds.map((nome) => ({ nome })),
});

it("moves what was sold as the wrong product, once, and back when the sale is cancelled", async () => {
  product("forte", 35);
  product("suave", 50);
  moveStock(ana, sale("v1"), [{ lineId: "1", produtoId: "forte", quantidade: -5 }]);
  const { id, ...stored } = await save(from("forte", "suave"));
  expect(stored).toMatchObject({
    alteracoes: [{ quantidade: 5, referencia: "Pedido Nº 1" }],
    produtoOrigemQuantidadeFinal: 35,
    produtoDestinoQuantidadeFinal: 45,
  });
  for (let i = 0; i < 2; i++) {
    expect(await effect(id)).toMatchObject({
      status: "OK",
      correcaoMovimento: { situacao: "SITUACAO_EFETIVADA", produtoOrigemQuantidadeInicial: 30 },
    });
    expect([stock("forte"), stock("suave")]).toEqual([35, 45]);
  }
  const other = await save(from("forte", "suave"));
  expect(other.alteracoes).toEqual(undefined);
  expect(await effect(other.id)).toMatchObject({
    status: "ERRO",
    message: expect.stringContaining("Nenhum movimento"),
  });
  expect(await outcome(save({ ...from("forte", "suave"), motivo: "Outro" }, id))).toContain("não muda mais");
  reverseStock(ana, sale("v1"));
  expect([stock("forte"), stock("suave")]).toEqual([35, 50]);
});

it("moves the part that was chosen, and no movement that came after the list was made", async () => {
  product("mel", 20);
  product("favo", 20);
  moveStock(ana, sale("v2"), [{ lineId: "1", produtoId: "mel", quantidade: -6 }]);
  const stored = await save(from("mel", "favo"));
  moveStock(ana, sale("v3"), [{ lineId: "1", produtoId: "mel", quantidade: -1 }]);
  await save({ ...stored, alteracoes: [{ ...stored.alteracoes![0], quantidade: 2 }] }, stored.id);
  await effect(stored.id);
  expect([stock("mel"), stock("favo")]).toEqual([15, 18]);
  expect((await save(from("mel", "favo"))).alteracoes!.map(({ quantidade }) => quantidade)).toEqual([1, 4]);
});

it("takes the cost of an entry to the right product, and leaves it alone on the way to another location", async () => {
  for (const id of ["karité", "cacau"]) product(id, 10);
  const cost = (id: string) => ana.records(ProdutoSchema).get(id).custoMedio;
  moveStock(ana, { origem: "MANUAL", origemId: "cara" }, [
    { lineId: "1", produtoId: "karité", quantidade: 10, custoUnitario: 20 },
  ]);
  const moved = await save(from("karité", "karité", ["ENTRADA"], depot));
  const [dear] = moved.alteracoes!.filter(({ origemId }) => origemId === "cara");
  await save({ ...moved, alteracoes: [{ ...dear, quantidade: 4 }] }, moved.id);
  await effect(moved.id);
  expect([stock("karité"), stock("karité", depot), cost("karité")]).toEqual([16, 4, 15]);

  const wrong = await save(from("karité", "cacau", ["ENTRADA"]));
  await save({ ...wrong, alteracoes: wrong.alteracoes!.filter(({ origemId }) => origemId === "cara") }, wrong.id);
  await effect(wrong.id);
  expect([stock("karité"), stock("cacau")]).toEqual([10, 16]);
  // 20 at 15.00 without 6 at 20.00, and 10 at 10.00 with them.
  expect([cost("karité"), cost("cacau")]).toEqual([expect.closeTo(180 / 14, 4), 13.75]);
  reverseStock(ana, { origem: "MANUAL", origemId: "cara" });
  expect([stock("karité") + stock("karité", depot), stock("cacau"), cost("karité"), cost("cacau")]).toEqual([
    10,
    10,
    expect.closeTo(10, 4),
    10,
  ]);
});

it("what a whole note has moved goes to the right product once, and leaves a correction behind", async () => {
  for (const id of ["moído", "grãos"]) product(id, 20);
  for (const id of ["n1", "n2"]) ana.records(NfeSchema).create({ tipo: "nfce", numero: 7, situacao: "AUTORIZADA" }, id);
  const note = { origem: "NFE" as const, origemId: "n1" };
  moveStock(
    ana,
    note,
    [3, 2].map((quantity, index) => ({ lineId: String(index), produtoId: "moído", quantidade: -quantity })),
  );
  const correct = (...ids: string[]) =>
    outcome(
      shop.call(ana, "POST", "/nfe/correcao-movimentacao", {
        ids,
        produtoOrigemId: "moído",
        produtoDestinoId: "grãos",
      }),
    );
  expect(await correct("n1", "n2")).toContain("não movimentou este produto");
  expect(stock("moído")).toBe(15);
  for (let i = 0; i < 2; i++) expect(await correct("n1")).toBe("done");
  expect([stock("moído"), stock("grãos")]).toEqual([20, 15]);
  const listed = ana.records(CorrecaoMovimentoSchema).list({ match: { produtoOrigemId: "moído" } });
  expect(listed).toMatchObject([
    {
      situacao: "SITUACAO_EFETIVADA",
      produtoOrigemQuantidadeFinal: 20,
      alteracoes: [{ quantidade: 2 }, { quantidade: 3 }],
    },
  ]);
  reverseStock(ana, note);
  expect([stock("moído"), stock("grãos")]).toEqual([20, 20]);
});

it("batches change their location, never their product", async () => {
  ana.records(ProdutoSchema).create({ nome: "queijo", un: "KG", hasBatchControl: true }, "queijo");
  moveStock(ana, { origem: "MANUAL", origemId: "q" }, [
    { lineId: "1", produtoId: "queijo", quantidade: 8, batch: { batchNumber: "A" } },
  ]);
  expect(await outcome(save(from("queijo", "mel", ["ENTRADA"])))).toContain("só podem mudar de local");
  expect(await outcome(save(from("mel", "mel")))).toContain("Origem e destino são iguais");
  await effect((await save(from("queijo", "queijo", ["ENTRADA"], depot))).id);
  expect([stock("queijo"), stock("queijo", depot)]).toEqual([0, 8]);
  moveStock(ana, sale("v4"), [
    { lineId: "1", produtoId: "queijo", quantidade: -1, estoqueId: depot, batch: { batchNumber: "A" } },
  ]);
  expect(stock("queijo", depot)).toBe(7);
});

it("stays when the sale changes, takes along what comes back, and says when there is nothing left to correct", async () => {
  product("claro", 50);
  product("escuro", 50);
  const line = (quantidade: number) => [{ lineId: "1", produtoId: "claro", quantidade: -quantidade }];
  const both = () => [stock("claro"), stock("escuro")];
  moveStock(ana, sale("v8"), line(8));
  const { id } = await save(from("claro", "escuro"));
  await effect(id);
  expect(both()).toEqual([50, 42]);
  moveStock(ana, sale("v8"), line(9));
  expect(both()).toEqual([49, 42]);
  moveStock(ana, sale("v8"), line(8));
  const returnOf = { origem: "VENDA" as const, origemId: "v8", lineId: "1" };
  const back = { origem: "DEVOLUCAO" as const, origemId: "d8" };
  moveStock(ana, back, [{ lineId: "1", produtoId: "claro", quantidade: 3, returnOf }]);
  expect(both()).toEqual([50, 45]);
  reverseStock(ana, back);
  expect(both()).toEqual([50, 42]);
  reverseStock(ana, sale("v8"));
  expect(both()).toEqual([50, 50]);

  moveStock(ana, sale("v9"), line(8));
  const late = await save(from("claro", "escuro"));
  reverseStock(ana, sale("v9"));
  expect(await effect(late.id)).toMatchObject({ status: "ERRO" });
  expect(both()).toEqual([50, 50]);
});

it("what was corrected twice stays where the last correction has put it when the sale changes", async () => {
  const teas = ["boldo", "hortelã", "camomila"];
  for (const id of teas) product(id, 20);
  const sell = (quantity: number) =>
    moveStock(ana, sale("chá"), [{ lineId: "1", produtoId: "boldo", quantidade: -quantity }]);
  sell(5);
  for (const [wrong, right] of [teas.slice(0, 2), teas.slice(1)]) await effect((await save(from(wrong!, right!))).id);
  expect(teas.map((id) => stock(id))).toEqual([20, 20, 15]);
  sell(4);
  expect(teas.map((id) => stock(id))).toEqual([20, 20, 16]);
  reverseStock(ana, sale("chá"));
  expect(teas.map((id) => stock(id))).toEqual([20, 20, 20]);
});

it("keeps batches and units at their right place when their line changes, and takes back there what is returned", async () => {
  const sold = { origem: "VENDA" as const, origemId: "v10" };
  const places = (id: string) => [stock(id), stock(id, depot)];
  const batches = (productId: string) =>
    Object.fromEntries(
      ana
        .records(BatchSchema)
        .list({ match: { productId } })
        .map(({ batchNumber, stockId, quantity }) => [
          `${batchNumber} ${stockId === depot ? "depot" : "store"}`,
          quantity,
        ]),
    );
  ana.records(ProdutoSchema).create({ nome: "iogurte", un: "UN", hasBatchControl: true }, "iogurte");
  for (const estoqueId of [store, depot])
    moveStock(
      ana,
      { origem: "MANUAL", origemId: `i ${estoqueId}` },
      ["A", "B"].map((batchNumber) => ({
        lineId: batchNumber,
        produtoId: "iogurte",
        quantidade: 5,
        estoqueId,
        batch: { batchNumber },
      })),
    );
  const sell = (quantidade: number) =>
    moveStock(ana, sold, [{ lineId: "1", produtoId: "iogurte", quantidade: -quantidade, estoqueId: store }]);
  sell(7);
  await effect((await save(from("iogurte", "iogurte", ["SAIDA"], depot))).id);
  expect(places("iogurte")).toEqual([10, 3]);
  sell(8);
  expect(places("iogurte")).toEqual([9, 3]);
  expect(batches("iogurte")).toEqual({ "A store": 5, "B store": 4, "A depot": 0, "B depot": 3 });
  sell(6);
  const back = { origem: "DEVOLUCAO" as const, origemId: "d10" };
  const returnOf = { ...sold, lineId: "1" };
  for (const lineId of ["1", "2"]) moveStock(ana, back, [{ lineId, produtoId: "iogurte", quantidade: 3, returnOf }]);
  expect(batches("iogurte")).toEqual({ "A store": 5, "B store": 5, "A depot": 5, "B depot": 5 });
  reverseStock(ana, back);
  // Others take what the correction has given back.
  moveStock(ana, sale("v11"), [{ lineId: "1", produtoId: "iogurte", quantidade: -10, estoqueId: store }]);
  sell(5);
  expect(places("iogurte")).toEqual([0, 5]);
  reverseStock(ana, sold);
  expect(places("iogurte")).toEqual([0, 10]);

  ana.records(ProdutoSchema).create({ nome: "furadeira", un: "UN", hasSerialControl: true }, "furadeira");
  const entry = { origem: "MANUAL" as const, origemId: "f" };
  const enter = (...serialNumbers: string[]) =>
    moveStock(ana, entry, [
      { lineId: "1", produtoId: "furadeira", quantidade: serialNumbers.length, serial: { serialNumbers } },
    ]);
  enter("S1", "S2");
  await effect((await save(from("furadeira", "furadeira", ["ENTRADA"], depot))).id);
  enter("S0", "S1", "S2");
  expect(places("furadeira")).toEqual([1, 2]);
  const placeOf = (serialNumber: string) => ana.records(SerialSchema).first({ match: { serialNumber } })?.stockId;
  expect(["S0", "S1", "S2"].map(placeOf)).toEqual([store, depot, depot]);

  const [unit] = ana.records(SerialSchema).list({ match: { serialNumber: "S0" } });
  moveStock(ana, sold, [{ lineId: "2", produtoId: "furadeira", quantidade: -1, serial: { ids: [unit!.id!] } }]);
  const wrong = await save(from("furadeira", "furadeira", ["SAIDA"], depot));
  await save({ ...wrong, alteracoes: wrong.alteracoes!.filter(({ origem }) => origem === "VENDA") }, wrong.id);
  expect(await effect(wrong.id)).toMatchObject({ status: "OK" });
  expect(places("furadeira")).toEqual([1, 1]);
  moveStock(ana, back, [{ lineId: "3", produtoId: "furadeira", quantidade: 1, returnOf: { ...sold, lineId: "2" } }]);
  expect([places("furadeira"), placeOf("S0")]).toEqual([[1, 2], depot]);
});

it("a count that has found the mistake already does not book it a second time, open or over, here or where it belongs", async () => {
  const pause = () => new Promise((done) => setTimeout(done, 5));
  const ask = (path: string, body: object) =>
    shop.call<{ ajusteEstoque: { id: string } }>(ana, "POST", `/ajuste-estoque${path}`, body);
  const count = async (produtoId: string, quantidade: number) => {
    const { id: ajusteId } = (await ask("", { ajusteEstoque: {} })).ajusteEstoque;
    await ask("/produto", { ajusteId, produto: { id: produtoId, produtoId, quantidade } });
    return () => ask("/finaliza", { ajusteId });
  };
  for (const isOver of [false, true]) {
    const [typed, sold] = [`lima ${isOver}`, `limão ${isOver}`];
    product(typed, 10);
    product(sold, 10);
    await pause();
    const document = sale(`v ${isOver}`);
    moveStock(ana, document, [{ lineId: "1", produtoId: typed, quantidade: -3 }]);
    await pause();
    const finish = [await count(typed, 10), await count(sold, 7)];
    const correct = async () => effect((await save(from(typed, sold))).id);
    if (!isOver) await correct();
    for (const step of finish) await step();
    if (isOver) await correct();
    expect([stock(typed), stock(sold)]).toEqual([10, 7]);
    reverseStock(ana, document);
    expect([stock(typed), stock(sold)]).toEqual([10, 10]);
  }
});

it("an entry that was partly corrected and found missing changes nothing when it is cancelled, made again and cancelled", async () => {
  const pause = () => new Promise((done) => setTimeout(done, 5));
  const ask = (path: string, body: object) =>
    shop.call<{ ajusteEstoque: { id: string } }>(ana, "POST", `/ajuste-estoque${path}`, body);
  const document = { origem: "NFE_ENTRADA" as const, origemId: "nunca veio" };
  const lines = [
    { lineId: "1", produtoId: "cravo", quantidade: 10 },
    { lineId: "2", produtoId: "coalho", quantidade: 10, batch: { batchNumber: "C1" } },
  ];
  for (const id of ["cravo", "canela"]) ana.records(ProdutoSchema).create({ nome: id, un: "UN" }, id);
  ana.records(ProdutoSchema).create({ nome: "coalho", un: "UN", hasBatchControl: true }, "coalho");
  const [clove, cheese] = moveStock(ana, document, lines);
  const correct = (id = "", produtoId: string, estoqueId: string) => {
    for (const quantidade of [3, 5])
      correctMovements(ana, { origemId: `k ${id} ${quantidade}` }, [{ id, quantidade }], { produtoId, estoqueId });
  };
  correct(clove!.id, "canela", store);
  correct(cheese!.id, "coalho", depot);
  const there = () => [stock("cravo"), stock("canela"), stock("coalho"), stock("coalho", depot)];
  expect(there()).toEqual([2, 8, 2, 8]);
  await pause();
  for (const estoqueId of [store, depot]) {
    const { id: ajusteId } = (await ask("", { ajusteEstoque: { estoqueId } })).ajusteEstoque;
    const [batch] = ana.records(BatchSchema).list({ match: { productId: "coalho", stockId: estoqueId } });
    const goods = [{ produtoId: "coalho", batch: { id: batch!.id } }, { produtoId: "cravo" }, { produtoId: "canela" }];
    for (const one of goods) await ask("/produto", { ajusteId, produto: { ...one, quantidade: 0 } });
    await ask("/finaliza", { ajusteId });
  }
  for (let turn = 0; turn < 2; turn++) {
    await pause();
    reverseStock(ana, document);
    expect(there()).toEqual([0, 0, 0, 0]);
    await pause();
    moveStock(ana, document, lines);
    expect(there()).toEqual([0, 0, 0, 0]);
  }
});
