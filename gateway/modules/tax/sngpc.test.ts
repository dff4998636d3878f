/*
 * Follows controlled medicines from stock into the files for the authority, and checks what
 * blocks, repeats or corrects a transmission. The tests write products, orders and stock movements
 * straight into the store through `context`, then call the routes as the shop's admin.
 * `switchCounterpart` silences the authority or takes it down and later brings it back. `shops`
 * and `context` are made anew before each test, so no records carry over. The shared `week` ends
 * today and thus covers what a test does while it runs.
 */
import "../../core/zone.ts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SngpcMovimentoSchema, type SngpcEnvioJson, type SngpcMovimentoJson } from "#schema/sngpc/sngpc_pb.js";
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import type { StockSource } from "../../../src/modules/stock/shared/sources.ts";
import { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { movementOf, moveStock, reverseStock } from "../stock/shared/moveStock.ts";
import "./sngpc.rules.ts";

/**
 * Static imports run before this line, wherever they stand, so the rules of the module under test
 * are registered by the time the routes load.
 */
const { findRoute } = await import("../../core/routes.ts");
let shops: TestCompanies;
let context: Context;
/**
 * Seven days, both ends included: on 2026-01-10 it runs from 2026-01-04 to 2026-01-10.
 */
const week = { dataInicio: addDays(today(), -6), dataFim: today() };

beforeEach(() => {
  shops = makeTestCompanies([{ id: "farma", name: "Farmácia", cpfCnpj: "12345678000195" }], findRoute);
  context = new Context(shops.store, { orgId: "farma" });
  // Saved under the id of the company, since `transmit` looks for the settings there. Without all
  // three values it would refuse each file before asking the authority.
  context.records(ConfigSchema).create(
    {
      nome: "Farmácia",
      dfe: { farmacia: { rtCpf: "12345678909", sngpcEmail: "rt@farma.example", sngpcSenha: "x" } },
    },
    "farma",
  );
});
afterEach(() => shops.close());

/**
 * Gives the file from the reply. A refusal rejects the promise, and the tests turn that into text
 * with `outcome`.
 */
const call = async (path: string, body: object = {}) =>
  (await shops.call<{ envio: SngpcEnvioJson }>(shops.as("farma.admin"), "POST", path, body)).envio;

/**
 * Sells the whole of batch L9 of a new product and returns the id of the order. Afterwards L9 is
 * empty and M1 still holds 5. An empty `registroMs` makes a medicine that the authority refuses.
 */
function sell(quantity: number, registroMs = "1234567890123"): string {
  const product = context
    .records(ProdutoSchema)
    .create({ nome: "Clonazepam", classeTerapeutica: 2, registroMs, hasBatchControl: true });
  const inStock = (batchNumber: string, amount: number) => ({
    lineId: batchNumber,
    produtoId: product.id!,
    quantidade: amount,
    batch: { batchNumber },
  });
  // Stock comes in as an adjustment, which isn't reported: after `sell(2)` a file holds one
  // movement, the sale.
  moveStock(context, { origem: "AJUSTE", origemId: product.id! }, [inStock("L9", quantity), inStock("M1", 5)]);
  // Complete enough for `demandPrescriptions`, which would otherwise stop the transmission.
  const farmacia = {
    receita: {
      numero: "B-77",
      prescritorNome: "Dra. Lia",
      prescritorRegistro: "123",
      prescritorUf: "MG",
      compradorNome: "João",
    },
  };
  const order = context
    .records(PedidoSchema)
    .create({ situacao: "FECHADO", dataHoraFechamento: new Date().toISOString(), farmacia });
  moveStock(context, { origem: "VENDA", origemId: order.id! }, [
    { lineId: "1", produtoId: product.id!, quantidade: -quantity, batch: { batchNumber: "L9" } },
  ]);
  return order.id!;
}

// Reversing the sale puts 2 back into L9. Selling 3 without naming a batch then takes 2 from L9
// and 1 from M1, which makes two movements and leaves 4 in M1.
it("reports each batch of a sale for which nobody chose one, and what each of them still holds", async () => {
  const order = sell(2);
  const { produtoId = "" } = movementOf(context, { origem: "VENDA", origemId: order }, "1")!;
  reverseStock(context, { origem: "VENDA", origemId: order });
  moveStock(context, { origem: "VENDA", origemId: order }, [{ lineId: "1", produtoId, quantidade: -3 }]);
  // The second run replaces the first file and must not count the sale twice.
  for (let i = 0; i < 2; i++) expect((await call("/sngpc/gera", week)).quantidadeMovimentos).toBe(2);
  const { xml } = await call("/sngpc/inventario", { data: today() });
  expect(xml).toContain("M1");
  expect(xml).not.toContain("L9");
});

it("reports a sale in the week's file, and delivers it once though the answer was lost", async () => {
  sell(2);
  const envio = await call("/sngpc/gera", week);
  expect(envio).toMatchObject({ quantidadeMovimentos: 1, status: "GERADO" });
  expect(envio.xml).toContain(
    "<numeroLoteMedicamento>L9</numeroLoteMedicamento><quantidadeMedicamento>2</quantidadeMedicamento>",
  );
  expect(envio.xml).toContain("<nomePrescritor>Dra. Lia</nomePrescritor>");

  // Silent means that the file arrives but its answer doesn't, unlike "down" in a later test.
  switchCounterpart(shops.store, "anvisa", { mode: "silent", seconds: 0 });
  expect(await outcome(call(`/sngpc/${envio.id}/transmite`))).toContain("não é enviado duas vezes");
  switchCounterpart(shops.store, "anvisa", { mode: "ok" });
  // Sold meanwhile: it belongs to the next file.
  sell(1);
  // The new sale falls into the same week, so a fresh check would call this file outdated. It
  // still succeeds, because the answer to the first try is found and the checks are skipped.
  const delivered = await call(`/sngpc/${envio.id}/transmite`);
  expect(delivered.status).toBe("TRANSMITIDO");
  // A third try returns the stored protocol and sends nothing.
  expect((await call(`/sngpc/${envio.id}/transmite`)).protocolo).toBe(delivered.protocolo);
  const next = await call("/sngpc/gera", week);
  // Only the later sale is left; the first belongs to the delivered file, which `gera` keeps.
  expect(next.quantidadeMovimentos).toBe(1);
  expect(next.xml).toContain("<quantidadeMedicamento>1<");
});

// Two unsent files may list the same loss. The one sent first takes it, even before its answer is
// known.
it("reports once what two files hold, and keeps it as sent while the answer is out", async () => {
  const typed = { tipo: "PERDA", data: today(), produtoId: "p", registroMs: "1", quantidade: 1, motivo: "Quebra" };
  const { id = "" } = context.records(SngpcMovimentoSchema).create(typed);
  const first = await call("/sngpc/gera", week);
  // The shorter file has to come second: it doesn't enclose the first and so leaves it alone. The
  // other way round, the week's file would remove the shorter one.
  const second = await call("/sngpc/gera", { ...week, dataInicio: addDays(today(), -3) });
  switchCounterpart(shops.store, "anvisa", { mode: "silent", seconds: 0 });
  await outcome(call(`/sngpc/${first.id}/transmite`));
  switchCounterpart(shops.store, "anvisa", { mode: "ok" });
  // The loss now belongs to the first file, so the XML built anew for the second one differs from
  // the stored one.
  expect(await outcome(call(`/sngpc/${second.id}/transmite`))).toContain("Gere o arquivo de novo");
  // Deleting is refused as well, though no answer has come yet.
  const remove = shops.call(shops.as("farma.admin"), "DELETE", `/sngpc-movimentos/${id}`);
  expect(await outcome(remove)).toContain("já foi à ANVISA");
  expect((await call(`/sngpc/${first.id}/transmite`)).status).toBe("TRANSMITIDO");
});

it("makes a new file after one that never arrived, when its sale was cancelled meanwhile", async () => {
  const order = sell(2);
  const { id } = await call("/sngpc/gera", week);
  // Here the file never reaches the authority. The next try finds no trace of it, releases its
  // movements and checks it again, which fails because the sale is gone.
  switchCounterpart(shops.store, "anvisa", { mode: "down" });
  await outcome(call(`/sngpc/${id}/transmite`));
  switchCounterpart(shops.store, "anvisa", { mode: "ok" });
  reverseStock(context, { origem: "VENDA", origemId: order });
  expect(await outcome(call(`/sngpc/${id}/transmite`))).toContain("Gere o arquivo de novo");
  const next = await call("/sngpc/gera", week);
  // There is nothing to correct either, since the authority never heard of the sale. The defaults
  // stand in for fields that the reply leaves out when they are zero or empty.
  expect([next.quantidadeMovimentos ?? 0, next.correcoes ?? []]).toEqual([0, []]);
});

// The movement must outlive its product: hiding the product doesn't take the past sale out of the
// file.
it("reports what was sold of a medicine that was deleted afterwards", async () => {
  sell(2);
  const products = context.records(ProdutoSchema);
  products.hide(products.first()!.id!);
  expect((await call("/sngpc/gera", week)).quantidadeMovimentos).toBe(1);
});

// A sale that was already reported can't be taken out of its file, so its cancellation appears
// among the corrections of the next one.
it("names what was sent and cancelled afterwards in the next file, once", async () => {
  const order = sell(2);
  const sent = await call("/sngpc/gera", week);
  await call(`/sngpc/${sent.id}/transmite`);
  reverseStock(context, { origem: "VENDA", origemId: order });
  // Each run removes the unsent file before it and frees its corrections, so the same single text
  // comes back instead of vanishing or doubling.
  for (let i = 0; i < 2; i++)
    expect((await call("/sngpc/gera", week)).correcoes).toEqual([
      expect.stringMatching(/^2 de Clonazepam, lote L9.*cancelado depois/),
    ]);
  const { id } = await call("/sngpc/gera", week);
  await call(`/sngpc/${id}/transmite`);
  // Once a file naming the cancellation has been sent, the matter is closed.
  expect((await call("/sngpc/gera", week)).correcoes ?? []).toEqual([]);
});

// One of two sold units comes back. The sale stays a single movement, and the returned unit
// appears only as a correction.
it("names what a customer gave back once, since its sale is reported as it was", async () => {
  const order = sell(2);
  const produtoId = context.records(ProdutoSchema).first()!.id!;
  const returnOf = { origem: "VENDA" as const, origemId: order, lineId: "1" };
  // The line names no batch; `returnOf` points to the line of the sale, through which L9 is found.
  // No return is stored under "back", so the text carries no sale number.
  moveStock(context, { origem: "DEVOLUCAO", origemId: "back" }, [{ lineId: "1", produtoId, quantidade: 1, returnOf }]);
  // This file is never sent. The next run replaces it and has to name the return again.
  await call("/sngpc/gera", week);
  const sent = await call("/sngpc/gera", week);
  expect(sent).toMatchObject({
    quantidadeMovimentos: 1,
    correcoes: [expect.stringMatching(/^1 de Clonazepam, lote L9.*devolvido/)],
  });
  await call(`/sngpc/${sent.id}/transmite`);
  expect((await call("/sngpc/gera", week)).correcoes ?? []).toEqual([]);
});

// When it is sold, the product has no therapeutic class, so nobody was asked for a prescription.
it("asks for the prescription of what was sold before anybody had entered that it is controlled", async () => {
  const products = context.records(ProdutoSchema);
  const product = products.create({ nome: "Amoxicilina", registroMs: "1234567890123", hasBatchControl: true });
  const produtoId = product.id!;
  const dataHoraFechamento = new Date().toISOString();
  const { id = "" } = context
    .records(PedidoSchema)
    .create({ situacao: "FECHADO", dataHoraFechamento, produtos: [{ id: "1", produtoId, quantidade: 1 }] });
  const moved = { lineId: "1", produtoId, batch: { batchNumber: "A1" } };
  moveStock(context, { origem: "AJUSTE", origemId: "1" }, [{ ...moved, quantidade: 5 }]);
  moveStock(context, { origem: "VENDA", origemId: id }, [{ ...moved, quantidade: -1 }]);
  // Only now does it become controlled, and the earlier sale is reported all the same.
  products.update(produtoId, { ...products.get(produtoId), classeTerapeutica: 1, tipoReceituario: 5 });
  const file = await call("/sngpc/gera", week);
  expect(await outcome(call(`/sngpc/${file.id}/transmite`))).toContain("Falta a receita da venda");
  // Its form offers it from now on.
  expect(context.records(PedidoSchema).get(id).produtos).toMatchObject([{ classeTerapeutica: 1, tipoReceituario: 5 }]);
});

// Two medicines in one order need different kinds of prescription from different doctors. The file
// must pair each medicine with its own.
it("reports each medicine of a sale under its own prescription", async () => {
  const kinds = [
    ["Clonazepam", 2, "Dra. Lia"],
    ["Amoxicilina", 5, "Dr. Rui"],
  ] as const;
  const [first, second] = kinds.map(([, tipo, prescritorNome]) => ({ tipo, prescritorNome }));
  const produtos = kinds.map(([nome, tipoReceituario]) => {
    const { id = "" } = context
      .records(ProdutoSchema)
      .create({ nome, classeTerapeutica: 1, tipoReceituario, registroMs: "1234567890123", hasBatchControl: true });
    // The batch bears the name of its medicine, so the pattern at the end can find the medicine by
    // its batch number.
    moveStock(context, { origem: "AJUSTE", origemId: id }, [
      { lineId: "1", produtoId: id, quantidade: 1, batch: { batchNumber: nome } },
    ]);
    return { produtoId: id, nome, classeTerapeutica: 1, tipoReceituario };
  });
  const { id = "" } = context.records(PedidoSchema).create({
    situacao: "FECHADO",
    dataHoraFechamento: new Date().toISOString(),
    produtos,
    farmacia: { receita: first, outrasReceitas: [second!] },
  });
  // The lines name no batch. One unit of each product is in stock, in a single batch, so there is
  // only one it can come from.
  moveStock(
    context,
    { origem: "VENDA", origemId: id },
    produtos.map(({ produtoId }, index) => ({ lineId: String(index), produtoId, quantidade: -1 })),
  );
  const { xml = "" } = await call("/sngpc/gera", week);
  const orders = context.records(PedidoSchema);
  // Takes away the second prescription and adds a number, so that the refusal can name the sale.
  // The XML of the complete order was kept before this.
  orders.update(id, { ...orders.get(id), numero: 31, farmacia: { receita: first } });
  const incomplete = await call("/sngpc/gera", week);
  expect(await outcome(call(`/sngpc/${incomplete.id}/transmite`))).toContain("Falta a receita da venda nº 31");
  // What lies in stock has nothing to do with it.
  const inventory = await call("/sngpc/inventario", { data: today() });
  expect((await call(`/sngpc/${inventory.id}/transmite`)).status).toBe("TRANSMITIDO");
  // Between the kind, the doctor and the medicine no other `<tipoReceit` may occur. Without that
  // condition the pattern would also match a doctor from the neighbouring prescription.
  for (const [nome, tipo, doctor] of kinds)
    expect(xml).toMatch(
      new RegExp(`<tipoReceituarioMedicamento>${tipo}<((?!<tipoReceit).)*${doctor}((?!<tipoReceit).)*${nome}`),
    );
});

// Four movements are expected: the purchase of A1, its loss by expiry, the typed loss of A2 and
// the transfer of A3. The write-off of A2 is the same loss as the typed one and must not make a
// fifth. The adjustments that bring in A2 and A3 don't count.
it("reports what was written off or sent back by itself, but not beside what somebody has typed", async () => {
  const { id: produtoId = "" } = context
    .records(ProdutoSchema)
    .create({ nome: "Clonazepam", classeTerapeutica: 2, registroMs: "1234567890123", hasBatchControl: true });
  const move = (origem: StockSource, origemId: string, batchNumber: string, quantidade: number, motivo = "") =>
    moveStock(context, { origem, origemId, motivo }, [{ lineId: "1", produtoId, quantidade, batch: { batchNumber } }]);
  const nota = context
    .records(NfeSchema)
    .create({ numero: 7, dataHoraEmissao: "2026-01-05T12:00:00Z", pessoa: { cpfCnpj: "11.444.777/0001-61" } });
  const received = (createdAt: string, invoiceNumber: string) => ({ createdAt, invoiceNumber });
  // Three receipts of one order, long past, now and far ahead. The stock comes in now, so note 11
  // is the one expected in the file.
  const receipts = [
    received("2026-01-02T12:00:00Z", "10"),
    received(new Date().toISOString(), "11"),
    received("2099-01-01T12:00:00Z", "12"),
  ];
  const order = context
    .records(PurchaseOrderSchema)
    .create({ number: "3", vendorTaxId: "11.444.777/0001-61", receipts });
  move("COMPRA", order.id!, "A1", 2);
  for (const lot of ["A2", "A3"]) move("AJUSTE", lot, lot, 2);
  move("VENCIMENTO", "v1", "A1", -2, "Vencimento");
  move("VENCIMENTO", "v2", "A2", -2);
  move("NFE", nota.id!, "A3", -2);
  context
    .records(SngpcMovimentoSchema)
    .create({ tipo: "PERDA", data: today(), produtoId, lote: "A2", quantidade: 2, motivo: "Quebra" });
  const { xml = "", quantidadeMovimentos } = await call("/sngpc/gera", week);
  expect(quantidadeMovimentos).toBe(4);
  expect(xml).toMatch(/<numeroNotaFiscal>11<.*?<cnpjOrigem>11444777000161</s);
  expect(xml.match(/<motivoPerdaMedicamento>.*?</g)).toEqual(
    expect.arrayContaining(["<motivoPerdaMedicamento>Vencimento<", "<motivoPerdaMedicamento>Quebra<"]),
  );
  // Goods sent out by a note carry its date and number of the recipient, with the company itself
  // as the origin. Punctuation in the stored number is gone.
  expect(xml).toContain(
    "<dataNotaFiscal>2026-01-05</dataNotaFiscal><cnpjOrigem>12345678000195</cnpjOrigem><cnpjDestino>11444777000161</cnpjDestino>",
  );
});

// A typed loss of 1 stands for one of two equal write-offs, so 2 are reported: the typed one and
// the write-off left over.
it("takes a typed loss for one of two equal ones, however often it is asked", async () => {
  const { id: produtoId = "" } = context
    .records(ProdutoSchema)
    .create({ nome: "Clonazepam", classeTerapeutica: 2, registroMs: "1234567890123", hasBatchControl: true });
  const move = (origem: StockSource, origemId: string, quantidade: number) =>
    moveStock(context, { origem, origemId }, [{ lineId: "1", produtoId, quantidade, batch: { batchNumber: "A1" } }]);
  move("AJUSTE", "a", 5);
  context.records(SngpcMovimentoSchema).create({ tipo: "PERDA", data: today(), produtoId, lote: "A1", quantidade: 1 });
  for (const loss of ["v1", "v2"]) move("VENCIMENTO", loss, -1);
  const count = async () => (await call("/sngpc/gera", week)).quantidadeMovimentos;
  // The second run must not let the typed loss swallow the other write-off too, which would give
  // 1.
  for (let i = 0; i < 2; i++) expect(await count()).toBe(2);
  // With both write-offs reversed only the typed loss remains. It is then free to stand for v3, so
  // the count stays at 1.
  for (const loss of ["v1", "v2"]) reverseStock(context, { origem: "VENCIMENTO", origemId: loss });
  expect(await count()).toBe(1);
  move("VENCIMENTO", "v3", -1);
  expect(await count()).toBe(1);
});

// Both entries bring in 2 units, but only E1 names a company as its sender. E2 has no CNPJ and
// stays out, so the file holds one movement.
it("reports what came in as an entry of stock once its note has a number, and what no company has sent not at all", async () => {
  const { id: produtoId = "" } = context
    .records(ProdutoSchema)
    .create({ nome: "Clonazepam", classeTerapeutica: 2, registroMs: "1234567890123", hasBatchControl: true });
  for (const [lote, cpfCnpj] of [
    ["E1", "11.444.777/0001-61"],
    ["E2", ""],
  ] as const) {
    const { id = "" } = context
      .records(StockMovementSchema)
      .create({ type: "INPUT", pessoa: { nome: "Distribuidora", cpfCnpj } });
    moveStock(context, { origem: "MANUAL", origemId: id }, [
      { lineId: "1", produtoId, quantidade: 2, batch: { batchNumber: lote } },
    ]);
  }
  const early = await call("/sngpc/gera", week);
  expect(early.quantidadeMovimentos).toBe(1);
  expect(await outcome(call(`/sngpc/${early.id}/transmite`))).toContain(
    "Falta o número da nota do fornecedor na entrada de Clonazepam (lote E1)",
  );
  // Making the file has left a record for E1, which the user can now complete.
  const movimento = context.records(SngpcMovimentoSchema).first({ match: { lote: "E1" } })!;
  await shops.call(shops.as("farma.admin"), "PUT", `/sngpc-movimentos/${movimento.id}`, {
    id: movimento.id,
    movimento: { ...movimento, numeroNota: "55" },
  });
  // The new file has to keep the typed number and not go back to what the stock entry knows.
  const complete = await call("/sngpc/gera", week);
  expect(complete.xml).toMatch(/<numeroNotaFiscal>55<.*?<cnpjOrigem>11444777000161</s);
  expect((await call(`/sngpc/${complete.id}/transmite`)).status).toBe("TRANSMITIDO");
});

// The note gives its number but no batch, so the refusal names the medicine by note 4.
it("asks for the batch of what came in without one", async () => {
  const { id: produtoId = "" } = context
    .records(ProdutoSchema)
    .create({ nome: "Clonazepam", classeTerapeutica: 2, registroMs: "1234567890123", hasBatchControl: true });
  const { id: origemId = "" } = context
    .records(NfeSchema)
    .create({ numero: 4, pessoa: { nome: "Distribuidora", cpfCnpj: "11444777000161" } });
  moveStock(context, { origem: "NFE_ENTRADA", origemId }, [{ lineId: "1", produtoId, quantidade: 5 }]);
  const { id } = await call("/sngpc/gera", week);
  expect(await outcome(call(`/sngpc/${id}/transmite`))).toContain("Falta o lote de Clonazepam (nota nº 4)");
});

it("refuses an old file and medicines without registration", async () => {
  const order = sell(2, "");
  const envio = await call("/sngpc/gera", week);
  // A refusal by the authority is a normal reply with its own status, not an error.
  expect(await call(`/sngpc/${envio.id}/transmite`)).toMatchObject({ status: "REJEITADO" });
  const again = await call("/sngpc/gera", week);
  // The refused file has released the sale, so the next one reports it again.
  expect(again.quantidadeMovimentos).toBe(1);
  // The sale is cancelled after the file was made.
  const [movement] = moveStock(context, { origem: "VENDA", origemId: order }, [
    { lineId: "1", produtoId: context.records(ProdutoSchema).first()!.id!, quantidade: 0 },
  ]);
  // Setting the line of the sale to 0 takes it back, and `moveStock` returns no movement for it.
  // The file made before is thereby outdated.
  expect(movement).toBeUndefined();
  expect(await outcome(call(`/sngpc/${again.id}/transmite`))).toContain("Gere o arquivo de novo");
});

// The first file covers days -9 to -3 and is sent with the loss of day -5. A loss for day -4 is
// typed only afterwards, inside the span already reported.
it("leaves out nothing that was typed after the file of its days had been sent", async () => {
  const type = (days: number) =>
    context
      .records(SngpcMovimentoSchema)
      .create({ tipo: "PERDA", data: addDays(today(), days), produtoId: "p", registroMs: "1", quantidade: 1 });
  const before = { dataInicio: addDays(today(), -9), dataFim: addDays(today(), -3) };
  const next = { dataInicio: addDays(today(), -2), dataFim: today() };
  type(-5);
  await call(`/sngpc/${(await call("/sngpc/gera", before)).id}/transmite`);
  type(-4);
  type(-1);
  // Starting at day -2 would skip day -4 for good, so the rule asks for an earlier start.
  expect(await outcome(call("/sngpc/gera", next))).toContain("Comece o período nesse dia");
  const file = await call("/sngpc/gera", { ...next, dataInicio: addDays(today(), -4) });
  // Days -4 and -1. The period overlaps the sent file, but the loss of day -5 lies before it and
  // has been reported.
  expect(file.quantidadeMovimentos).toBe(2);
});

it("takes movements by hand", async () => {
  const add = (movimento: SngpcMovimentoJson) =>
    shops.call(shops.as("farma.admin"), "POST", "/sngpc-movimentos", { movimento });
  const base = { data: today(), produtoId: "p", quantidade: 1 };
  expect(await outcome(add({ ...base, tipo: "COMPRA" }))).toContain("Informe o CNPJ do fornecedor");
  await add({ ...base, tipo: "PERDA", motivo: "Quebra" });
  // One movement shows that the refused purchase wasn't stored.
  expect((await call("/sngpc/gera", week)).quantidadeMovimentos).toBe(1);
});
