/*
 * Drives hand-entered stock movements through the gateway's own routes and checks what they do to
 * stock, costs, payables and the documents that describe the same goods. A test makes a movement,
 * adds lines, finalises it and perhaps cancels it, then reads products and titles straight from
 * the records. Supplier notes, orders, returns, imports and counts enter by their own routes, to
 * show that goods or debts told twice are booked once. One company, made before the first test,
 * serves the whole run, so stock, products and titles carry over from test to test. The order of
 * the tests therefore matters: the first ones expect absolute quantities, and later ones mostly
 * compare with a stock read beforehand or use a product of their own.
 */
import "../../core/zone.ts";
import { setImmediate as breath, setTimeout } from "node:timers/promises";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { FinalizaDevolucaoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { round } from "../../../src/core/money/money.ts";
import { makeInstalments } from "../../../src/modules/stock/shared/instalments.ts";
import type { Context } from "../../core/context.ts";
import { changeNotices, inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { typedBefore } from "../nfe/shared/acceptance.ts";
import { bookPayment } from "../titles/shared/titles.ts";
import { correctDocument } from "./shared/corrections.ts";
import { stockLocation } from "./shared/locations.ts";
import { moveIntoBatch, movementOf, moveStock, recostStock } from "./shared/moveStock.ts";

/**
 * Shared by the tests and not reset between them. A test that leaves goods or open titles behind
 * changes what the next one starts from, which is why many end by cancelling their entry.
 */
let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  for (const id of ["mel", "cafe"]) ana.records(ProdutoSchema).create({ nome: id, un: "UN", valorUnitario: 30 }, id);
});
afterAll(() => shop.close());

/**
 * Calls as ana and unwraps the movement from the answer. A refusal rejects the promise, so tests
 * that expect one wrap the call in outcome, which turns it into text that can be searched and
 * gives "done" on success.
 */
const ask = async (path: string, body: object, verb = "POST") =>
  (await shop.call<{ stockMovement: StockMovementJson }>(ana, verb, `/stock-movement${path}`, body)).stockMovement;
/**
 * Reads the stored total at the moment of the call. Inside an array literal after an await it
 * therefore sees the stock that the awaited call has left.
 */
const stock = (id: string) => ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal;
/**
 * Lists pending titles, so one that has been settled drops out of the result. The order by due
 * date makes index 0 the earliest instalment and lets the list be compared with the entry's own
 * instalments one by one.
 */
const payables = (origemId: string) =>
  ana.records(ContasSchema).list({ match: { origemId, situacao: "PENDENTE" }, orderBy: [{ fieldName: "vencimento" }] });

/**
 * Leaves a pending entry of 12 mel at 18.50 and 20 cafe at 19, with three instalments. 12 × 18.50
 * = 222 and 20 × 19 = 380 give the total of 602. Nothing is in stock or owed until the caller
 * finalises it.
 */
async function entry() {
  // 602 does not divide by three into whole cents: two instalments get 200.66 and the last takes
  // the remainder, 200.68.
  const parcelas = makeInstalments({ total: 602, count: 3, first: "2027-01-31" });
  const { id = "" } = await ask("", { stockMovement: { type: 0, pessoa: { id: "p1", nome: "Apiário" }, parcelas } });
  const add = (item: object) => ask("/add-produto", { movementId: id, item });
  await add({ id: "1", produtoId: "mel", quantidade: 12, valorUnitario: 18.5 });
  // Sent twice on purpose, as when a page repeats a request. The line id makes the second call
  // replace the first; counted twice, the total below would be 824 instead of 602.
  await add({ id: "1", produtoId: "mel", quantidade: 12, valorUnitario: 18.5 });
  expect(await add({ id: "2", produtoId: "cafe", quantidade: 20, valorUnitario: 19 })).toMatchObject({
    situacao: "PENDENTE",
    total: 602,
  });
  return id;
}

// The caller sends along the movement as he last saw it, and finalising compares that with what is
// stored. A colleague's change in between must stop it, because the debt would go to another
// supplier than the one on his screen.
it("who finalises an entry owes to whom he has seen, and each colleague who has changed it is named", async () => {
  const id = await entry();
  const shown = await ask(`/${id}`, {}, "GET");
  // A copy of ana's user under another id and name, so the call below comes from a second person.
  shop.system.users.create({ ...ana.user, name: "Bruno" }, "bruno");
  const stockMovement = { pessoa: { id: "p2", nome: "Souza" } };
  await breath();
  // The mask names pessoa alone, so the supplier changes while lines and instalments stay as ana
  // entered them.
  await shop.call(shop.as("bruno"), "PUT", `/stock-movement/${id}`, {
    ...{ id, stockMovement, updateMask: { paths: ["pessoa"] } },
  });
  expect(await outcome(ask("/finaliza", { movementId: id, shown }))).toContain("CHANGED_MEANWHILE");
  // The refusal has changed nothing: the entry is still pending, and the names of both who worked
  // on it stand in userName, in the order in which they came.
  expect(await ask(`/${id}`, {}, "GET")).toMatchObject({ userName: `${ana.user.name}, Bruno`, situacao: "PENDENTE" });
  // A pending entry may be deleted. Once it is finalised the same request is refused, as the next
  // test shows.
  await ask(`/${id}`, {}, "DELETE");
});

// Starts from an empty stock, since no earlier test has finalised an entry, and so can compare
// with plain numbers. It ends at zero again.
it("an entry brings its goods and makes its payables once, and takes all of it back", async () => {
  const id = await entry();
  const first = await ask("/finaliza", { movementId: id });
  // The answer was lost: the page saves and finalises again.
  await ask(`/${id}`, { id, stockMovement: { ...first, situacao: 1 }, updateMask: { paths: ["id"] } }, "PUT");
  // The repeated request gets the very same answer and books nothing more, as the quantities and
  // the three payables below confirm.
  expect(await ask("/finaliza", { movementId: id })).toEqual(first);
  const { custoMedio, precoUltimaCompra } = ana.records(ProdutoSchema).get("mel");
  // With a single purchase of mel booked, its average cost and its last purchase price are both
  // the 18.50 of that line.
  expect([stock("mel"), stock("cafe"), custoMedio, precoUltimaCompra]).toEqual([12, 20, 18.5, 18.5]);
  expect(payables(id).map(({ valor, parcela, pessoaId }) => [valor, parcela, pessoaId])).toEqual([
    [200.66, "1/3", "p1"],
    [200.66, "2/3", "p1"],
    [200.68, "3/3", "p1"],
  ]);
  // Finalising writes the id of the title it made into the instalment. Both lists run by due date,
  // so they can be compared position by position.
  expect(first.parcelas!.map(({ contaPagarId }) => contaPagarId)).toEqual(payables(id).map((title) => title.id));
  expect(await outcome(ask("/add-produto", { movementId: id, item: { produtoId: "mel", quantidade: 1 } }))).toContain(
    "está finalizada e não muda mais",
  );
  expect(await outcome(ask(`/${id}`, {}, "DELETE"))).toContain("Cancele em vez de excluir");

  // A price that was typed wrong makes no others once its entry is cancelled.
  const { id: wrong = "" } = await ask("", { stockMovement: { type: 0 } });
  // A slipped decimal point: 1850 for one piece instead of 18.50. Finalising takes it over as the
  // last purchase price.
  await ask("/add-produto", {
    movementId: wrong,
    item: { id: "1", produtoId: "mel", quantidade: 1, valorUnitario: 1850 },
  });
  await ask("/finaliza", { movementId: wrong });
  expect(ana.records(ProdutoSchema).get("mel").precoUltimaCompra).toBe(1850);
  await ask("/cancela", { movementId: wrong, motivo: "Preço errado" });
  // Cancelling looks back to the entry that still stands and restores its 18.50, rather than
  // leaving 1850 or falling to zero.
  expect(ana.records(ProdutoSchema).get("mel").precoUltimaCompra).toBe(18.5);

  // The second cancellation must answer like the first and take nothing out again; otherwise mel
  // would end at -12 instead of 0.
  for (let i = 0; i < 2; i++)
    expect(await ask("/cancela", { movementId: id, motivo: "Engano" })).toMatchObject({
      situacao: "CANCELADA",
      cancelamentoUsuarioNome: "loja.admin",
    });
  expect([stock("mel"), stock("cafe"), payables(id)]).toEqual([0, 0, []]);
});

// Two separate obstacles are tried one after the other: goods that are no longer there, and a
// payable with a payment on it. The first is removed before the second is set up, so that the
// refusal can only come from the payment.
it("what was paid or has left again stands in the way of cancelling", async () => {
  const id = await entry();
  await ask("/finaliza", { movementId: id });
  // One of the 12 mel leaves as a sale. Cancelling would have to take out 12, and the message
  // names the 11 that remain.
  moveStock(ana, { origem: "VENDA", origemId: "v1" }, [{ lineId: "1", produtoId: "mel", quantidade: -1 }]);
  expect(await outcome(ask("/cancela", { movementId: id, motivo: "Engano" }))).toContain(
    "de mel só restam 11 UN em PADRAO",
  );
  // Booking the same document and line again with quantity 0 replaces the earlier -1 and so undoes
  // the sale. moveStock sets what a line has moved; it does not add to it, and the 12 expected
  // below depends on that.
  moveStock(ana, { origem: "VENDA", origemId: "v1" }, [{ lineId: "1", produtoId: "mel", quantidade: 0 }]);
  bookPayment(ana, payables(id)[0].id!, {});
  expect(await outcome(ask("/cancela", { movementId: id, motivo: "Engano" }))).toContain("tem pagamentos");
  // Refused means untouched: 12 mel are still there, and of three titles two are pending because
  // the first has been paid.
  expect([stock("mel"), payables(id).length]).toEqual([12, 2]);
  // One movement record for each of the two products; the refused cancellations have neither
  // removed nor added any.
  expect(ana.records(MovimentoEstoqueSchema).count({ match: { origemId: id } })).toBe(2);
});

// Two kinds of failure are told apart. A refusal at a later line takes back the lines booked
// before it, while a store that breaks down leaves the finished pieces standing, and finalising
// again carries on from there without booking them twice.
it("a long entry is booked in pieces, and yet whole or not at all, whatever stops it", async () => {
  // It has variations, and the line added below names none, so finalising has to refuse it at the
  // third line. The next test uses this product again.
  ana.records(ProdutoSchema).create({ nome: "Camiseta", variations: { azul: { active: true } } }, "camiseta");
  const before = [stock("mel"), stock("cafe")];
  const id = await entry();
  await ask("/add-produto", {
    movementId: id,
    item: { id: "3", produtoId: "camiseta", quantidade: 1, valorUnitario: 9 },
  });
  // Read before finalising, to show that a refused entry leaves no trace in the last purchase
  // price either.
  const { precoUltimaCompra } = ana.records(ProdutoSchema).get("mel");
  // Every line has a turn of its own.
  let now = 0;
  // Each reading of the clock is a second later than the one before, so a time slice measured with
  // it is used up at once. With the real clock three lines could be booked in one go, and the
  // steps between them would go untested.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  expect(await outcome(ask("/finaliza", { movementId: id }))).toContain("Escolha a variação de Camiseta");
  // Mel and cafe come before the refused line. Their quantities are as before, no payable is left,
  // and the last price of mel is the old one.
  expect([stock("mel"), stock("cafe"), payables(id), ana.records(ProdutoSchema).get("mel").precoUltimaCompra]).toEqual([
    ...before,
    [],
    precoUltimaCompra,
  ]);

  expect(await ask("/delete-produto", { movementId: id, itemId: "3" })).toMatchObject({ situacao: "PENDENTE" });
  // Bound to the store before the spy takes its place, so that the mock can pass on the writes it
  // does not stop.
  const put = shop.store.put.bind(shop.store);
  const stop = vi.spyOn(shop.store, "put").mockImplementation((kind, org, record, history) => {
    // Stops the write of the product cafe, the second line, after mel has been written.
    if (record.id === "cafe") throw new Error("The power went off.");
    put(kind, org, record, history);
  });
  await expect(ask("/finaliza", { movementId: id })).rejects.toThrow("power");
  stop.mockRestore();
  // Unlike after the refusal, the 12 mel of the finished piece are still there. Nothing could take
  // them back once the store failed, and cafe has not moved.
  expect([stock("mel"), stock("cafe")]).toEqual([before[0]! + 12, before[1]]);
  // The retry brings in cafe and leaves mel alone: the check below finds mel at +12 and not at
  // +24, and three payables rather than six.
  expect(await ask("/finaliza", { movementId: id })).toMatchObject({ situacao: "FINALIZADA" });
  clock.mockRestore();
  expect([stock("mel"), stock("cafe"), payables(id).length]).toEqual([before[0]! + 12, before[1]! + 20, 3]);
  // Takes the goods out again, so that the tests after it meet the same stock of mel and cafe as
  // this one did.
  await ask("/cancela", { movementId: id, motivo: "Engano" });
});

// Other requests run between two pieces of a long booking. What they have sold or paid by then
// cannot be undone when a later line is refused, so the first line and its payable have to stay
// while the entry itself remains open for correction.
it("what was sold while its entry was booked keeps that entry's line and payables, though another line was refused", async () => {
  ana.records(ProdutoSchema).create({ nome: "Rádio", hasSerialControl: true }, "radio");
  const { id = "" } = await ask("", {
    stockMovement: { type: 0, pessoa: { nome: "Importadora" }, parcelas: [{ valor: 90 }] },
  });
  // The item is spread last, so a caller can override the quantity of 1 and the price of 90.
  const add = (item: object) =>
    ask("/add-produto", { movementId: id, item: { quantidade: 1, valorUnitario: 90, ...item } });
  await add({ id: "1", produtoId: "radio", serial: { serialNumbers: ["R1"] } });
  // Has variations but names none here, which makes the second line fail after the first has been
  // booked.
  await add({ id: "2", produtoId: "camiseta" });
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  // Not awaited on purpose: the booking has to be under way while the sale and the payment below
  // happen.
  const booking = outcome(ask("/finaliza", { movementId: id }));
  // Gives the event loop a turn at a time until the first line has arrived. The slowed clock is
  // what makes the booking pause there; without the pause, the refusal would have undone the line
  // before this loop could see it.
  while (!stock("radio")) await breath();
  moveStock(ana, { origem: "VENDA", origemId: "v2" }, [
    { lineId: "1", produtoId: "radio", quantidade: -1, serial: { serialNumbers: ["R1"] } },
  ]);
  // The title can be paid already at this point, so the payables exist before the last line has
  // been booked.
  bookPayment(ana, payables(id)[0].id!, {});
  expect(await booking).toContain("Escolha a variação de Camiseta");
  // Serial R1 has been sold, so its line can't be taken back. The whole entry can't be deleted
  // either, because its title has a payment.
  expect(await outcome(ask("/delete-produto", { movementId: id, itemId: "1" }))).toContain(
    "a entrada dela não pode ser estornada",
  );
  expect(await outcome(ask(`/${id}`, {}, "DELETE"))).toContain("tem pagamentos");
  await ask("/delete-produto", { movementId: id, itemId: "2" });
  expect(await ask("/finaliza", { movementId: id })).toMatchObject({ situacao: "FINALIZADA" });
  clock.mockRestore();
  // One radio came in and one was sold, which leaves 0. The titles are counted whatever their
  // state, since the paid one would be missing from payables; a second finalising that made
  // another would give 2.
  expect([stock("radio"), ana.records(ContasSchema).count({ match: { origemId: id } })]).toEqual([0, 1]);
});

// An instalment needs somebody to owe it to. Without a supplier the entry is refused before any
// goods move; with its instalments removed, the same entry goes through and owes nothing.
it("an entry owes nothing to nobody", async () => {
  // The id is split off so that the rest can be sent back as the movement's body further down.
  const { id = "", ...stored } = await ask("", {
    stockMovement: {
      type: 0,
      parcelas: [{ valor: 5 }],
      produtos: [{ produtoId: "cafe", quantidade: 3, valorUnitario: 2 }],
    },
  });
  const before = stock("cafe")!;
  expect(await outcome(ask("/finaliza", { movementId: id }))).toContain("Informe o fornecedor");
  expect(stock("cafe")).toBe(before);
  // The mask names parcelas, so the empty list counts as a change to be stored and the instalments
  // are cleared.
  await ask(`/${id}`, { id, stockMovement: { ...stored, parcelas: [] }, updateMask: { paths: ["parcelas"] } }, "PUT");
  await ask("/finaliza", { movementId: id });
  expect([stock("cafe"), payables(id)]).toEqual([before + 3, []]);
  await ask("/cancela", { movementId: id, motivo: "Engano" });
});

// Both lines are of the same product, at 10 and then 20, and the later one sets the last price. On
// cancelling, the price must not fall back to the 10 of the other line, which is cancelled as
// well; no purchase is left, hence 0.
it("the prices of a cancelled entry go with it, also where it had the product twice", async () => {
  ana.records(ProdutoSchema).create({ nome: "Anis", un: "UN" }, "anis");
  const produtos = [10, 20].map((valorUnitario) => ({ produtoId: "anis", quantidade: 3, valorUnitario }));
  const { id = "" } = await ask("", { stockMovement: { type: "INPUT", produtos } });
  await ask("/finaliza", { movementId: id });
  expect(ana.records(ProdutoSchema).get("anis").precoUltimaCompra).toBe(20);
  await ask("/cancela", { movementId: id, motivo: "Engano" });
  expect(ana.records(ProdutoSchema).get("anis").precoUltimaCompra).toBe(0);
});

// The instalment and the missing person would stop an entry. For an exit they are no obstacle and
// make no title: 3 cafe go out, and cancelling brings them back.
it("an exit takes out and owes nothing", async () => {
  const { id = "" } = await ask("", {
    stockMovement: { type: 1, parcelas: [{ valor: 5 }], produtos: [{ produtoId: "cafe", quantidade: 3 }] },
  });
  const before = stock("cafe")!;
  await ask("/finaliza", { movementId: id });
  expect([stock("cafe"), payables(id)]).toEqual([before - 3, []]);
  await ask("/cancela", { movementId: id, motivo: "Engano" });
  expect(stock("cafe")).toBe(before);
});

it("goods that were sold after a correction can't be taken back with their entry, and batches follow the entry", async () => {
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Certo", un: "UN" }, "certo");
  products.create({ nome: "Errado", un: "UN" }, "errado");
  products.create({ nome: "Queijo", un: "UN", hasBatchControl: true }, "queijo");
  // Enters and finalises one line without a price or supplier, and returns the id by which the
  // movement can be cancelled or corrected.
  const enter = async (produtoId: string, quantidade: number) => {
    const { id = "" } = await ask("", { stockMovement: { type: 0, produtos: [{ produtoId, quantidade }] } });
    await ask("/finaliza", { movementId: id });
    return id;
  };
  const id = await enter("errado", 20);
  // Movements entered by hand are booked under the origin MANUAL with their own id. The correction
  // uses that pair to turn the 20 pieces of errado into 20 of certo.
  correctDocument(ana, { origem: "MANUAL", origemId: id, motivo: "Produto errado" }, "errado", "certo");
  moveStock(ana, { origem: "VENDA", origemId: "v20" }, [{ lineId: "1", produtoId: "certo", quantidade: -15 }]);
  // Cancelling has to follow the correction: it looks for 20 of certo, of which 15 are sold, and
  // not for errado, where nothing is left to take.
  expect(await outcome(ask("/cancela", { movementId: id, motivo: "Engano" }))).toContain("de Certo só restam 5 UN");
  expect([stock("certo"), stock("errado")]).toEqual([5, 0]);

  const cheese = await enter("queijo", 10);
  const batch = ana
    .records(BatchSchema)
    .create({ batchNumber: "Q1", productId: "queijo", stockId: stockLocation(ana).id });
  // Puts the 10 pieces that are already in stock into the batch; the total does not grow.
  // Cancelling then has to empty the batch along with the product, or the batch would hold 10 that
  // the stock no longer has.
  moveIntoBatch(ana, batch, 10);
  await ask("/cancela", { movementId: cheese, motivo: "Engano" });
  expect([stock("queijo"), ana.records(BatchSchema).get(batch.id!).quantity]).toEqual([0, 0]);
});

// The note is the supplier's paper for goods already typed in. Accepting it as the same delivery
// books the difference alone, corrects the cost of what was entered, and lets the note's bill
// replace the entry's titles. Undoing the acceptance must restore all three.
it("goods that were entered by hand come in no second time with their note, nor are they owed twice", async () => {
  const id = await entry();
  await ask("/finaliza", { movementId: id });
  const [before, owed] = [stock("mel")!, payables(id).length];
  // The unit cost stored with the movement of the entry's first line: 18.50 as typed, and what the
  // note makes of it after acceptance.
  const entered = () => movementOf(ana, { origem: "MANUAL", origemId: id }, "1")?.custoUnitario;
  // 15 mel where 12 were typed, and freight of 30 on top. The real unit cost is (277.50 + 30) / 15
  // = 20.50.
  const note = ana.records(NfeSchema).create({
    tipo: "nfeentrada",
    situacao: "PENDENTE",
    numero: 71,
    pessoa: { id: "p1", nome: "Apiário" },
    produtos: [
      {
        id: "1",
        produtoId: "mel",
        produtoNomeNfe: "MEL",
        quantidade: 15,
        valorUnitario: 18.5,
        total: 277.5,
        valorFrete: 30,
      },
    ],
    total: 277.5,
    duplicatas: [{ id: "1", valor: 277.5, vencimento: startOf(today()) }],
  });
  const accept = (more = {}) =>
    shop.call(ana, "POST", "/nfe-entrada/aceitar", { id: note.id, naturezaOperacao: "Compra para revenda", ...more });
  // Without an answer to whether it is the same delivery, accepting stops with a question. The
  // calls that follow repeat the request with mesmaEntrega set.
  expect(await outcome(accept())).toContain("MESMA_ENTREGA: Estas mercadorias já entraram pela entrada nº");
  // Its bill was typed when it came, and would be paid twice.
  const contas = { descricao: "Boleto do apiário", valor: 277.5, vencimento: startOf(today()), pessoaId: "p1" };
  await shop.call(ana, "POST", "/contas", { tipo: "pag", contas });
  await accept({ mesmaEntrega: "SIM" });
  const told = ana
    .records(NfeSchema)
    .get(note.id!)
    .eventos?.map(({ descricao }) => descricao);
  // The separately typed bill has the same amount, due date and supplier as the note's. It is not
  // removed; an event on the note tells the reader to check it before paying.
  expect(told?.join()).toContain("Confira antes de pagar: a conta nº");
  // 3 mel come in, which is 15 less the 12 already there. The entry's three titles give way to the
  // one of the note, and the entered line now costs 20.50.
  expect([stock("mel")! - before, payables(id).length, payables(note.id!).length, entered()]).toEqual([3, 0, 1, 20.5]);
  // While the note is accepted it relies on the entry's goods, so the acceptance has to be undone
  // first.
  expect(await outcome(ask("/cancela", { movementId: id, motivo: "Engano" }))).toContain("Desfaça antes o aceite");
  await shop.call(ana, "POST", `/nfe-entrada/${note.id}/desfazer-aceite`, {});
  expect([stock("mel"), payables(id).length, entered()]).toEqual([before, owed, 18.5]);
});

// A partly paid title can't simply be dropped in favour of the note's bill. The 200 in cash stays
// on record, and whoever pays the note is told about it before the supplier gets the full 500.
it("what a driver took along in cash comes off the bill that his firm's note brings, and the rest is owed once", async () => {
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Cooperativa Vale" }).id, nome: "Cooperativa Vale" };
  const parcelas = makeInstalments({ total: 500, count: 1, first: today() });
  const { id = "" } = await ask("", { stockMovement: { type: 0, pessoa, parcelas } });
  await ask("/add-produto", {
    movementId: id,
    item: { id: "1", produtoId: "cafe", quantidade: 25, valorUnitario: 20 },
  });
  await ask("/finaliza", { movementId: id });
  const typed = payables(id)[0]!.id!;
  // Settles 200 of the 500 at once, in cash. The title stays pending with 300 open.
  bookPayment(ana, typed, { id: "cash", situacao: "EFETIVADO", valor: 200, tipoPagamento: "DINHEIRO" });
  const item = { id: "1", produtoId: "cafe", produtoNomeNfe: "CAFE", quantidade: 25, valorUnitario: 20, total: 500 };
  const note = ana.records(NfeSchema).create({
    ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero: 74, pessoa, produtos: [item], total: 500 },
    duplicatas: [{ id: "1", valor: 500, vencimento: startOf(today()) }],
  });
  const accept = () =>
    shop.call(ana, "POST", "/nfe-entrada/aceitar", {
      ...{ id: note.id, naturezaOperacao: "Compra para revenda", mesmaEntrega: "SIM" },
    });
  // The open amounts of the entry and of the note, in that order. The states expected below are
  // [0, 500] while the note is accepted and [300, 0] once that is undone.
  const owed = () =>
    [id, note.id!].map((one) => payables(one).reduce((sum, { valorAberto = 0 }) => sum + valorAberto, 0));
  await accept();
  expect(owed()).toEqual([0, 500]);
  await shop.call(ana, "POST", `/nfe-entrada/${note.id}/desfazer-aceite`, {});
  expect(owed()).toEqual([300, 0]);
  await accept();
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" });
  // Tries to pay the note's whole 500. Whatever is passed in more is merged into the request, as
  // the answer to the question that the first attempt raises.
  const pay = (more = {}) =>
    outcome(
      shop.call(ana, "POST", "/contas/add-pagamento", {
        ...{ id: payables(note.id!)[0]!.id, tipo: "pag", pagamento: { formaPagamentoId, valor: 500 }, ...more },
      }),
    );
  // 500 less the 200 in cash leaves 300 to pay now. The pattern uses \s after the currency sign
  // because it matches a no-break space as well as a plain one.
  expect(await pay()).toMatch(/já recebeu R\$\s200,00 .* agora R\$\s300,00/);
  // Array elements are evaluated from left to right, so the amounts are read after the payment has
  // gone through. Neither document has anything open then.
  expect([await pay({ withdrawnBefore: true }), owed()]).toEqual(["done", [0, 0]]);
});

// The entry was typed as tinto and corrected to rosé, while the note says rosé. Recognising the
// delivery has to go by the corrected product, not by the line as it was typed.
it("goods that were entered as a wrong product, and put right since, come in no second time with their note", async () => {
  const products = ana.records(ProdutoSchema);
  for (const id of ["tinto", "rosé"]) products.create({ nome: id, un: "UN" }, id);
  // Gives tinto a stock and cost of its own, 20 at 2. If the wrong line still counted there, the
  // average would be (20 × 2 + 10 × 5) / 30 = 3, and the check at the end would see it.
  moveStock(ana, { origem: "COMPRA", origemId: "tinto" }, [
    { lineId: "1", produtoId: "tinto", quantidade: 20, custoUnitario: 2 },
  ]);
  const item = { id: "1", produtoId: "tinto", quantidade: 10, valorUnitario: 5 };
  const { id: movementId = "" } = await ask("", { stockMovement: { type: 0, produtos: [item] } });
  await ask("/finaliza", { movementId });
  correctDocument(ana, { origem: "MANUAL", origemId: movementId, motivo: "Era rosé" }, "tinto", "rosé");
  const { id } = ana.records(NfeSchema).create({
    ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero: 72, pessoa: { id: "p7", nome: "Vinícola" } },
    produtos: [{ id: "1", produtoId: "rosé", produtoNomeNfe: "ROSE", quantidade: 10, valorUnitario: 6, total: 60 }],
  });
  const accept = (more = {}) =>
    outcome(shop.call(ana, "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda", ...more }));
  // The two calls run in turn: the first is met with the question, the second answers it.
  expect([await accept(), await accept({ mesmaEntrega: "SIM" })]).toEqual([expect.stringContaining("MESMA"), "done"]);
  const now = ["tinto", "rosé"].map((one) => [stock(one), products.get(one).custoMedio]);
  // Tinto keeps its 20 at 2. Rosé has 10 and not 20, at the note's price of 6 instead of the 5
  // that was typed.
  expect(now).toEqual([
    [20, 2],
    [10, 6],
  ]);
});

it("a delivery comes in once, whoever enters it again after its note or a colleague, and whether it names its supplier or not", async () => {
  ana.records(ProdutoSchema).create({ nome: "Vela", un: "UN" }, "vela");
  shop.system.users.create({ ...ana.user, name: "Rita" }, "rita");
  // Makes a new movement with each call and finalises it, so equal deliveries differ in nothing
  // but their id. No supplier is named. What is in more goes to the finalising, which is where the
  // question about the same goods is raised.
  const deliver = async (quantidade: number, who = ana, more = {}) => {
    const call = async (path: string, body: object) =>
      (await shop.call<{ stockMovement: StockMovementJson }>(who, "POST", `/stock-movement${path}`, body))
        .stockMovement;
    const produtos = [{ produtoId: "vela", quantidade, valorUnitario: 4 }];
    const { id } = await call("", { stockMovement: { type: 0, motivo: "Chegou", produtos } });
    return outcome(call("/finaliza", { movementId: id, ...more }));
  };
  // Makes a note of the given number and tries to accept it; it names a supplier, which the
  // entries made by deliver do not.
  const accept = (numero: number, quantidade: number, more = {}) => {
    const item = {
      id: "1",
      produtoId: "vela",
      produtoNomeNfe: "VELA",
      quantidade,
      valorUnitario: 4,
      total: 4 * quantidade,
    };
    const { id } = ana.records(NfeSchema).create({
      ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero, pessoa: { id: "p9", nome: "Ceras" }, produtos: [item] },
    });
    const answer = { id, naturezaOperacao: "Compra para revenda", ...more };
    return outcome(shop.call(ana, "POST", "/nfe-entrada/aceitar", answer));
  };
  // One person entering the same amount twice is taken to mean two deliveries and is not asked.
  // That makes 40 in stock.
  expect([await deliver(20), await deliver(20)]).toEqual(["done", "done"]);
  // The same amount from a colleague is questioned. Her entry stays unfinalised and adds nothing.
  expect(await deliver(20, shop.as("rita"))).toContain("JA_MOVIDO: Estas mercadorias já entraram pela entrada nº");
  expect(await accept(91, 20)).toContain("MESMA_ENTREGA: Estas mercadorias já entraram pela entrada nº");
  // Note 92 is declared to be one of the deliveries of 20 and brings in nothing; 30 matches none
  // of them, so note 93 comes in without a question: 40 + 30 = 70.
  expect([await accept(92, 20, { mesmaEntrega: "SIM" }), await accept(93, 30), stock("vela")]).toEqual([
    "done",
    "done",
    70,
  ]);
  expect(await deliver(30)).toContain("JA_MOVIDO: Estas mercadorias já entraram pela nota 93, de");
  // Saying that they are the same goods does not finalise the entry: they are in stock with the
  // note, so the advice is to delete it.
  expect(await deliver(30, ana, { sameGoods: true })).toContain("Exclua esta entrada");
  // Said to be other goods, the 30 are booked: 70 + 30 = 100.
  expect([await deliver(30, ana, { sameGoods: false }), stock("vela")]).toEqual(["done", 100]);
  // Once said to be others, they are not asked about again.
  expect([await deliver(30), stock("vela")]).toEqual(["done", 130]);
  // Whoever loads the car writes down what the customer has bought.
  const { id: spa } = ana.records(PersonSchema).create({ name: "Spa Lua" });
  const [pessoa, produtos] = [{ id: spa, nome: "Spa Lua" }, [{ produtoId: "vela", quantidade: 6 }]];
  await shop.call(ana, "POST", "/pedidos", { pedido: { tipo: "ped", pessoa, produtos } });
  // The order has already taken out the 6 for this customer, so an exit of the same goods for the
  // same customer is questioned as well.
  const { id: exit } = await ask("", { stockMovement: { type: 1, pessoa, produtos } });
  expect(await outcome(ask("/finaliza", { movementId: exit }))).toContain("já saíram do estoque pela venda (Pedido Nº");
});

// The reverse order of the case before: the exit comes first and the sale second. The sale is not
// refused; the seller gets a notice instead.
it("whoever sells what has left with an exit for the same customer is told so, once", async () => {
  const { id: bar } = ana.records(PersonSchema).create({ name: "Bar do Porto" });
  const pessoa = { id: bar, nome: "Bar do Porto" };
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Notas", tipoPagamento: "DINHEIRO" }).id;
  for (const id of ["balde", "picole"])
    ana.records(ProdutoSchema).create({ nome: id, un: "UN", valorUnitario: 10 }, id);
  // Sells and gets paid for some picole, then returns how many notices of goods that had left
  // before lie in ana's inbox. It is a running count, not the number caused by this sale.
  const sell = async (quantidade: number) => {
    const produtos = [{ produtoId: "picole", quantidade }];
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
      pedido: { tipo: "ped", pessoa, produtos },
    });
    const payments = [{ formaPagamentoId, valorPago: pedido.valorTotal }];
    await shop.call(ana, "POST", `/pedidos/${pedido.id}/payments`, { payments });
    return inboxOf(ana, ana.user!.id!).filter(({ title }) => title?.includes("já tinham saído")).length;
  };
  expect(await sell(3)).toBe(0);
  const produtos = [
    { produtoId: "balde", quantidade: 2 },
    { produtoId: "picole", quantidade: 10 },
  ];
  const take = async () => {
    const { id: movementId } = await ask("", { stockMovement: { type: 1, pessoa, produtos } });
    // sameGoods is answered in advance, so that an earlier sale to the same customer can't hold up
    // the exit.
    await ask("/finaliza", { movementId, sameGoods: false });
  };
  await take();
  // 11 are more than the 10 that left with the exit, so that sale can't have been covered by it
  // and brings no notice. The first sale of 7 could have been and brings one; the second 7 leaves
  // the count at 1.
  expect([await sell(11), await sell(7), await sell(7)]).toEqual([0, 1, 1]);
  // Whoever has read it and lets the exit stand gives the bar some as a present with each sale.
  changeNotices(ana, [ana.user!.id!], () => true, { read: true });
  await take();
  // The count is still 1, although a second exit with 10 picole now stands.
  expect(await sell(7)).toBe(1);
});

it("what a customer gives back is in stock once, though whoever took it from him enters it by hand", async () => {
  shop.system.users.create({ ...ana.user, name: "Nina" }, "nina");
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Lanchonete Sol" }).id, nome: "Lanchonete Sol" };
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Moedas", tipoPagamento: "DINHEIRO" }).id;
  ana.records(ProdutoSchema).create({ nome: "Pote", un: "UN", valorUnitario: 10 }, "pote");
  const produtos = [{ produtoId: "pote", quantidade: 9 }];
  // Nine are sold and paid for at 10 apiece, which leaves enough for the two returns below, of 2
  // and 3.
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos },
  });
  await shop.call(ana, "POST", `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId, valorPago: 90 }] });
  // Makes a return from the order's line and finalises it. The result is the text of the warnings,
  // empty when there are none.
  const giveBack = async (quantidade: number) => {
    const itens = [{ vendaItemId: pedido.produtos![0]!.id, quantidade }];
    const made = await shop.call<FinalizaDevolucaoResponseJson>(ana, "POST", "/devolucao/gera-from-pedido", {
      ...{ pedidoId: pedido.id, itens },
    });
    const path = `/devolucao/${made.devolucao!.id}/finaliza`;
    return (await shop.call<FinalizaDevolucaoResponseJson>(ana, "POST", path, {})).avisos?.join() ?? "";
  };
  const enter = async (quantidade: number) => {
    const stockMovement = { type: 0, produtos: [{ produtoId: "pote", quantidade, valorUnitario: 4 }] };
    const call = <T>(path: string, body: object) =>
      shop.call<T>(shop.as("nina"), "POST", `/stock-movement${path}`, body);
    const made = await call<{ stockMovement: StockMovementJson }>("", { stockMovement });
    return outcome(call("/finaliza", { movementId: made.stockMovement.id }));
  };
  // The two directions are treated differently. Entering by hand what a return of 2 has brought is
  // refused; a return of 3 that follows a hand entry of 3 goes through, but with a warning.
  // Different amounts keep the two pairs from being mistaken for each other.
  expect(await giveBack(2)).toBe("");
  expect(await enter(2)).toContain("já entraram pela devolução");
  expect([await enter(3), await giveBack(3)]).toEqual([
    "done",
    expect.stringContaining("já tinham entrado no estoque pela entrada"),
  ]);
});

// Runs over three simulated days. Two people each take a caneca daily, which is questioned until
// one of them has said that it is not the same; the broa, which they enter in turn, must still
// raise the question on a day when both enter it.
it("two people who each take one home every day are asked about it once, and a delivery that both enter is still noticed", async () => {
  const start = Date.now();
  const move = async (who: string, type: number, produtoId: string, sameGoods?: boolean) => {
    // Moves the faked clock on by a minute before each movement, so no two share a moment.
    vi.setSystemTime(Date.now() + 60_000);
    const stockMovement = { type, motivo: "Todo dia", produtos: [{ produtoId, quantidade: 1, valorUnitario: 4 }] };
    const made = await shop.call<{ stockMovement: StockMovementJson }>(shop.as(who), "POST", "/stock-movement", {
      stockMovement,
    });
    const request = { movementId: made.stockMovement.id, sameGoods };
    // Nine characters are the length of JA_MOVIDO, so the result is that code or the shorter
    // "done", without the message's varying text.
    return (await outcome(shop.call(shop.as(who), "POST", "/stock-movement/finaliza", request))).slice(0, 9);
  };
  shop.system.users.create({ ...ana.user, name: "Davi" }, "davi");
  for (const id of ["caneca", "broa"]) ana.records(ProdutoSchema).create({ nome: id, un: "UN" }, id);
  const told: string[] = [];
  try {
    for (const day of [0, 1, 2]) {
      // Fakes Date alone and leaves timers real, because the calls still have to wait for real
      // callbacks.
      vi.useFakeTimers({ toFake: ["Date"], now: start + day * 86_400_000 });
      await move(ana.user!.id!, 1, "caneca");
      told.push(await move("davi", 1, "caneca"));
      // Sent on the first day only. That one answer has to be enough for the two days that follow.
      if (!day) await move("davi", 1, "caneca", false);
      await move(day % 2 ? "davi" : ana.user!.id!, 0, "broa");
    }
    // Ana has entered the broa on the last day, since day 2 is even. When davi enters one on the
    // same day it is a possible double entry and gets questioned.
    told.push(await move("davi", 0, "broa"));
  } finally {
    // In a finally block, because a failed step would otherwise leave the tests that follow on a
    // faked date.
    vi.useRealTimers();
  }
  // The first three results are davi's caneca on the three days: asked once, then let through
  // twice. The last is the broa that both entered.
  expect(told).toEqual(["JA_MOVIDO", "done", "done", "JA_MOVIDO"]);
});

it("goods that somebody has counted at their own record come in no second time with their note, whose whole bill was typed", async () => {
  const produtoId = ana.records(ProdutoSchema).create({ nome: "Split 12000", un: "UN", situacao: "ATIVO" }).id!;
  // The quantity is added to the stock at the product's own record, not set as its new level: 4
  // and then 3 make the 7 expected below.
  const count = (quantidade: number) =>
    shop.call(ana, "POST", "/produtos/ajusta-estoque", { ajusteEstoque: [{ produtoId, quantidade }] });
  await count(4);
  // A minute before now, so the count of 3 further down lies after the note's date of issue and
  // can be of its goods.
  const dataHoraEmissao = new Date(Date.now() - 60_000).toISOString();
  const vencimento = startOf(today());
  const contas = { descricao: "Splits", valor: 3750, vencimento, pessoaId: "p1" };
  await shop.call(ana, "POST", "/contas", { tipo: "pag", contas });
  // The note asks for two instalments of 1875, due in 30 and 60 days, while the bill was typed as
  // one of 3750 due today. Neither the amount of an instalment nor a due date matches; the sum
  // does.
  const { id } = ana.records(NfeSchema).create({
    ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero: 95, total: 3750, dataHoraEmissao },
    pessoa: { id: "p1", nome: "Apiário" },
    produtos: [{ id: "1", produtoId, produtoNomeNfe: "SPLIT", quantidade: 3, valorUnitario: 1250, total: 3750 }],
    duplicatas: [30, 60].map((days) => ({ id: `${days}`, valor: 1875, vencimento: startOf(addDays(today(), days)) })),
  });
  await count(3);
  const accept = (more = {}) =>
    outcome(shop.call(ana, "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda", ...more }));
  expect(await accept()).toContain("já foram contadas no ajuste de estoque do cadastro do produto");
  // Confirmed as the same goods, the note's 3 pieces add nothing to the 7 that were counted.
  expect([await accept({ mesmaEntrega: "SIM" }), stock(produtoId)]).toEqual(["done", 7]);
  const told = ana
    .records(NfeSchema)
    .get(id!)
    .eventos?.map(({ descricao }) => descricao);
  expect(told?.join()).toMatch(/Confira antes de pagar: a conta nº .*3\.750,00/);
});

it("a supplier's monthly note is known by the bills that were typed with each of his deliveries", async () => {
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Protec" });
  for (const valor of [250, 310]) {
    const contas = { descricao: "Coroa", valor, vencimento: startOf(addDays(today(), 40)), pessoaId };
    await shop.call(ana, "POST", "/contas", { tipo: "pag", contas });
  }
  // Its single instalment of 560 equals 250 + 310, and both bills are expected to be found
  // although they fall due 40 days later. The object is passed straight to the function and not
  // stored as a note.
  const note = { pessoa: { id: pessoaId }, duplicatas: [{ valor: 560, vencimento: startOf(today()) }] };
  expect(typedBefore(ana, note)).toHaveLength(2);
});

it("goods that lay in the stock with which the company began come in no second time with their older note", async () => {
  const fileString = "Código;Nome;Un.;Estoque\n8801;Açúcar mascavo;UN;120";
  await shop.call(ana, "POST", "/produtos/import", { fileString, fileName: "estoque.csv" });
  const { id: produtoId = "" } = ana.records(ProdutoSchema).first({ match: { codigoProduto: "8801" } })!;
  // The second argument sets how many days ago the note was issued, which decides whether its 50
  // pieces could have lain in the stock of 120 that was imported.
  const note = (numero: number, days: number) =>
    ana.records(NfeSchema).create({
      ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero, pessoa: { id: "p8", nome: "Usina" } },
      dataHoraEmissao: new Date(Date.now() - days * 86_400_000).toISOString(),
      produtos: [{ id: "1", produtoId, produtoNomeNfe: "ACUCAR", quantidade: 50, valorUnitario: 8, total: 400 }],
    }).id;
  const accept = (id?: string, more = {}) =>
    outcome(shop.call(ana, "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda", ...more }));
  const older = note(81, 9);
  expect(await accept(older)).toContain("Estas mercadorias já estavam no estoque inicial de");
  // Nine days old, so the goods may be among the 120, and with the answer they are not added.
  expect([await accept(older, { mesmaEntrega: "SIM" }), stock(produtoId)]).toEqual(["done", 120]);
  // Issued after the import, this note can't be part of the opening stock and comes in unasked:
  // 120 + 50 = 170.
  expect([await accept(note(82, 0)), stock(produtoId)]).toEqual(["done", 170]);
  // What did not lie there may have been entered by hand since.
  const produtos = [{ id: "1", produtoId, quantidade: 50, valorUnitario: 8 }];
  const byHand = { type: 0, pessoa: { id: "p8", nome: "Usina" }, produtos };
  // The answer is given in advance, because a note with the same 50 pieces has just come in. The
  // stock rises to 220.
  await ask("/finaliza", { movementId: (await ask("", { stockMovement: byHand })).id, sameGoods: false });
  const late = note(83, 2);
  expect(await accept(late)).toContain("Estas mercadorias já entraram pela entrada");
  // Two explanations fit this note, and they are asked about in turn. Saying no to the hand entry
  // leads to the question about the opening stock, instead of booking the goods straight away.
  expect(await accept(late, { mesmaEntrega: "NAO" })).toContain("Estas mercadorias já estavam no estoque inicial de");
  // The yes accepts the note without moving any stock, so 220 stays.
  expect([await accept(late, { mesmaEntrega: "SIM" }), stock(produtoId)]).toEqual(["done", 220]);
});

it("a supplier's debts that another system has brought are owed once, whether they or their note come first", async () => {
  const due = (days: number) => startOf(addDays(today(), days));
  // Two instalments of 500, due in 9 and 18 days, with 400 still open on each. The columns hold
  // both the value and the balance, and the checks below show that the balance becomes the debt.
  const bring = (numero: number) => {
    const line = (part: number) => `Moinho;${numero};${part}/2;${dayText(dayOf(due(part * 9)))};500,00;400,00`;
    const fileContent = ["Fornecedor;Documento;Parcela;Vencimento;Valor;Saldo", line(1), line(2)].join("\n");
    const options = { tipo: "pag", importAccount: true, importPerson: true };
    return shop.call(ana, "POST", "/contas/importa", { fileContent, ...options });
  };
  // A note with the same number, due dates and values as the imported lines, so the two can be
  // recognised as one debt.
  const accept = (numero: number) => {
    const { id } = ana.records(NfeSchema).create({
      ...{ tipo: "nfeentrada", situacao: "PENDENTE", numero, pessoa: { nome: "Moinho", id: moinho() } },
      total: 1000,
      duplicatas: [1, 2].map((part) => ({ id: `${part}`, valor: 500, vencimento: due(part * 9) })),
    });
    return shop.call(ana, "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" });
  };
  // Looked up when called, because the supplier doesn't exist until the first import has created
  // him.
  const moinho = () => ana.records(PersonSchema).first({ match: { name: "Moinho" } })?.id;
  const owed = () =>
    ana
      .records(ContasSchema)
      .list({ match: { pessoaNome: "Moinho" } })
      .map(({ valor }) => valor);
  await bring(91);
  await accept(91);
  // The imported debts stand at their balance of 400, and the note adds none of its own at 500.
  expect(owed()).toEqual([400, 400]);
  await accept(92);
  await bring(92);
  // In the opposite order the note's two titles of 500 stand and the import adds nothing. toSorted
  // compares numbers as text by default, which gives the right order here because the amounts have
  // the same number of digits.
  expect(owed().toSorted()).toEqual([400, 400, 500, 500]);
});

it("a bill from a notebook, without its note's number, is owed once when the note is accepted", async () => {
  const vencimento = startOf(addDays(today(), 9));
  // There is no column for the document, so the bill can be recognised only by supplier, due date
  // and value.
  const fileContent = `Fornecedor;Vencimento;Valor\nEngenho;${dayText(dayOf(vencimento))};500,00`;
  await shop.call(ana, "POST", "/contas/importa", {
    fileContent,
    tipo: "pag",
    importAccount: true,
    importPerson: true,
  });
  const pessoa = { nome: "Engenho", id: ana.records(PersonSchema).first({ match: { name: "Engenho" } })!.id };
  const duplicatas = [500, 120].map((valor) => ({ id: `${valor}`, valor, vencimento }));
  const paper = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 94, pessoa, total: 620, duplicatas };
  const { id } = ana.records(NfeSchema).create(paper);
  await shop.call(ana, "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" });
  const owed = ana.records(ContasSchema).list({ match: { pessoaNome: "Engenho" } });
  // The note's 500 is the bill that was imported; its 120 is new and gets a title. Had the match
  // failed, 500 would stand there twice.
  expect(owed.map(({ valor }) => valor).toSorted()).toEqual([120, 500]);
});

// One entry covers both notes: 12 × 19 = 228 and 20 × 19 = 380 make its single instalment of 608.
// Each note brings the bill for its own part, and once both are accepted the entry itself owes
// nothing.
it("goods of two notes that were entered by hand at once come in no second time with either", async () => {
  const pessoa = { id: "p3", nome: "Torrefação" };
  const goods = [
    { id: "1", produtoId: "mel", quantidade: 12, valorUnitario: 19 },
    { id: "2", produtoId: "cafe", quantidade: 20, valorUnitario: 19 },
  ];
  const parcelas = makeInstalments({ total: 608, count: 1, first: "2027-04-30" });
  const { id = "" } = await ask("", { stockMovement: { type: 0, pessoa, parcelas, produtos: goods } });
  await ask("/finaliza", { movementId: id });
  const before = [stock("mel"), stock("cafe")];
  const made: string[] = [];
  // Makes and accepts one note for each line, keeping the ids for undoing them later.
  for (const [index, { produtoId, quantidade }] of goods.entries()) {
    const item = {
      id: "1",
      produtoId,
      produtoNomeNfe: produtoId,
      quantidade,
      valorUnitario: 19,
      total: 19 * quantidade,
    };
    const duplicatas = [{ id: "1", valor: item.total, vencimento: startOf(today()) }];
    const { total } = item;
    const paper = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 81 + index, pessoa };
    const note = { ...paper, produtos: [item], total, duplicatas };
    made.push(ana.records(NfeSchema).create(note).id!);
    const answer = { id: made[index], naturezaOperacao: "Compra para revenda", mesmaEntrega: "SIM" };
    await shop.call(ana, "POST", "/nfe-entrada/aceitar", answer);
  }
  expect([stock("mel"), stock("cafe"), payables(id).length]).toEqual([...before, 0]);
  // The entry stays locked until the last acceptance is undone: in the second round one note is
  // already released, and the other alone still prevents cancelling.
  for (const noteId of made) {
    expect(await outcome(ask("/cancela", { movementId: id, motivo: "Engano" }))).toContain("Desfaça antes o aceite");
    await shop.call(ana, "POST", `/nfe-entrada/${noteId}/desfazer-aceite`, {});
  }
  // With both released, the entry's own title is back and the stock has not moved at any point.
  expect([stock("mel"), stock("cafe"), payables(id).length]).toEqual([...before, 1]);
});

it("deliveries of two weeks come in no second time with their one note, though a piece has gone back meanwhile", async () => {
  const pessoa = { id: "p4", nome: "Autopeças" };
  const line = (id: string, produtoId: string, quantidade: number) => ({
    id,
    produtoId,
    quantidade,
    valorUnitario: 19,
  });
  // The mel came in two entries, 2 and 4, which together are the 6 on the note. Matching against a
  // single entry would not cover it.
  for (const produtos of [[line("1", "mel", 2), line("2", "cafe", 3)], [line("1", "mel", 4)]]) {
    const { id: movementId } = await ask("", { stockMovement: { type: 0, pessoa, produtos } });
    await ask("/finaliza", { movementId });
  }
  const before = [stock("mel"), stock("cafe")];
  // The note has 2 cafe where 3 were entered. The stock is expected to stay as it was, so the
  // difference is not taken out on the note's account.
  const produtos = [line("1", "mel", 6), line("2", "cafe", 2)].map((item) => ({
    ...item,
    total: 19 * item.quantidade,
  }));
  const note = ana
    .records(NfeSchema)
    .create({ tipo: "nfeentrada", situacao: "PENDENTE", numero: 91, pessoa, produtos });
  const answer = { id: note.id, naturezaOperacao: "Compra para revenda", mesmaEntrega: "SIM" };
  await shop.call(ana, "POST", "/nfe-entrada/aceitar", answer);
  expect([stock("mel"), stock("cafe")]).toEqual(before);
});

it.each([
  ["without a supplier", undefined],
  ["from a baker whose CNPJ nobody knew", { id: "p6", nome: "Pão da Vila" }],
])("a week's deliveries %s come in no second time with their one note", async (_, pessoa) => {
  // The product's id contains the supplier's, because the test runs twice in the same company and
  // needs a pera of its own each time.
  ana.records(ProdutoSchema).create({ nome: "pera", un: "UN", valorUnitario: 30 }, `pera-${pessoa?.id ?? ""}`);
  // Named differently from the supplier of the entries and without a person's id, so the goods
  // have to show which entries belong to the note.
  const baker = { nome: "J. Souza Panificadora ME", cpfCnpj: "11444777000161" };
  const line = (id: string, produtoId: string, quantidade: number) => ({
    id,
    produtoId,
    quantidade,
    valorUnitario: 19,
  });
  const enter = async (...produtos: object[]) => {
    const { id: movementId } = await ask("", { stockMovement: { type: 0, pessoa, produtos } });
    await ask("/finaliza", { movementId });
  };
  await enter(line("1", "mel", 13), line("2", "cafe", 7));
  // An entry with nothing from the note lies between the two that belong to it. It must be passed
  // over rather than break the search or be named as part of the delivery.
  await enter(line("1", `pera-${pessoa?.id ?? ""}`, 9));
  await enter(line("1", "mel", 16));
  const before = [stock("mel"), stock("cafe")];
  // 29 mel are the 13 and 16 of two entries, and the 7 cafe are from the first of them.
  const produtos = [line("1", "mel", 29), line("2", "cafe", 7)].map((item) => ({
    ...item,
    total: 19 * item.quantidade,
  }));
  const note = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 93, pessoa: baker, produtos };
  const { id } = ana.records(NfeSchema).create(note);
  const accept = (mesmaEntrega = "") =>
    shop.call(ana, "POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda", mesmaEntrega });
  // The pattern asks for two entry numbers followed directly by the question mark, so the entry
  // with the pera may not appear in the list.
  expect(await outcome(accept())).toMatch(/já entraram pelas entradas nº \d+ e nº \d+\?/);
  await accept("SIM");
  expect([stock("mel"), stock("cafe")]).toEqual(before);
});

// The notes don't tell the sizes apart: each has 12 pieces under the small one. Together they are
// the 24 entered, 10 small and 14 large, so what exceeds the small ones has to be matched with the
// large.
it("sizes that were entered by hand at once come in no second time with two notes, of which each has one line for all", async () => {
  const variations = { p: { attributes: { Tamanho: "P" } }, g: { attributes: { Tamanho: "G" } } };
  const body = { produto: { nome: "Boné", un: "UN", situacao: "ATIVO", variations } };
  const { produto } = await shop.call<{ produto: ProdutoJson }>(ana, "POST", "/produtos", body);
  // Each size is a product with an id of its own, under which its stock and cost are read below.
  const [small, large] = Object.values(produto.variations!).map(({ id }) => id!);
  const goods = { produtoId: produto.id, valorUnitario: 12 };
  const pessoa = { id: "p5", nome: "Bonelaria" };
  const produtos = [
    { ...goods, variationProductId: small, quantidade: 10 },
    { ...goods, variationProductId: large, quantidade: 14 },
  ];
  const { id: movementId } = await ask("", { stockMovement: { type: 0, pessoa, produtos } });
  await ask("/finaliza", { movementId });
  const made: string[] = [];
  // Two prices, so the resulting costs show which pieces each note was matched with.
  for (const price of [15, 21]) {
    const line = { ...goods, id: "1", variationProductId: small, quantidade: 12, total: 12 * price };
    const note = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 95 + made.length, pessoa, produtos: [line] };
    made.push(ana.records(NfeSchema).create(note).id!);
    const answer = { id: made.at(-1), naturezaOperacao: "Compra para revenda", mesmaEntrega: "SIM" };
    await shop.call(ana, "POST", "/nfe-entrada/aceitar", answer);
  }
  const facts = () => [small, large].map((id) => [stock(id!), ana.records(ProdutoSchema).get(id!).custoMedio]);
  // Of the large ones, 2 have come with the first note.
  expect(facts()).toEqual([
    [10, 15],
    [14, round((2 * 15 + 12 * 21) / 14, 6)],
  ]);
  // Undone in the order in which they were accepted, not in reverse. Stock and the typed cost of
  // 12 must come back nonetheless.
  for (const id of made) await shop.call(ana, "POST", `/nfe-entrada/${id}/desfazer-aceite`, {});
  expect(facts()).toEqual([
    [10, 12],
    [14, 12],
  ]);
});

it("a cost that is told later changes what is left of its goods, and not what came since", async () => {
  ana.records(ProdutoSchema).create({ nome: "Cravo", un: "UN" }, "cravo");
  // A cost makes the movement an entry by hand; without one it is booked as a sale.
  const move = async (origemId: string, quantidade: number, custoUnitario?: number) => {
    const line = { lineId: "1", produtoId: "cravo", quantidade, custoUnitario };
    moveStock(ana, { origem: custoUnitario ? "MANUAL" : "VENDA", origemId }, [line]);
    // Each has a moment of its own.
    await setTimeout(2);
  };
  const average = () => ana.records(ProdutoSchema).get("cravo").custoMedio;
  const tell = (origemId: string, custoUnitario: number) =>
    recostStock(ana, [{ document: { origem: "MANUAL", origemId }, lineId: "1", custoUnitario }]);
  await move("cravo 1", 10, 12);
  await move("cravo 2", -10);
  await move("cravo 3", 10, 10);
  // The ten pieces of the first entry are sold, so their corrected cost has nothing left to change
  // and the average stays at the 10 of the third.
  tell("cravo 1", 8);
  expect(average()).toBe(10);
  await move("cravo 4", -5);
  await move("cravo 5", 5, 14);
  // Of the ten pieces bought at 10, five are left beside five at 14. Raising the former to 12
  // gives (5 × 12 + 5 × 14) / 10 = 13. Spreading the whole difference of 20 over the stock would
  // give 14.
  tell("cravo 3", 12);
  expect(average()).toBe(13);
});

// The count comes before the paperwork. It finds 100 kg of farinha too many and 3 kg of pao too
// few; typing the delivery and the loss afterwards must explain these differences, not add to
// them.
it("what a count has found or missed before it was typed changes the stock once", async () => {
  for (const [id, quantidade] of Object.entries({ farinha: 40, pao: 10 })) {
    ana.records(ProdutoSchema).create({ nome: id, un: "KG" }, id);
    moveStock(ana, { origem: "MANUAL", origemId: id }, [{ lineId: "1", produtoId: id, quantidade }]);
  }
  const { ajusteEstoque: count } = await shop.call<{ ajusteEstoque: { id: string } }>(ana, "POST", "/ajuste-estoque", {
    ajusteEstoque: { motivo: "Balanço" },
  });
  // Four sacks had been delivered, and 3 kg of old bread thrown away.
  for (const [produtoId, quantidade] of [
    ["farinha", 140],
    ["pao", 7],
  ])
    await shop.call(ana, "POST", "/ajuste-estoque/produto", { ajusteId: count.id, produto: { produtoId, quantidade } });
  // From here on the stock is what was counted: farinha goes from 40 to 140 and pao from 10 to 7.
  await shop.call(ana, "POST", "/ajuste-estoque/finaliza", { ajusteId: count.id });
  for (const [type, produtoId, quantidade] of [
    [0, "farinha", 100],
    [1, "pao", 3],
  ] as const) {
    const { id: movementId = "" } = await ask("", { stockMovement: { type, motivo: "Manhã" } });
    await ask("/add-produto", { movementId, item: { id: "1", produtoId, quantidade, valorUnitario: 4 } });
    expect(await outcome(ask("/finaliza", { movementId }))).toContain("ajuste de estoque nº");
    // countedBefore says that the count had already taken these goods into account. The movement
    // is finalised and the stock stays at 140 and 7, where otherwise farinha would rise to 240 or
    // pao fall to 4.
    await ask("/finaliza", { movementId, countedBefore: true });
    expect([stock("farinha"), stock("pao")]).toEqual([140, 7]);
    // Since finalising moved nothing, cancelling must not take anything back either; reversing the
    // typed quantities would leave farinha at 40 or pao at 10.
    await ask("/cancela", { movementId, motivo: "Engano" });
    expect([stock("farinha"), stock("pao")]).toEqual([140, 7]);
  }
});
