import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { AjusteEstoqueJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { InventarioSchema, type InventarioJson } from "#schema/inventario/inventario_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { checkInventories } from "./changedInventories.rules.ts";
import { forgetUndone, moveStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

const ask = async (path: string, body: object, verb = "POST") =>
  (await shop.call<{ inventario: InventarioJson }>(ana, verb, `/inventarios${path}`, body)).inventario;
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();

it("tells what there was at the end of a day, of variations too, at the cost of that day and today's prices", async () => {
  const products = ana.records(ProdutoSchema);
  const [, depot] = ["PADRAO", "DEPÓSITO"].map((nome) => ana.records(EstoqueSchema).create({ nome }).id);
  const add = (id: string, more: ProdutoJson = {}) =>
    products.create(
      { nome: id, un: "UN", valorUnitario: 30, precoVendaAtacado: 27, precoVendaAprazo: 31.5, ...more },
      id,
    );
  const move = (produtoId: string, quantidade: number, days: number, more = {}) =>
    // Only the gateway itself may tell of earlier days.
    moveStock(
      new Context(shop.store, { orgId: "loja" }),
      { origem: "MANUAL", origemId: crypto.randomUUID(), createdAt: daysAgo(days) },
      [{ lineId: "1", produtoId, quantidade, custoUnitario: 18.333, ...more }],
    );
  add("avental-p", { variation: { parentId: "avental", variationKey: "p" } });
  add("avental", { variations: { p: { id: "avental-p", active: true, attributes: { Tamanho: "P" } } } });
  for (const id of ["cafe", "mel", "novo"]) add(id);
  move("cafe", 12, 40);
  move("cafe", -5, 10);
  move("mel", 4, 40, { estoqueId: depot });
  move("mel", -4, 3);
  move("novo", 9, 2);
  move("avental", 6, 40, { variationProductId: "avental-p" });
  move("avental", -1, 1, { variationProductId: "avental-p" });

  const list = async (data: InventarioJson) => {
    const { id } = await ask("", { inventario: data });
    const { itens = [], ...made } = await ask(`/${id}/gerar`, {});
    return { ...made, lines: itens.map(({ produtoId, quantidade }) => `${produtoId} ${quantidade}`) };
  };
  const today = await list({});
  expect(today.lines).toEqual(["avental-p 5", "cafe 7", "novo 9"]);
  const before = await list({ data: daysAgo(20) });
  expect(before.lines).toEqual(["avental-p 6", "cafe 12", "mel 4"]);
  // 6 × 18,333 = 110,00; 12 × = 220,00; 4 × = 73,33
  expect(before).toMatchObject({ totalItens: 3, totalCusto: 403.33, totalAtacado: 594, total: 660, totalAprazo: 693 });
  expect((await list({ data: daysAgo(20), estoqueId: depot })).lines).toEqual(["mel 4"]);
  // What is still there can't be deleted; what was sold since, and is deleted now, was there all the same.
  expect(await outcome(shop.call(ana, "DELETE", "/produtos/cafe"))).toContain("ainda tem 7 UN em estoque");
  await shop.call(ana, "DELETE", "/produtos/mel");
  expect((await list({ data: daysAgo(20) })).lines).toEqual(before.lines);
  expect((await list({})).lines).toEqual(today.lines);
  move("cafe", 7, 1, { custoUnitario: 40 });
  expect([
    (await list({ data: daysAgo(20) })).totalCusto,
    (await list({ data: daysAgo(2) })).totalCusto,
    (await list({})).totalCusto,
  ]).toEqual([403.33, 403.33, 665]);
  add("falta", { precoCusto: 5 });
  move("falta", -3, 1);
  expect(await list({})).toMatchObject({ totalCusto: 665, lines: expect.arrayContaining(["falta -3"]) });

  const [shown] = (
    await shop.call<{ inventarioList: InventarioJson[] }>(ana, "POST", "/inventarios/list", { ids: [before.id] })
  ).inventarioList;
  expect([shown.itens, (await ask(`/${before.id}`, {}, "GET")).itens!.length]).toEqual([undefined, 3]);
  // Another day: the old lines would be wrong.
  expect(await ask(`/${before.id}`, { inventario: { ...shown, data: daysAgo(0) } }, "PUT")).not.toHaveProperty("itens");
  expect(await outcome(ask(`/${before.id}/email`, { email: "contador@x.example" }))).toContain("Gere a lista");
  expect(await outcome(ask("", { inventario: { data: daysAgo(-2) } }))).toContain("futuro");
  expect(await outcome(ask(`/${today.id}/email`, { email: "contador@x.example", format: "REPORT_FORMAT_XLSX" }))).toBe(
    "done",
  );
});

it("values a past day with the notes that were accepted for it later, also once more after a mistake", async () => {
  ana.records(ProdutoSchema).create({ nome: "Vinho", un: "UN" }, "vinho");
  const came = (days: number, custoUnitario: number) =>
    moveStock(
      new Context(shop.store, { orgId: "loja" }),
      { origem: "NFE_ENTRADA", origemId: `${days}`, createdAt: daysAgo(days) },
      [{ lineId: "1", produtoId: "vinho", quantidade: 10, custoUnitario }],
    );
  came(40, 10);
  came(5, 30);
  const { id: note } = ana.records(NfeSchema).create({
    ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero: 7, dataHoraEmissao: daysAgo(21) },
    produtos: [{ id: "1", produtoId: "vinho", produtoNomeNfe: "V", quantidade: 10, valorUnitario: 16, total: 160 }],
  });
  const answer = { id: note, naturezaOperacao: "Compra para revenda", entradaDataHoraAceite: daysAgo(20) };
  const valueOn = async (days: number) => {
    const { id } = await ask("", { inventario: { data: daysAgo(days) } });
    return (await ask(`/${id}/gerar`, {})).itens?.find(({ produtoId }) => produtoId === "vinho")?.totalCusto;
  };
  await shop.call(ana, "POST", "/nfe-entrada/aceitar", answer);
  expect([await valueOn(30), await valueOn(10), await valueOn(0)]).toEqual([100, 260, 560]);
  await shop.call(ana, "POST", `/nfe-entrada/${note}/desfazer-aceite`, {});
  await shop.call(ana, "POST", "/nfe-entrada/aceitar", answer);
  expect([await valueOn(30), await valueOn(10), await valueOn(0)]).toEqual([100, 260, 560]);
});

it("counts what open orders have taken only where it still lay in the house", async () => {
  ana.records(ProdutoSchema).create({ nome: "Suco", un: "UN", precoCusto: 2 }, "suco");
  moveStock(ana, { origem: "MANUAL", origemId: "suco" }, [{ lineId: "1", produtoId: "suco", quantidade: 39 }]);
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", produtos: [{ produtoId: "suco", quantidade: 24 }] },
  });
  // Guests are drinking these.
  await shop.call(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", consumptionControl: { number: 4 }, produtos: [{ produtoId: "suco", quantidade: 3 }] },
  });
  const list = async (comPedidos: boolean) => {
    const { id } = await ask("", { inventario: { comPedidos } });
    const { itens = [], totalPedidos } = await ask(`/${id}/gerar`, {});
    return [itens.find(({ produtoId }) => produtoId === "suco")?.quantidade, totalPedidos];
  };
  expect([await list(false), await list(true)]).toEqual([
    [12, 1],
    [36, 1],
  ]);
  const sold = { tipo: "nfe", situacao: "AUTORIZADA", dataHoraEmissao: new Date().toISOString() };
  const { id: nfeId } = ana.records(NfeSchema).create(sold);
  ana.records(PedidoSchema).update(pedido.id!, { ...ana.records(PedidoSchema).get(pedido.id!), nfeId });
  expect(await list(true)).toEqual([12, undefined]);
});

it("knows what a count had found by then, though it was finalised in the new year", async () => {
  for (const id of ["armacao", "lente"]) {
    ana.records(ProdutoSchema).create({ nome: id, un: "UN", precoCusto: 90 }, id);
    const earlier = { origem: "MANUAL" as const, origemId: id, createdAt: daysAgo(9) };
    moveStock(new Context(shop.store, { orgId: "loja" }), earlier, [{ lineId: "1", produtoId: id, quantidade: 10 }]);
  }
  const count = async (path: string, body: object) =>
    (await shop.call<{ ajusteEstoque: AjusteEstoqueJson }>(ana, "POST", `/ajuste-estoque${path}`, body)).ajusteEstoque;
  const { id: ajusteId } = await count("", { ajusteEstoque: { motivo: "Balanço" } });
  const add = (produtoId: string, days: number) =>
    count("/produto", { ajusteId, produto: { id: produtoId, produtoId, quantidade: 8, contadoEm: daysAgo(days) } });
  await add("armacao", 5);
  await add("lente", 2);
  moveStock(ana, { origem: "VENDA", origemId: "1" }, [{ lineId: "1", produtoId: "armacao", quantidade: -1 }]);
  await count("/finaliza", { ajusteId });
  const on = async (days: number) => {
    const { id } = await ask("", { inventario: { data: daysAgo(days) } });
    const { itens = [] } = await ask(`/${id}/gerar`, {});
    return ["armacao", "lente"].map((name) => itens.find(({ produtoId }) => produtoId === name)?.quantidade);
  };
  expect([await on(7), await on(4), await on(1), await on(0)]).toEqual([
    [10, 10],
    [8, 10],
    [8, 8],
    [7, 8],
  ]);
});

it("a list that was made before goods were entered for its day says so, until it is made again", async () => {
  const { id = "" } = await ask("", { inventario: { data: daysAgo(20) } });
  const isOutdated = async () => {
    await checkInventories(ana);
    return Boolean(ana.records(InventarioSchema).get(id).mudouEm);
  };
  const enter = (origemId: string, days: number, quantidade = 1) =>
    moveStock(ana, { origem: "MANUAL", origemId, createdAt: daysAgo(days) }, [
      { lineId: "1", produtoId: "suco", quantidade },
    ]);
  enter("accepted anew", 22);
  await ask(`/${id}/gerar`, {});
  enter("later", 19);
  // Somebody corrects the bills of a note.
  enter("accepted anew", 22, 0);
  ana.transaction(() => {
    forgetUndone(ana, { origem: "MANUAL", origemId: "accepted anew" });
    enter("accepted anew", 22);
  });
  const told = [await isOutdated()];
  enter("late note", 21);
  told.push(await isOutdated());
  await ask(`/${id}/gerar`, {});
  expect([...told, await isOutdated()]).toEqual([false, true, false]);
});
