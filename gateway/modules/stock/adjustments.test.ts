/*
 * Drives stock counts from opening to finalising against one test company and compares the
 * resulting stock, batches and serial units. Goods are usually booked straight through moveStock,
 * while the counts themselves go through the gateway's routes as a user would send them. What
 * matters in most cases is the moment: a line is measured against the balance of when it was
 * counted, and whatever moves between counting and finalising has to survive. The tests share one
 * company and its records, so product ids must not collide, and some later tests use payment
 * methods that earlier ones created. The zone module is imported for its side effects, ahead of
 * the rest, because modules are evaluated in import order.
 */
import "../../core/zone.ts";
import { setTimeout as breath } from "node:timers/promises";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  type AjusteEstoqueJson,
  type AjusteEstoqueResponseJson,
  LinhaSchema,
  type PedidosEmAbertoResponseJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { addExamples, removeExamples } from "../../core/samples/examples.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { defaultPipelines } from "../orders/shared/defaultPipelines.ts";
import { moveStock, reverseStock } from "./shared/moveStock.ts";
import { setSerialStatus } from "./shared/serials.ts";

/**
 * Both are filled once before the first test and shared by the rest. Nothing is reset in between,
 * so a record one test leaves behind is visible to those after it.
 */
let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * Unwraps the count from the answer. Whatever the gateway puts beside it, such as avisos or
 * controladosEmFalta, is lost here, so tests that need those call shop.call themselves.
 */
const ask = async (path: string, body: object, verb = "POST") =>
  (await shop.call<{ ajusteEstoque: AjusteEstoqueJson }>(ana, verb, `/ajuste-estoque${path}`, body)).ajusteEstoque;
/**
 * Reads the product anew at each call and gives the total over its stock locations, so it can be
 * compared before and after a step.
 */
const stock = (id: string) => ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal;
/**
 * The sign picks the kind of document: below zero it is a sale, otherwise a manual entry. A random
 * origemId makes each call a document of its own, so two equal calls book twice instead of being
 * taken for the same one.
 */
const move = (produtoId: string, quantidade: number, more = {}) =>
  moveStock(ana, { origem: quantidade < 0 ? "VENDA" : "MANUAL", origemId: crypto.randomUUID() }, [
    { lineId: "1", produtoId, quantidade, ...more },
  ]);
/**
 * The name doubles as the id, which lets the tests address goods by plain words. With quantity 0
 * no movement is written at all; a negative quantity is booked as a sale and leaves the product
 * below zero. The unit cost of 19 is what later gives a difference its value.
 */
const product = (id: string, quantity: number, more = {}) => {
  ana.records(ProdutoSchema).create({ nome: id, un: "UN", situacao: "ATIVO", ...more }, id);
  if (quantity) move(id, quantity, { custoUnitario: 19 });
};

it("books what was missing when it was counted, so that sales during the count stay", async () => {
  product("cafe", 40);
  const { id: ajusteId = "", estoqueNome } = await ask("", { ajusteEstoque: { motivo: "Contagem" } });
  expect(estoqueNome).toBe("PADRAO");
  // The third request repeats the second with the same line id, as a device would that got no
  // answer. It must not count again: 30 + 8 makes 38, not 46.
  for (const [id, quantidade] of [
    ["a", 30],
    ["b", 8],
    ["b", 8],
  ])
    await ask("/produto", { ajusteId, produto: { id, produtoId: "cafe", quantidade } });
  // Sold after counting, so the balance is 37 at finalising while the line still compares with 40.
  // The difference stays 38 - 40 = -2, and the stock ends at 37 - 2 = 35. Setting the stock to the
  // counted 38 would undo the sale.
  move("cafe", -3);
  const first = await ask("/finaliza", { ajusteId });
  // The value follows from the cost that product() booked: -2 units at 19 each give -38.
  expect(first).toMatchObject({
    situacao: "SITUACAO_FINALIZADO",
    valorDiferenca: -38,
    produtos: [{ quantidade: 38, saldo: 40, diferenca: -2 }],
  });
  // Finalising again returns the same result and books nothing; a second -2 would show in the next
  // line as 33.
  expect(await ask("/finaliza", { ajusteId })).toEqual(first);
  expect(stock("cafe")).toBe(35);
  expect(await outcome(ask("/produto", { ajusteId, produto: { produtoId: "cafe", quantidade: 1 } }))).toContain(
    "não muda mais",
  );
  expect(await outcome(ask(`/${ajusteId}`, {}, "DELETE"))).toContain("não pode ser excluído");
});

it("whoever finalises a count reads what a colleague has made of missing goods, and hears of it when he does it himself", async () => {
  const bruno = shop.system.users.create({ ...ana.user, name: "Bruno" }, "bruno");
  const call = (by: Context, path: string, body: object) =>
    shop.call<{ ajusteEstoque: AjusteEstoqueJson }>(by, "POST", `/ajuste-estoque${path}`, body);
  // Two rounds with the same steps, first finalised by the user who counted first, then by the
  // colleague. Each round has its own product and its own count, named after the finaliser, so the
  // quantities don't mix.
  for (const finaliser of [ana, shop.as(bruno.id!)]) {
    const vinho = `vinho ${finaliser.user.name}`;
    product(vinho, 10);
    const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
    const count = { ajusteId, produto: { produtoId: vinho, quantidade: 5 } };
    // Keeps the state of the count as it was after the first 5, before the colleague adds his. It
    // serves below as the outdated view of somebody who has not seen the second count.
    const { ajusteEstoque: shown } = await call(ana, "/produto", count);
    await breath(5);
    const { ajusteEstoque } = await call(shop.as("bruno"), "/produto", count);
    // Neither request carries a line id, so the second 5 is added to the first and gives 10.
    // Because another person did it, the line names both and a recontagem records the step from 5
    // to 10.
    expect(ajusteEstoque).toMatchObject({
      produtos: [{ quantidade: 10, usuarioNome: `${ana.user.name}, Bruno` }],
      recontagens: [{ contadorNome: ana.user.name, quantidade: 5, usuarioNome: "Bruno", novaQuantidade: 10 }],
    });
    // The caller sends along what was on the screen. If that differs from the present state,
    // finalising is refused, and only the state that includes the colleague's count gets through.
    expect(await outcome(call(finaliser, "/finaliza", { ajusteId, shown }))).toContain("CHANGED_MEANWHILE");
    await call(finaliser, "/finaliza", { ajusteId, shown: ajusteEstoque });
  }
  // Just one message after two rounds: it comes from the round that Bruno finalised. Finalising a
  // count herself sends her nothing.
  expect(inboxOf(ana, ana.user.id!).map(({ title }) => title)).toEqual([
    expect.stringContaining("Bruno finalizou o ajuste nº"),
  ]);
});

it("what is put together at the sale is neither counted nor entered by hand: its stock is that of its parts", async () => {
  product("granel", 10);
  // One sack takes 15 of the loose goods and only 10 are there. The sack has no stock of its own,
  // so the refusals below must come on each of three ways in: the count, the product form and the
  // manual entry.
  product("saco", 0, { composto: true, composicao: [{ id: "1", itemId: "granel", quantidade: 15 }] });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  expect(await outcome(ask("/produto", { ajusteId, produto: { produtoId: "saco", quantidade: 1 } }))).toContain(
    "montado na venda",
  );
  const counted = { ajusteEstoque: [{ produtoId: "saco", quantidade: 1 }] };
  expect(await outcome(shop.call(ana, "POST", "/produtos/ajusta-estoque", counted))).toContain("montado na venda");
  const entry = { type: "INPUT", produtos: [{ produtoId: "saco", quantidade: 1 }] };
  expect(await outcome(shop.call(ana, "POST", "/stock-movement", { stockMovement: entry }))).toContain(
    "montado na venda",
  );

  // It was sold by a recipe before, without having been made.
  product("avulso", -3, { composto: true, composicao: [{ id: "1", itemId: "granel", quantidade: 1 }] });
  // Counting zero is accepted here although the product is put together at the sale, because its
  // own balance is -3. The difference is 0 - (-3) = +3, which clears the debt.
  await ask("/produto", { ajusteId, produto: { produtoId: "avulso", quantidade: 0 } });
  await ask("/finaliza", { ajusteId });
  expect(stock("avulso")).toBe(0);
});

it("a category brings what is still to count; 0 is a count, and a blank none", async () => {
  const categoriaId = ana.records(CategoriaSchema).create({ nome: "Doces" }).id;
  // The entry of the other location stands first on purpose of the check below: the line must show
  // B-2, the place within PADRAO where the count is held, and not simply the first one in the
  // list.
  for (const id of ["goiabada", "rapadura"])
    product(id, 10, {
      categoriaId,
      localizacoes: [
        { estoqueNome: "Outra loja", localizacao: "Z-9" },
        { estoqueNome: "PADRAO", localizacao: "B-2" },
      ],
    });
  // Made by a recipe it lies on the shelf; put together at the sale it doesn't.
  product("geleia", 10, { categoriaId, composto: true, composicaoFixa: true });
  // Composed without composicaoFixa, so it is put together at the sale and gets no line.
  product("cesta", 0, { categoriaId, composto: true });
  // Sold no more: what is left of it is counted all the same.
  product("rosca", 4, { categoriaId, situacao: "INATIVO" });
  // Inactive with nothing left, unlike rosca, which is inactive too but still has 4. Only the one
  // with stock is brought into the count.
  product("broa", 0, { categoriaId, situacao: "INATIVO" });
  const within = ana.records(CategoriaSchema).create({ nome: "Compotas", parentId: categoriaId }).id;
  // Filed under a child category, and brought along when the parent is asked for.
  product("suspiro", 3, { categoriaId: within });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  // Asking twice must change nothing. The five lines are goiabada, rapadura, geleia, rosca and
  // suspiro, and the category is listed once.
  for (let i = 0; i < 2; i++) await ask("/categoria", { ajusteId, categoria: { categoriaId } });
  const { produtos = [], categorias } = await ask(`/${ajusteId}`, {}, "GET");
  expect([produtos.length, categorias!.length]).toEqual([5, 1]);
  expect(produtos.find(({ produtoId }) => produtoId === "rapadura")).toMatchObject({ localizacao: "B-2" });
  const set = (index: number, quantidade?: number) =>
    ask("/produto", { ajusteId, itemId: produtos[index].id, produto: { quantidade } }, "PUT");
  // A zero is a real count: 0 against 10 books -10. That differs from leaving the quantity out,
  // which takes the line out of the counted ones.
  await set(0, 0);
  await set(1, 4);
  // Counted again after a sale: the new count knows the new balance.
  move(produtos[1].produtoId!, -3);
  // The sale has brought the balance from 10 to 7. Recounting 7 compares with that 7 and gives no
  // difference; against the old 10 it would book -3 on top of the sale and leave 4.
  await set(1, 7);
  await set(2, 4);
  // Sending the line without a quantity withdraws the 4 entered just before. Two of five lines
  // remain counted, and finalising leaves the third product at 10.
  expect(await set(2)).toMatchObject({ totalContados: 2, totalProdutos: 5 });
  await ask("/finaliza", { ajusteId });
  expect(produtos.map(({ produtoId }) => stock(produtoId!))).toEqual([0, 7, 10, 4, 3]);
});

it("a size that was taken out of its product is counted as long as some of it is there, and stands in its history", async () => {
  const categoriaId = ana.records(CategoriaSchema).create({ nome: "Meias" }).id;
  const size = (Tamanho: string) => ({ attributes: { Tamanho }, quantity: 5 });
  const save = async (produto: ProdutoJson, id = "") =>
    (await shop.call<{ produto: ProdutoJson }>(ana, id ? "PUT" : "POST", "/produtos", { id, produto })).produto;
  const socks = await save({ nome: "Meia", categoriaId, variations: { p: size("P"), g: size("G") } });
  // The first size is kept and the second dropped by the next save, which sends only the kept one.
  // The dropped size still has its 5 units, so the category must bring a line for it as well.
  const [kept, gone] = Object.values(socks.variations!);
  await save({ ...socks, variations: { kept: kept! } }, socks.id);
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/categoria", { ajusteId, categoria: { categoriaId } });
  const { produtos = [] } = await ask(`/${ajusteId}`, {}, "GET");
  expect(produtos.map(({ variationProductId }) => variationProductId)).toEqual([kept!.id, gone!.id]);
  // The request names the parent product and the kept size, not the dropped one. Its movement is
  // still in the answer, found through the parent.
  const { movimentoList } = await shop.call<{ movimentoList: MovimentoEstoqueJson[] }>(
    ana,
    "POST",
    "/produtos/get-movimento-estoque",
    { produtoIds: [socks.id, kept!.id] },
  );
  expect(new Set(movimentoList.map(({ produtoId }) => produtoId))).toEqual(new Set([kept!.id, gone!.id]));
});

it("who says what he knows gets only what changed since, until a line goes", async () => {
  for (const id of ["arroz", "feijao", "fuba"]) product(id, 10);
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  // A fresh line id for each scan makes repeated scans of one product add up: two scans of arroz
  // give 3 + 3 = 6. The optional revisao tells the gateway which state the caller already has.
  const scan = (produtoId: string, revisao?: number) =>
    ask("/produto", { ajusteId, produto: { id: crypto.randomUUID(), produtoId, quantidade: 3 }, revisao });
  await scan("arroz");
  const { revisao } = await scan("feijao");
  await scan("fuba", revisao);
  // The caller knew the state after feijao, so the answer carries arroz, which has changed again,
  // and fuba, which is new. The totals still cover all three lines, since they describe the count
  // and not the answer.
  expect(await scan("arroz", revisao)).toMatchObject({
    totalProdutos: 3,
    totalContados: 3,
    produtos: [{ produtoId: "arroz", quantidade: 6 }, { produtoId: "fuba" }],
  });
  const { produtos = [] } = await ask(`/${ajusteId}`, {}, "GET");
  await ask(`/produto/${ajusteId}/${produtos[0].id}`, {}, "DELETE");
  // A list of changes can't show that a line has disappeared. After the deletion the same revisao
  // therefore yields every remaining line, feijao included, although nothing happened to it since.
  expect((await scan("fuba", revisao)).produtos).toMatchObject([
    { produtoId: "feijao" },
    { produtoId: "fuba", quantidade: 6 },
  ]);
});

it("an example that the company has counted stays", async () => {
  const made: string[] = [];
  const fill = (context: Context) =>
    ["sal", "tempero"].forEach((nome) =>
      made.push(context.records(ProdutoSchema).create({ nome, un: "UN", situacao: "ATIVO" }).id!),
    );
  // The products are created through addExamples so that removeExamples knows them as examples,
  // and their ids are collected in made because the records choose them.
  addExamples(ana, [{ default: fill }], "small");
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { id: "s1", produtoId: made[0], quantidade: 3 } });
  // Removed while the count is still open: tempero goes, and sal stays because a line refers to
  // it. Otherwise finalising would have no product on which to book the 3 that were found.
  expect(removeExamples(ana)).toEqual({ removed: 1, kept: 1 });
  await ask("/finaliza", { ajusteId });
  expect(stock(made[0])).toBe(3);
});

it("a count of an earlier moment compares with the balance of then", async () => {
  product("diesel", 100);
  const contadoEm = new Date().toISOString();
  // Puts the sale on a later millisecond than contadoEm. With equal times it would not be clear
  // whether the 30 were gone before or after the count.
  await new Promise((done) => setTimeout(done, 5));
  move("diesel", -30);
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { produtoId: "diesel", quantidade: 98, contadoEm } });
  await ask("/finaliza", { ajusteId });
  // The balance at contadoEm was 100, so 98 means -2. Applied to the present 70 that gives 68;
  // compared with 70 it would have been a surplus of 28.
  expect(stock("diesel")).toBe(68);

  // Of a batch as well, and where only the number is mended that was typed for that moment.
  product("nata", 0, { hasBatchControl: true });
  move("nata", 9, { batch: { batchNumber: "N1" } });
  const [batch] = ana.records(BatchSchema).list({ match: { productId: "nata" } });
  const { id = "" } = await ask("", { ajusteEstoque: {} });
  const produto = { id: "n", produtoId: "nata", quantidade: 80, batch: { id: batch!.id } };
  const [line] = (await ask("/produto", { ajusteId: id, produto })).produtos!;
  await new Promise((done) => setTimeout(done, 5));
  move("nata", -3);
  // Corrects the typing error of 80 to 8 while passing on the line's own moment. At that time the
  // batch held 9, so the difference is -1, and 6 after the sale becomes 5. Without contadoEm the
  // new number would count as of now, against 6.
  const mended = { quantidade: 8, contadoEm: line!.contadoEm };
  expect(await ask("/produto", { ajusteId: id, itemId: "n", produto: mended }, "PUT")).toMatchObject({
    produtos: [{ saldo: 9, diferenca: -1 }],
  });
  await ask("/finaliza", { ajusteId: id });
  expect(stock("nata")).toBe(5);
});

it("units that a count misses are lost, and those sold meanwhile are not", async () => {
  product("moedor", 0, { hasSerialControl: true });
  move("moedor", 4, { serial: { serialNumbers: ["M1", "M2", "M3", "M4"] } });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await new Promise((done) => setTimeout(done, 5));
  await ask("/produto", {
    ajusteId,
    produto: { id: "a", produtoId: "moedor", quantidade: 2, serial: { serialNumbers: ["M1", "M2"] } },
  });
  // M2 appears in both lines and is one unit all the same; M9 was never booked in and counts as
  // found. The count thus knows M1, M2 and M9, and misses M3 and M4.
  await ask("/produto", {
    ajusteId,
    produto: { id: "b", produtoId: "moedor", quantidade: 2, serial: { serialNumbers: ["M2", "M9"] } },
  });
  await new Promise((done) => setTimeout(done, 5));
  move("moedor", -1, { serial: { serialNumbers: ["M1"] } });
  await ask("/finaliza", { ajusteId });
  // Lists the units of the whole company without a filter, which works because no earlier test
  // creates any. Cutting 14 characters removes the prefix SERIAL_STATUS_.
  const states = ana
    .records(SerialSchema)
    .list({ orderBy: [{ fieldName: "serialNumber" }] })
    .map(({ serialNumber, status }) => `${serialNumber} ${status!.slice(14)}`);
  expect(states).toEqual(["M1 SOLD", "M2 AVAILABLE", "M3 LOST", "M4 LOST", "M9 AVAILABLE"]);
  // From 4 units one is sold, two are lost and one is found: 4 - 1 - 2 + 1 = 2. M1 was counted
  // before it was sold, and finalising must not bring it back.
  expect(stock("moedor")).toBe(2);
});

it("goods from before the batches are counted beside them", async () => {
  const categoriaId = ana.records(CategoriaSchema).create({ nome: "Laticínios" }).id;
  product("requeijao", 5, { categoriaId });
  // Batch control is switched on only after 5 units were booked, so those belong to no batch. The
  // next 8 come with one, and the product holds both kinds.
  ana
    .records(ProdutoSchema)
    .update("requeijao", { ...ana.records(ProdutoSchema).get("requeijao"), hasBatchControl: true });
  move("requeijao", 8, { batch: { batchNumber: "R1" } });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  const { produtos = [] } = await ask("/categoria", { ajusteId, categoria: { categoriaId } });
  expect(produtos.map(({ batch, saldo }) => [batch?.batchNumber, saldo])).toEqual([
    ["R1", 8],
    [undefined, 5],
  ]);
  // Quantities in the order of the lines: all 8 of R1 are there, and 3 of the 5 without a batch.
  // The missing 2 must not be taken from R1, hence a total of 11 and still 8 in the batch.
  for (const [index, quantidade] of [8, 3].entries())
    await ask("/produto", { ajusteId, itemId: produtos[index].id, produto: { quantidade } }, "PUT");
  await ask("/finaliza", { ajusteId });
  expect([stock("requeijao"), ana.records(BatchSchema).first({ match: { batchNumber: "R1" } })!.quantity]).toEqual([
    11, 8,
  ]);
});

it("who finishes a count reads which controlled medicines somebody has to report as lost", async () => {
  product("clonazepam", 0, { hasBatchControl: true, classeTerapeutica: 2 });
  move("clonazepam", 5, { batch: { batchNumber: "C7" } });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  const batch = { id: ana.records(BatchSchema).first({ match: { batchNumber: "C7" } })!.id };
  await ask("/produto", { ajusteId, produto: { produtoId: "clonazepam", quantidade: 3, batch } });
  // Called directly because the list of missing medicines stands beside the count in the answer,
  // where ask would drop it. Counting 3 of 5 leaves 2 to report, named with their batch.
  const done = await shop.call<AjusteEstoqueResponseJson>(ana, "POST", "/ajuste-estoque/finaliza", { ajusteId });
  expect(done.controladosEmFalta).toEqual(["2 de clonazepam, lote C7"]);
});

it("a counted batch brings the others of its product, which nobody has counted yet", async () => {
  product("xarope", 0, { hasBatchControl: true });
  for (const batchNumber of ["X1", "X2", "X3"]) move("xarope", 5, { batch: { batchNumber } });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  // Only two of three batches are sent. The third gets a line with its balance but without a
  // quantity, so whoever counts sees that it is open; it doesn't add to totalContados.
  for (const batchNumber of ["X1", "X2"]) {
    const batch = { id: ana.records(BatchSchema).first({ match: { batchNumber } })!.id, batchNumber };
    await ask("/produto", { ajusteId, produto: { id: batchNumber, produtoId: "xarope", quantidade: 5, batch } });
  }
  const { produtos = [], totalContados } = await ask(`/${ajusteId}`, {}, "GET");
  expect(produtos.map(({ batch, quantidade, saldo }) => [batch?.batchNumber, quantidade, saldo])).toEqual([
    ["X1", 5, 5],
    ["X2", 5, 5],
    ["X3", undefined, 5],
  ]);
  expect(totalContados).toBe(2);
});

it("what was sold without a batch is settled when the batch is counted", async () => {
  product("creme", 0, { hasBatchControl: true });
  move("creme", -8);
  // An empty batch in the location where the product's debt lies. That location exists only
  // because the sale above has been booked, so the order of the two matters.
  const batch = ana.records(BatchSchema).create({
    productId: "creme",
    stockId: ana.records(ProdutoSchema).get("creme").estoquesList![0].estoqueId,
    batchNumber: "C1",
    quantity: 0,
  });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  const line = { id: "c1", produtoId: "creme", quantidade: 10, batch: { id: batch.id, batchNumber: "C1" } };
  // Sent twice with the same line id to show that a repeat leaves the figures alone. The batch
  // goes from 0 to 10, and the -8 sold without a batch is raised by 8, so the total is -8 + 10 + 8
  // = 10. The fallback to 0 is needed as protobuf's JSON may leave out zero values.
  for (let i = 0; i < 2; i++) {
    const { produtos = [] } = await ask("/produto", { ajusteId, produto: line });
    expect(produtos.map(({ saldo, diferenca }) => [saldo ?? 0, diferenca])).toEqual([
      [0, 10],
      [-8, 8],
    ]);
  }
  await ask("/finaliza", { ajusteId });
  expect([stock("creme"), ana.records(BatchSchema).get(batch.id!).quantity]).toEqual([10, 10]);
});

/** What follows has another time than what was before. */
const pause = () => new Promise((done) => setTimeout(done, 5));

it("a unit that a count misses and a customer takes afterwards is not gone twice, nor found twice when it came in later", async () => {
  product("balanca", 0, { hasSerialControl: true });
  move("balanca", 3, { serial: { serialNumbers: ["B1", "B2", "B3"] } });
  move("balanca", -1, { serial: { serialNumbers: ["B3"] } });
  await pause();
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  // B3 stands on the shelf again, and its return is written later. B2 stands somewhere else, and is sold from there.
  await ask("/produto", {
    ajusteId,
    produto: { id: "a", produtoId: "balanca", quantidade: 2, serial: { serialNumbers: ["B1", "B3"] } },
  });
  // From here on things happen after the count. The return of B3 and the sale of B2 must be seen
  // as later than the counted line, or the test would describe another case.
  await pause();
  move("balanca", 1, { serial: { serialNumbers: ["B3"] } });
  move("balanca", -1, { serial: { serialNumbers: ["B2"] } });
  await ask("/finaliza", { ajusteId });
  const available = ana
    .records(SerialSchema)
    .list({ match: { productId: "balanca", status: "SERIAL_STATUS_AVAILABLE" } });
  // Booked are 3 - 1 + 1 - 1 = 2, which is already right. Booking B3 as found would make it 3, and
  // booking B2 as lost would take it away a second time after its sale.
  expect([stock("balanca"), available.map(({ serialNumber }) => serialNumber).sort()]).toEqual([2, ["B1", "B3"]]);
});

it("takes a unit that is counted in another location along, and never has it twice", async () => {
  const window = ana.records(EstoqueSchema).create({ nome: "VITRINE", situacao: "ESTOQUE_SITUACAO_ATIVO" }).id!;
  product("celular", 0, { hasSerialControl: true });
  move("celular", 3, { serial: { serialNumbers: ["C1", "C2", "C3"] } });
  // The count is held in the display window, while the three units are booked in PADRAO. Finding
  // C1 and C2 there means that they have moved, not that two more exist.
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: { motivo: "Vitrine", estoqueId: window } });
  await ask("/produto", {
    ajusteId,
    produto: { id: "a", produtoId: "celular", quantidade: 2, serial: { serialNumbers: ["C1", "C2"] } },
  });
  await pause();
  // Sold from where it was booked, before the count was finished.
  move("celular", -1, { serial: { serialNumbers: ["C2"] } });
  await ask("/finaliza", { ajusteId });
  const { estoquesList = [], quantidadeEstoqueTotal } = ana.records(ProdutoSchema).get("celular");
  const available = ana
    .records(SerialSchema)
    .list({ match: { productId: "celular", status: "SERIAL_STATUS_AVAILABLE" } });
  // C1 changes its location, C2 stays sold, and C3 stays in PADRAO, because a count of the window
  // says nothing about what lies elsewhere. One unit in each place makes 2 in total.
  expect([
    quantidadeEstoqueTotal,
    Object.fromEntries(estoquesList.map(({ estoqueNome, quantidade }) => [estoqueNome, quantidade])),
  ]).toEqual([2, { PADRAO: 1, VITRINE: 1 }]);
  expect(Object.fromEntries(available.map(({ serialNumber, stockName }) => [serialNumber, stockName]))).toEqual({
    C1: "VITRINE",
    C3: "PADRAO",
  });
});

it("a unit that was set apart does not come on sale because a count finds it", async () => {
  product("projetor", 0, { hasSerialControl: true });
  move("projetor", 3, { serial: { serialNumbers: ["J1", "J2", "J3"] } });
  // Reads the records again at each call, so the final check sees the states after finalising and
  // not those of the beginning.
  const units = () => ana.records(SerialSchema).list({ match: { productId: "projetor" } });
  const idOf = (number: string) => units().find(({ serialNumber }) => serialNumber === number)!.id!;
  setSerialStatus(ana, [idOf("J1")], "SERIAL_STATUS_BLOCKED");
  // J2 leaves the stock by a sale and is marked as damaged afterwards. It is therefore not among
  // the 2 in stock, unlike J1, which is blocked but still there.
  move("projetor", -1, { serial: { serialNumbers: ["J2"] } });
  setSerialStatus(ana, [idOf("J2")], "SERIAL_STATUS_DAMAGED");
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  const count = (...serialNumbers: string[]) =>
    ask("/produto", {
      ajusteId,
      produto: { produtoId: "projetor", quantidade: serialNumbers.length, serial: { serialNumbers } },
    });
  // One unit that may not be counted makes the request fail. The next request leaves J2 out and is
  // accepted, and finalising then changes neither the quantity nor the states.
  expect(await outcome(count("J1", "J2", "J3"))).toContain("J2 está danificada");
  await count("J1", "J3");
  await ask("/finaliza", { ajusteId });
  expect(stock("projetor")).toBe(2);
  expect(Object.fromEntries(units().map(({ serialNumber, status }) => [serialNumber, status!.slice(14)]))).toEqual({
    J1: "BLOCKED",
    J2: "DAMAGED",
    J3: "AVAILABLE",
  });
});

it("a large count lets others go on, and one product that can't be booked does not hold up the rest", async () => {
  const ids = ["uva", "kiwi", "figo"];
  for (const id of ids) product(id, 10);
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  for (const id of ids)
    await ask("/produto", { ajusteId, produto: { id: `linha-${id}`, produtoId: id, quantidade: 8 } });
  const lines = ana.records(LinhaSchema);
  const broken = lines.get(`${ajusteId}/linha-kiwi`);
  // A stored line is keyed by the count's id and the line's own. Pointing it at a product that
  // doesn't exist makes exactly this line fail, while its neighbours stay good.
  lines.update(`${ajusteId}/linha-kiwi`, { ...broken, produto: { ...broken.produto, produtoId: "gone" } });
  // Each product is a piece of its own.
  let now = 0;
  // Each look at the clock finds a second gone, so work that is cut into slices of time gives way
  // after each product. That opens the gaps in which the next two calls get their turn.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  // Deliberately not awaited: the attempt to count more and the sale of figo have to fall into the
  // running work. The count is already closed to changes by then, though not finished.
  const work = shop.call<AjusteEstoqueResponseJson>(ana, "POST", "/ajuste-estoque/finaliza", { ajusteId });
  expect(await outcome(ask("/produto", { ajusteId, produto: { produtoId: "uva", quantidade: 1 } }))).toContain(
    "não muda mais",
  );
  move("figo", -1);
  const { ajusteEstoque, avisos } = await work;
  clock.mockRestore();
  expect(avisos).toEqual(["kiwi: O produto não está mais no cadastro."]);
  expect(ajusteEstoque).toMatchObject({ situacao: "SITUACAO_FINALIZADO", totalContados: 2, totalProdutos: 3 });
  // Uva is booked from 10 to 8, and kiwi keeps its 10 since its line could not be booked. Figo
  // loses 1 to the sale and 2 to the count, whichever comes first, and ends at 7.
  expect(ids.map(stock)).toEqual([8, 10, 7]);
});

it("two counts of the same goods correct the stock once", async () => {
  const pause = () => new Promise((done) => setTimeout(done, 3));
  const open = async (motivo: string) => (await ask("", { ajusteEstoque: { motivo } })).id!;
  const count = async (ajusteId: string, produtoId: string, quantidade: number) => {
    // Gives each count a moment of its own, since which one is later decides what is booked.
    await pause();
    return ask("/produto", { ajusteId, produto: { id: crypto.randomUUID(), produtoId, quantidade } });
  };
  const differences = async (ajusteId: string) =>
    (await ask(`/${ajusteId}`, {}, "GET")).produtos!.map(({ diferenca = 0 }) => diferenca);
  // For vela both counts find 8 of 10, then one is sold. The first books -2 and leaves 7, and the
  // second has nothing to add. For fosforo the second found 7, one less than the first, so it
  // books just that -1 and 7 becomes 6.
  for (const [id, first, second, after] of [
    ["vela", 8, 8, 7],
    // What is missing since the first count is booked by the second, whichever is finalised first.
    ["fosforo", 8, 7, 6],
  ] as const) {
    product(id, 10);
    const [ana1, bia] = [await open("Ana"), await open("Bia")];
    await count(ana1, id, first);
    await count(bia, id, second);
    move(id, -1);
    await ask("/finaliza", { ajusteId: ana1 });
    expect(await differences(bia)).toEqual([second - first]);
    await ask("/finaliza", { ajusteId: bia });
    expect(stock(id)).toBe(after);
  }
  // The one that was made first is finalised last: it knows less than what is booked, until somebody counts again.
  product("isqueiro", 10);
  // The newer count books 9 - 10 = -1. The older 8 was taken before that and is overtaken: its
  // line names the count that came later, and its difference falls to 0 instead of taking another
  // unit.
  const [older, newer] = [await open("Ana"), await open("Bia")];
  await count(older, "isqueiro", 8);
  await count(newer, "isqueiro", 9);
  const { numero } = await ask("/finaliza", { ajusteId: newer });
  expect((await ask(`/${older}`, {}, "GET")).produtos).toMatchObject([
    { quantidade: 8, contadoDepois: `Ajuste nº ${numero}` },
  ]);
  expect(await differences(older)).toEqual([0]);
  // Counting again adds 2 to the earlier 8 and renews the moment, so 10 now compares with the
  // balance of 9. The line is valid again and books +1.
  const recounted = await count(older, "isqueiro", 2);
  expect(recounted.produtos).toMatchObject([{ quantidade: 10, saldo: 9, diferenca: 1 }]);
  await ask("/finaliza", { ajusteId: older });
  expect(stock("isqueiro")).toBe(10);
  // The product's own form books at once what somebody has counted.
  const form = await open("Ana");
  await count(form, "isqueiro", 8);
  await pause();
  const { estoquesList = [] } = ana.records(ProdutoSchema).get("isqueiro");
  // Here the quantity is a change and not a count: -2 brings 10 to 8 at once. The open count also
  // found 8 before that, so booking its own -2 as well would leave 6.
  const request = { estoqueId: estoquesList[0].estoqueId, ajusteEstoque: [{ produtoId: "isqueiro", quantidade: -2 }] };
  await shop.call(ana, "POST", "/produtos/ajusta-estoque", request);
  expect((await ask(`/${form}`, {}, "GET")).produtos).toMatchObject([
    { contadoDepois: "cadastro do produto", saldo: 8 },
  ]);
  await ask("/finaliza", { ajusteId: form });
  expect(stock("isqueiro")).toBe(8);
});

it("batches and units that two counts miss are missing once", async () => {
  product("iogurte", 0, { hasBatchControl: true });
  move("iogurte", 10, { batch: { batchNumber: "I1" } });
  product("furadeira", 0, { hasSerialControl: true });
  move("furadeira", 3, { serial: { serialNumbers: ["F1", "F2", "F3"] } });
  const batch = ana.records(BatchSchema).first({ match: { batchNumber: "I1" } })!;
  const counts = [await ask("", { ajusteEstoque: {} }), await ask("", { ajusteEstoque: {} })].map(({ id }) => id!);
  // Both counts use the same line ids, which is fine because a line belongs to its count. Each
  // finds 8 of 10 and misses unit F3.
  for (const ajusteId of counts) {
    await new Promise((done) => setTimeout(done, 3));
    await ask("/produto", {
      ajusteId,
      produto: { id: "i", produtoId: "iogurte", quantidade: 8, batch: { id: batch.id, batchNumber: "I1" } },
    });
    await ask("/produto", {
      ajusteId,
      produto: { id: "f", produtoId: "furadeira", quantidade: 2, serial: { serialNumbers: ["F1", "F2"] } },
    });
  }
  await new Promise((done) => setTimeout(done, 3));
  // Finalised at the same time, so neither can rely on the other being done. If each booked its
  // own shortage, the yoghurt would fall to 6 and the drills to 1.
  await Promise.all(counts.map((ajusteId) => ask("/finaliza", { ajusteId })));
  expect([stock("iogurte"), ana.records(BatchSchema).get(batch.id!).quantity, stock("furadeira")]).toEqual([8, 8, 2]);
});

it("an entry that was typed by mistake is missing once, whether it is cancelled before or after the count", async () => {
  product("cevada", 40);
  const entry = { origem: "MANUAL" as const, origemId: "typed twice" };
  moveStock(ana, entry, [{ lineId: "1", produtoId: "cevada", quantidade: 10 }]);
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { id: "m", produtoId: "cevada", quantidade: 39 } });
  reverseStock(ana, entry);
  // While 39 were counted, 50 were booked. Cancelling the entry takes its 10 out, and the line's
  // balance follows to 40, leaving -1. Keeping the old difference of -11 would take the same 10
  // twice and end at 29.
  expect(await ask("/finaliza", { ajusteId })).toMatchObject({ produtos: [{ saldo: 40, diferenca: -1 }] });
  expect(stock("cevada")).toBe(39);
});

it("a mistake that a count has corrected is not taken out again, and another finding of the count stays", async () => {
  // Counts at once but returns the finalising as a function, so that a test can put a cancellation
  // between the two or run them back to back.
  const finish = async (produto: object) => {
    const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
    await ask("/produto", { ajusteId, produto });
    return () => ask("/finaliza", { ajusteId });
  };
  // Books a manual entry and returns the function that cancels it. The document is kept in the
  // closure because reversing needs the same origin and id.
  const typed = (produtoId: string, quantidade: number, more = {}) => {
    const document = { origem: "MANUAL" as const, origemId: crypto.randomUUID() };
    moveStock(ana, document, [{ lineId: "1", produtoId, quantidade, ...more }]);
    return () => reverseStock(ana, document);
  };
  // What there was, what was typed by mistake, what the count has found, and what there is once the mistake is cancelled.
  for (const [id, held, mistake, found, left] of [
    ["farelo", 40, 10, 40, 40],
    ["palha", 0, 10, 0, 0],
    ["feno", 40, -10, 40, 40],
    ["milho", 40, 100, 50, 40],
    ["sorgo", 40, 10, 47, 37],
  ] as const) {
    product(id, held);
    const cancel = typed(id, mistake);
    await (
      await finish({ produtoId: id, quantidade: found })
    )();
    cancel();
    expect([id, stock(id)]).toEqual([id, left]);
  }

  product("queijo", 0, { hasBatchControl: true });
  move("queijo", 20, { batch: { batchNumber: "Q1" } });
  const cancel = typed("queijo", 10, { batch: { batchNumber: "Q2" } });
  const [batch] = ana.records(BatchSchema).list({ match: { productId: "queijo", batchNumber: "Q2" } });
  const finalise = await finish({ produtoId: "queijo", quantidade: 0, batch: { id: batch!.id } });
  // Cancelled between counting and finalising, so batch Q2 is already empty when the zero is
  // booked. Taking its 10 out again would reduce the 20 to 10.
  cancel();
  await finalise();
  expect(stock("queijo")).toBe(20);

  // One count has corrected the first mistake; an open one knows the second.
  product("soja", 10);
  const first = typed("soja", 14);
  await (
    await finish({ produtoId: "soja", quantidade: 10 })
  )();
  const second = typed("soja", 18);
  const again = await finish({ produtoId: "soja", quantidade: 10 });
  // The first mistake of 14 was already removed by the finished count, so cancelling it changes
  // nothing. The second takes its 18 back out, 28 to 10, and the open count then finds no
  // difference. Each cancellation must be matched with the count that corrected it.
  for (const cancelled of [first, second]) cancelled();
  await again();
  expect(stock("soja")).toBe(10);

  // A note that is accepted anew brings what the count has missed of it no second time.
  product("aveia", 0);
  const note = { origem: "NFE_ENTRADA" as const, origemId: "aveia" };
  // The same origin and id at each acceptance let the note be recognised. The count has found none
  // of its 2 units, so neither undoing it nor accepting it anew may move the stock from 0.
  const accept = () => moveStock(ana, note, [{ lineId: "1", produtoId: "aveia", quantidade: 2 }]);
  accept();
  await (
    await finish({ produtoId: "aveia", quantidade: 0 })
  )();
  reverseStock(ana, note);
  expect(stock("aveia")).toBe(0);
  accept();
  expect(stock("aveia")).toBe(0);

  // A sale that changes while its goods are counted was no mistake.
  product("ovo", 40);
  const sale = { origem: "VENDA" as const, origemId: "ovo" };
  moveStock(ana, sale, [{ lineId: "1", produtoId: "ovo", quantidade: -3 }]);
  const count = await finish({ produtoId: "ovo", quantidade: 38 });
  // A changed sale is reversed and booked again under the same document. At counting 37 were
  // booked and 38 found, which is +1. That finding holds although the sale grows to 4: 36 + 1 =
  // 37.
  reverseStock(ana, sale);
  moveStock(ana, sale, [{ lineId: "1", produtoId: "ovo", quantidade: -4 }]);
  await count();
  expect(stock("ovo")).toBe(37);
});

it("numbers from paper correct nothing that was corrected since", async () => {
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const evening = daysAgo(1);
  const count = async (quantidade: number, more: object = {}) => {
    const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
    await ask("/produto", { ajusteId, produto: { produtoId: "taca", quantidade, ...more } });
    const { produtos } = await ask("/finaliza", { ajusteId });
    // Returns the mark of a later correction together with the stock. An empty first value means
    // that the count was taken into account.
    return [produtos![0]!.contadoDepois ?? "", stock("taca")];
  };
  // Ten should have been there in the evening, and three are sold today.
  product("taca", 0);
  const entry = { origem: "MANUAL", origemId: "taca", createdAt: daysAgo(3) } as const;
  // Only the gateway itself may tell of earlier days.
  moveStock(new Context(shop.store, { orgId: "loja" }), entry, [{ lineId: "1", produtoId: "taca", quantidade: 10 }]);
  move("taca", -3);
  // In the evening 10 were booked, so 9 means -1, and the 7 left after today's sale become 6. The
  // next count, taken now, sets 5. The third again speaks of the evening, but a count has
  // corrected the goods since, so it is marked as overtaken and books nothing.
  expect(await count(9, { contadoEm: evening })).toEqual(["", 6]);
  expect(await count(5)).toEqual(["", 5]);
  expect(await count(8, { contadoEm: evening })).toEqual([expect.stringMatching(/^Ajuste nº /), 5]);
});

it("asks whoever counts whether the goods of open orders still lay there", async () => {
  const order = async (produtoId: string, quantidade: number) => {
    const body = { pedido: { tipo: "ped", produtos: [{ produtoId, quantidade }] } };
    return (await shop.call<{ pedido: { id: string } }>(ana, "POST", "/pedidos", body)).pedido.id;
  };
  product("pao", 149);
  product("bolo", 10);
  // The bread is fetched tomorrow; the cake was handed over without a word to the system.
  const [bread, cake] = [await order("pao", 30), await order("bolo", 2)];
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { produtoId: "pao", quantidade: 148 } });
  await ask("/produto", { ajusteId, produto: { produtoId: "bolo", quantidade: 8 } });
  const open = () =>
    shop.call<PedidosEmAbertoResponseJson>(ana, "POST", "/ajuste-estoque/pedidos-em-aberto", { ajusteId });
  // The gateway's guess is drawn from the counted figures: 148 loaves against a balance of 119
  // suggest that the ordered 30 still lie there. The cake has 8 against 8, so its 2 seem to be
  // gone.
  const told = (await open()).pedidos!.map(({ id, noLocal, itens }) => [id, noLocal ?? false, itens![0]!.quantidade]);
  expect(told).toEqual([
    [bread, true, 30],
    [cake, false, 2],
  ]);
  await ask("/pedidos", { ajusteId, pedidos: [bread, cake] });
  // The list replaces the former answer instead of adding to it. The cake, confirmed one line
  // above, is dropped again and its balance returns to 8, while the bread counts as present: 119 +
  // 30 = 149.
  const { produtos } = await ask("/pedidos", { ajusteId, pedidos: [bread] });
  expect(produtos!.map(({ saldo, diferenca = 0 }) => [saldo, diferenca])).toEqual([
    [149, -1],
    [8, 0],
  ]);
  await shop.call(ana, "PUT", `/pedidos/${bread}`, {
    id: bread,
    pedido: { dataHoraEntrega: new Date().toISOString() },
    updateMask: { paths: ["data_hora_entrega"] },
  });
  // The order is now marked as delivered, but its goods lay there at the time of the count. It
  // must remain in the list, or the answer already given could not be seen or changed.
  expect((await open()).pedidos!.map(({ id }) => id)).toContain(bread);
  await ask("/finaliza", { ajusteId });
  // The 30 loaves leave with their order all the same; only the one that is really missing is
  // booked: 149 - 30 - 1 = 118.
  expect([stock("pao"), stock("bolo")]).toEqual([118, 8]);
});

it("asks for what services of the next days have taken, also of a month that was paid before it begins", async () => {
  product("veneno", 2000);
  ana.records(PaymentMethodSchema).create({ nome: "Boleto", tipoPagamento: "BOLETO" }, "slip");
  const composicao = [{ id: "a", itemId: "veneno", tipo: "PRODUTO", quantidade: 50 }];
  ana.records(ServicoSchema).create({ nome: "Dedetização", valorUnitario: 300, composto: true, composicao }, "spray");
  const order = async (more: PedidoJson) => {
    const body = { pedido: { servicos: [{ servicoId: "spray", quantidade: 1 }], ...more } };
    return (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", body)).pedido.id!;
  };
  const contract = (startDate: string) =>
    order({ tipo: "TIPO_CONTRACT", contract: { recurrenceType: "MONTHLY", startDate, dueDate: startDate } });
  const [visit, next, running] = [
    await order({ tipo: "os" }),
    await contract("2027-04-05T03:00:00Z"),
    await contract("2027-03-20T03:00:00Z"),
  ];
  // Both contracts are paid, so payment alone can't be what decides whether an order is asked
  // about.
  for (const id of [next, running]) {
    const payments = [{ formaPagamentoId: "slip", valorPago: 300 }];
    await shop.call(ana, "POST", `/pedidos/${id}/payments`, { payments });
  }
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  // Lines without an id add up, so the second call brings the count to 100 + 1900 = 2000. The ids
  // are sorted because the order of the answer is not what is tested.
  const held = async (quantidade: number) => {
    await ask("/produto", { ajusteId, produto: { produtoId: "veneno", quantidade } });
    const path = "/ajuste-estoque/pedidos-em-aberto";
    const { pedidos } = await shop.call<PedidosEmAbertoResponseJson>(ana, "POST", path, { ajusteId });
    return pedidos!.map(({ id }) => id).toSorted();
  };
  // The visit of the month that runs may have been made: only what is found too much tells that it was not.
  expect(await held(100)).toEqual([visit, next].toSorted());
  // Three services of 50 have brought the balance to 1850. With 2000 found there is a surplus of
  // 150, just what all three would have used, so the running month is asked about too.
  expect(await held(1900)).toEqual([visit, next, running].toSorted());
  await ask("/pedidos", { ajusteId, pedidos: [visit, next, running] });
  await ask("/finaliza", { ajusteId });
  expect(stock("veneno")).toBe(1850);
});

it("goods that were sold before they came are no surplus, though others of the same order have been used", async () => {
  product("farol", 0);
  product("lampada", 6);
  const produtos = [
    { produtoId: "farol", quantidade: 1 },
    { produtoId: "lampada", quantidade: 2 },
  ];
  await shop.call(ana, "POST", "/pedidos", { pedido: { tipo: "os", produtos } });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { produtoId: "farol", quantidade: 0 } });
  await ask("/produto", { ajusteId, produto: { produtoId: "lampada", quantidade: 4 } });
  const open = await shop.call<PedidosEmAbertoResponseJson>(ana, "POST", "/ajuste-estoque/pedidos-em-aberto", {
    ajusteId,
  });
  // The lamp had 0 and stands at -1 after the order, so counting none is no sign that a sold one
  // still lies there. Only the bulbs are asked about, and 4 against 4 suggests that they were
  // used.
  expect(open.pedidos!.map(({ itens, noLocal }) => [itens!.map(({ produtoId }) => produtoId), noLocal])).toEqual([
    [["lampada"], false],
  ]);
  await ask("/finaliza", { ajusteId });
  // Finalising leaves the headlight at -1. Raising it to 0 would settle a sale whose goods have
  // yet to come in, and show one too many once they do.
  expect([stock("farol"), stock("lampada")]).toEqual([-1, 4]);
});

it("asks for paid orders too while their goods wait for a truck or for their buyer", async () => {
  product("galao", 20);
  const send = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
  // Gives the company's orders their stages, which the pickup stage below depends on. The records
  // stay after this test, and the next one removes them first.
  for (const pipeline of defaultPipelines) ana.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
  const sell = async (quantidade: number, more: PedidoJson = {}) => {
    const produtos = [{ produtoId: "galao", quantidade, valorUnitario: 15 }];
    const { pedido } = await send<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped", produtos, ...more } });
    // Pays exactly what the gateway calculated as the total, so each of these sales is settled in
    // full.
    const payments = [{ formaPagamentoId: "pix", valorPago: pedido.valorTotal }];
    await send(`/pedidos/${pedido.id}/payments`, { payments });
    return pedido;
  };
  const pedido = await sell(4);
  const fetched = await sell(2, { delivery: { deliveryMethod: "DELIVERY_METHOD_PICKUP" } });
  const glasses = await sell(1, {
    otica: { receita: { tipo: "OCULOS" }, pares: [{ id: "a", lenteDescricao: "CR-39" }] },
  });
  await send(`/pedidos/${glasses.id}/acompanhamento`, { code: "PRONTO_RETIRADA" });
  const { shipment } = await send<{ shipment: { id: string } }>("/shipments", { shipment: {} });
  await send(`/shipments/${shipment.id}/orders`, { ordersIds: [pedido.id] });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { produtoId: "galao", quantidade: 20 } });
  const open = async () =>
    (await send<PedidosEmAbertoResponseJson>("/ajuste-estoque/pedidos-em-aberto", { ajusteId })).pedidos ?? [];
  expect((await open()).map(({ id, noLocal }) => [id, noLocal])).toEqual(
    expect.arrayContaining([
      [pedido.id, true],
      [fetched.id, true],
      [glasses.id, true],
    ]),
  );
  await ask("/pedidos", { ajusteId, pedidos: [pedido.id, fetched.id, glasses.id] });
  await ask("/finaliza", { ajusteId });
  // The sales of 4, 2 and 1 leave 13 in the books while 20 are counted. With the three confirmed
  // as present the balance compares as 20 and nothing is booked; without them the count would add
  // 7 that are already sold.
  expect(stock("galao")).toBe(13);
});

it("asks for a paid sofa whose truck is late, also where sales have no stages", async () => {
  // Clears the stages the previous test created, so that the question has to come about without
  // them.
  for (const { id } of ana.records(AcompanhamentoSchema).list()) ana.records(AcompanhamentoSchema).remove(id!);
  product("sofa", 5);
  // Stays in the company's records under the id cash, which two later tests use for their
  // payments.
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  const send = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
  const promised = {
    previsaoEntrega: "2027-03-29T03:00:00Z",
    produtos: [{ produtoId: "sofa", quantidade: 1, valorUnitario: 15 }],
  };
  const { pedido } = await send<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped", ...promised } });
  await send(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 15 }] });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { produtoId: "sofa", quantidade: 5 } });
  await send("/shipments", { shipment: {} });
  const { pedidos } = await send<PedidosEmAbertoResponseJson>("/ajuste-estoque/pedidos-em-aberto", { ajusteId });
  expect(pedidos).toMatchObject([{ id: pedido.id, noLocal: true }]);
  await ask("/pedidos", { ajusteId, pedidos: [pedido.id] });
  await ask("/finaliza", { ajusteId });
  expect(stock("sofa")).toBe(4);
});

it("asks for what was sold on credit days ago, and waits for its truck", async () => {
  product("sal-grosso", 200);
  const send = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
  const { id = "", name } = ana.records(PersonSchema).create({ name: "Mercado Bom Preço Ltda" });
  const sale = {
    pessoa: { id, nome: name },
    produtos: [{ produtoId: "sal-grosso", quantidade: 30, valorUnitario: 15 }],
  };
  const { pedido } = await send<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped", ...sale } });
  await send(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 450 }] });
  const closed = new Date(Date.now() - 4 * 86_400_000).toISOString();
  const sales = ana.records(PedidoSchema);
  // Moves the closing of the sale four days back in the stored record, since a sale made through
  // the gateway would be closed now.
  sales.update(pedido.id!, { ...sales.get(pedido.id!), dataHoraFechamento: closed });
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  const open = async (quantidade: number) => {
    await ask("/produto", { ajusteId, produto: { produtoId: "sal-grosso", quantidade } });
    return (await send<PedidosEmAbertoResponseJson>("/ajuste-estoque/pedidos-em-aberto", { ajusteId })).pedidos ?? [];
  };
  // The books say 200 - 30 = 170. Finding 169 is no surplus, so nothing is asked. The second call
  // adds 29 and makes 198, a surplus of 28 that points to the sold 30, and now the sale is listed.
  expect(await open(169)).toEqual([]);
  expect(await open(29)).toMatchObject([{ id: pedido.id, noLocal: true }]);
  await ask("/pedidos", { ajusteId, pedidos: [pedido.id] });
  await ask("/finaliza", { ajusteId });
  // With the sale confirmed as present, 198 compares with 200. Only the missing 2 are booked: 170
  // - 2 = 168.
  expect(stock("sal-grosso")).toBe(168);
});

it("what lay in the shop again when it was counted is not in stock twice once its sale is cancelled", async () => {
  product("estante", 10);
  const send = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
  const sale = { tipo: "ped", produtos: [{ produtoId: "estante", quantidade: 2, valorUnitario: 15 }] };
  const { pedido } = await send<{ pedido: PedidoJson }>("/pedidos", { pedido: sale });
  await send(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 30 }] });
  // The customer has brought them back, and the cashier waits for somebody who may cancel the sale.
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: {} });
  await ask("/produto", { ajusteId, produto: { produtoId: "estante", quantidade: 10 } });
  // The sale left 8 and the count finds 10, so +2 brings the returned goods back into stock.
  // Cancelling the sale in the usual way would add the same 2 again and show 12.
  await ask("/finaliza", { ajusteId });
  const cancel = (answer = {}) => send(`/pedidos/${pedido.id}/cancel`, { reason: "Desistiu", ...answer });
  // Asked before a note and a card payment are cancelled for good.
  expect(await outcome(cancel({ onlyCheck: true }))).toContain("JA_CONTADO");
  // The answer is accepted, but with onlyCheck nothing is cancelled or remembered. The next call
  // without it is therefore refused again.
  await cancel({ onlyCheck: true, countedBefore: true });
  expect(await outcome(cancel())).toContain("JA_CONTADO");
  await cancel({ countedBefore: true });
  expect(stock("estante")).toBe(10);
});

it("what a count has found before its note is accepted is in stock once, while the count goes on and after it, at the cost of the note", async () => {
  const note = (produtoId: string) => {
    const item = { id: "1", produtoId, produtoNomeNfe: produtoId, quantidade: 10, valorUnitario: 5, total: 50 };
    const head = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 41, pessoa: { id: "f1", nome: "Moinho" } };
    const dataHoraEmissao = new Date(Date.now() - 86_400_000).toISOString();
    const { id } = ana.records(NfeSchema).create({ ...head, dataHoraEmissao, produtos: [item], total: 50 });
    return {
      // A refusal comes back as text through outcome instead of throwing, so it can be compared.
      // The extra fields carry the answer to the question whether it is the same delivery.
      accept: (more = {}) => {
        const body = { id, naturezaOperacao: "Compra para revenda", ...more };
        return outcome(shop.call(ana, "POST", "/nfe-entrada/aceitar", body));
      },
      undo: () => shop.call(ana, "POST", `/nfe-entrada/${id}/desfazer-aceite`, {}),
    };
  };
  const now = (id: string) => [stock(id), ana.records(ProdutoSchema).get(id).custoMedio];
  for (const id of ["quinoa", "chia"]) product(id, 0);
  const { id: ajusteId = "" } = await ask("", { ajusteEstoque: { motivo: "Balanço" } });
  for (const produtoId of ["quinoa", "chia"])
    await ask("/produto", { ajusteId, produto: { produtoId, quantidade: 9 } });
  const [early, late] = [note("quinoa"), note("chia")];
  expect(await early.accept()).toContain("MESMA_ENTREGA: Estas mercadorias já foram contadas no ajuste");
  // With the count still open, accepting books the note's 10 at its cost of 5. The open line then
  // compares 9 with 10, and finalising takes one off.
  await early.accept({ mesmaEntrega: "SIM" });
  expect(now("quinoa")).toEqual([10, 5]);
  await ask("/finaliza", { ajusteId });
  expect(now("quinoa")).toEqual([9, 5]);
  await early.undo();
  // Undoing the note leaves the 9, since they were really found on the shelf. Subtracting its 10
  // would end below zero.
  expect(stock("quinoa")).toBe(9);

  expect(await late.accept()).toContain("MESMA_ENTREGA");
  // This time the count is already booked and has brought 9 into stock. The accepted note adds no
  // quantity but gives the goods their cost of 5.
  await late.accept({ mesmaEntrega: "SIM" });
  expect(now("chia")).toEqual([9, 5]);
});

it("two new batches that a count brings by their numbers stay two", async () => {
  product("ravioli", 0, { hasBatchControl: true });
  // The first round creates the batches from their numbers alone, and the second sends the same
  // numbers. RA must go from 2 to 4 in the existing batch, with RB untouched at 3 and no third one
  // appearing.
  for (const first of [2, 4]) {
    const { id: ajusteId = "" } = await ask("", { ajusteEstoque: { motivo: "Lotes novos" } });
    for (const [batchNumber, quantidade] of Object.entries({ RA: first, RB: 3 }))
      await ask("/produto", { ajusteId, produto: { produtoId: "ravioli", quantidade, batch: { batchNumber } } });
    await ask("/finaliza", { ajusteId });
    const batches = ana.records(BatchSchema).list({ match: { productId: "ravioli" } });
    expect(batches.map(({ batchNumber, quantity }) => [batchNumber, quantity]).toSorted()).toEqual([
      ["RA", first],
      ["RB", 3],
    ]);
  }
});
