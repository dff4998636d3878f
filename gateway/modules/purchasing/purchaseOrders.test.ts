/*
 * Runs purchase orders, suppliers' notes, stock counts and approvals together in one test company
 * and checks above all that goods enter stock once, whichever paper comes first. The imported
 * rules files register the routes which `ask` calls. A fresh product and a draft order are made
 * before each test; `step` and `receive` send requests and put the answered order into the shared
 * variable, while `accept` leaves it as it was. The store itself lives through the whole file, so
 * tests that would disturb later ones remove their notes or restore the configuration.
 */
import "../../core/zone.ts";
import "../approvals/approval.rules.ts";
import "../nfe/incoming.rules.ts";
import "../products/products.rules.ts";
import "../stock/adjustments.rules.ts";
import "./ordered.rules.ts";
import "./purchaseOrders.rules.ts";
import "./receipts.rules.ts";
import "../products/uses.rules.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type {
  PurchaseOrderItemJson,
  PurchaseOrderJson,
  ReceiptJson,
  RegisterReceiptResponseJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { AjusteEstoqueJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { vendorFields } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { linkMissing } from "../nfe/shared/incoming.ts";
import { correctDocument } from "../stock/shared/corrections.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { tellLateOrders } from "./lateOrders.rules.ts";
import { changePurchaseOrder, makePurchaseOrders, purchaseOrders, quantitiesOnOrder } from "./shared/orders.ts";

/**
 * Shared by all tests and helpers. `jar` and `order` are replaced before each test and may be
 * reassigned within one, so helpers read them at the time of the call.
 */
let companies: TestCompanies;
let shop: Context;
let jar: string;
let order: PurchaseOrderJson;
const ask = <T>(verb: string, path: string, body?: object, context = shop) =>
  companies.call<T>(context, verb, path, body);
const stock = () => shop.records(ProdutoSchema).get(jar);

beforeAll(() => {
  companies = makeTestCompanies([{ id: "shop", name: "Loja", cpfCnpj: "11444777000161" }], findRoute);
  shop = companies.as("shop.admin");
  shop.records(ConfigSchema).create({ ...newConfig(), nome: "Loja" }, "shop");
});
afterAll(() => companies.close());

/** 120 jars at 10.00 with freight and discount, from a supplier of their own. */
beforeEach(async () => {
  jar = shop.records(ProdutoSchema).create({ nome: "Pote", un: "UN", situacao: "ATIVO" }).id!;
  // Has the same name and CNPJ in every test. A note left over from one test could therefore be
  // matched with the order of another, hence the removals at the end of many tests.
  const vendor = shop
    .records(PersonSchema)
    .create({ name: "Vidros Sul", cpfCnpj: "12345678000195", status: "PERSON_STATUS_ACTIVE" });
  // Many costs below follow from these numbers: 120 × 10 = 1200, plus 50 freight, less 25
  // discount, makes 1225, which is 10.208333 for each jar.
  const purchaseOrder = {
    ...vendorFields(vendor),
    freightAmount: 50,
    discountAmount: 25,
    items: [{ productId: jar, quantity: 120, unitPrice: 10 }],
  };
  order = (await ask<{ purchaseOrder: PurchaseOrderJson }>("POST", "/purchase-orders", { purchaseOrder }))
    .purchaseOrder;
});

/**
 * Assigns before it returns, so later lines can read `order`. If the call is refused, the
 * assignment is not reached and the order from before stays.
 */
const step = async (name: string, body = {}) =>
  (order = (await ask<{ purchaseOrder: PurchaseOrderJson }>("POST", `/purchase-orders/${order.id}/${name}`, body))
    .purchaseOrder);
/**
 * Counts goods on the order's first item unless `receipt` brings items of its own; these then
 * replace the default and `quantity` has no effect. `more` goes beside the receipt, for answers
 * such as countedBefore. Invoice number 123 matches that of noteOf, so receipt and note speak of
 * one delivery by default.
 */
const receive = async (quantity: number, receipt: ReceiptJson = {}, more = {}, context = shop) => {
  const [{ id: itemId }] = order.items as [PurchaseOrderItemJson];
  const body = { receipt: { invoiceNumber: "123", items: [{ itemId, quantity }], ...receipt }, ...more };
  const answer = await ask<RegisterReceiptResponseJson>("POST", `/purchase-orders/${order.id}/receipt`, body, context);
  order = answer.purchaseOrder!;
  return answer;
};
/**
 * Gives each note a series of its own, so that several with number 123 remain different notes.
 */
let notes = 0;
/** The supplier's note as it waits to be accepted. */
const noteOf = (quantidade: number, more: NfeJson = {}) =>
  shop.records(NfeSchema).create({
    tipo: "nfeentrada",
    situacao: "PENDENTE",
    numero: 123,
    serie: ++notes,
    pessoa: { nome: "Vidros Sul", cpfCnpj: "12345678000195" },
    produtos: [
      {
        id: "1",
        produtoId: jar,
        produtoNomeNfe: "POTE",
        quantidade,
        valorUnitario: 10,
        total: quantidade * 10,
        valorFrete: 50,
        descontoRateado: 25,
      },
    ],
    ...more,
  });
/**
 * Does not touch `order`: a test that needs the receipts made by a note must read the order again.
 */
const accept = async ({ id }: NfeJson) =>
  (await ask<{ nfe: NfeJson }>("POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda" })).nfe;

it("what was ordered is known in the supplier's own words by its quantity and price, unless two things have the same", async () => {
  await step("issue");
  const sent = (quantidade: number, valorUnitario = 10) => ({
    produtoNomeNfe: `VD CIL 500 ${quantidade}`,
    un: "PC",
    quantidade,
    valorUnitario,
  });
  const linked = (...produtos: object[]) =>
    linkMissing(shop, noteOf(0, { produtos })).produtos!.map(({ produtoId = "" }) => produtoId);
  // The order has 120 jars open at 10.00. Only the line with both numbers is linked; 60 pieces fit
  // nothing, though the unit price does.
  expect(linked(sent(120), sent(60))).toEqual([jar, ""]);
  expect(linked(sent(120, 11))).toEqual([""]);
  // Two lines fit the one item equally well, so neither is linked rather than the first by chance.
  expect(linked(sent(120), sent(120))).toEqual(["", ""]);
});

it("what somebody has counted before its receipt is registered is in stock once, also after that is undone", async () => {
  await step("issue");
  const count = (path: string, body: object) =>
    ask<{ ajusteEstoque: AjusteEstoqueJson }>("POST", `/ajuste-estoque${path}`, body);
  const { id: ajusteId } = (await count("", { ajusteEstoque: {} })).ajusteEstoque;
  await count("/produto", { ajusteId, produto: { produtoId: jar, quantidade: 69 } });
  await count("/finaliza", { ajusteId });
  // The 69 were counted after the order was issued and may include these 70 jars, so the receipt
  // is refused until countedBefore says. `outcome` turns a refusal into text, where a success
  // gives "done".
  expect(await outcome(receive(70, { invoiceNumber: "883" }))).toContain("JA_CONTADO");
  await receive(70, { invoiceNumber: "883" }, { countedBefore: true });
  // Counted already: the receipt is registered but moves nothing, and so its undoing takes nothing
  // away either.
  expect(stock().quantidadeEstoqueTotal).toBe(69);
  await step("undo-receipt", { receiptId: order.receipts![0]!.id });
  expect(stock().quantidadeEstoqueTotal).toBe(69);
  await receive(70, { invoiceNumber: "883" }, { countedBefore: false });
  expect(stock().quantidadeEstoqueTotal).toBe(139);
});

it("goods that were received or noted as a wrong product, and put right since, enter once as the right one", async () => {
  await step("issue");
  const [wrong, lid] = [jar, shop.records(ProdutoSchema).create({ nome: "Tampa", un: "UN", situacao: "ATIVO" }).id!];
  const held = () => [wrong, lid].map((id) => shop.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0);
  await receive(70, { invoiceNumber: "881" });
  // Moves the received 70 from jar to lid. `jar` is then pointed at the lid, so that noteOf and
  // stock() speak of the right product.
  correctDocument(shop, { origem: "COMPRA", origemId: order.id!, motivo: "Eram tampas" }, wrong, lid);
  jar = lid;
  await accept(noteOf(70, { numero: 881 }));
  // The note adds no pieces but sets the cost: (70 × 10 + 50 - 25) / 70 = 10.3571.
  expect([held(), stock().custoMedio]).toEqual([[0, 70], 10.3571]);

  // The same the other way round: the note comes first with lids, is corrected to jars, and the
  // receipt of 50 jars then finds them there.
  const other = await accept(noteOf(50, { numero: 882 }));
  correctDocument(shop, { origem: "NFE_ENTRADA", origemId: other.id!, motivo: "Eram potes" }, lid, wrong);
  await receive(50, { invoiceNumber: "882" });
  expect(held()).toEqual([50, 70]);
});

it("a delivery enters stock once, in parts, over a broken line, and although its note is accepted too", async () => {
  expect(order).toMatchObject({ status: "PURCHASE_ORDER_STATUS_DRAFT", subtotalAmount: 1200, totalAmount: 1225 });
  expect(await outcome(receive(70))).toContain("Emita o pedido antes");
  await step("issue");
  expect(quantitiesOnOrder(shop).get(jar)).toBe(120);
  expect(await outcome(receive(70, { invoiceNumber: "" }))).toContain("Informe o número ou a chave");
  await receive(70);
  expect(order.status).toBe("PURCHASE_ORDER_STATUS_PARTIAL");
  // The cost includes freight and discount, 1225 / 120, while the last purchase price is the bare
  // unit price.
  expect(stock()).toMatchObject({ quantidadeEstoqueTotal: 70, custoMedio: 10.208333, precoUltimaCompra: 10 });
  // The answer is lost, and the dialog sends the same once more.
  const same = () => new Context(companies.store, { user: shop.user, orgId: "shop", requestId: `receipt ${order.id}` });
  // Both calls carry one request id, so the second is answered without being carried out: two
  // receipts and 120 pieces, not three and 170.
  await receive(50, {}, {}, same());
  await receive(50, {}, {}, same());
  expect(order).toMatchObject({
    status: "PURCHASE_ORDER_STATUS_RECEIVED",
    receipts: [{}, {}],
    items: [{ receivedQuantity: 120 }],
  });
  expect(stock().quantidadeEstoqueTotal).toBe(120);

  const note = await accept(noteOf(120));
  expect(note.eventos?.[0].descricao).toBe(
    `Pote: 120 UN já no estoque pelo recebimento do pedido de compra ${order.number}.`,
  );
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  expect(stock().custoMedio).toBeCloseTo(1225 / 120, 3);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  // The receipts brought these goods and keep them when the note is taken back; the cost returns
  // to that of the order.
  expect(stock()).toMatchObject({ quantidadeEstoqueTotal: 120, custoMedio: 10.208333 });
  shop.records(NfeSchema).remove(note.id!);
});

it("the history names whoever has changed a price, also after a colleague has saved the order", async () => {
  const id = order.id!;
  const [item] = order.items!;
  const bia = new Context(companies.store, { user: { ...shop.user, id: "bia", name: "Bia" }, orgId: "shop" });
  const save = (notes: string) => changePurchaseOrder(shop, id, (stored) => ({ ...stored, notes }));
  const price = (unitPrice: number) =>
    changePurchaseOrder(bia, id, (stored) => ({ ...stored, items: [{ ...item, unitPrice }] }), { version: false });
  // Stored with `version: false`, as the item routes do. These steps must still be told one by one
  // under Bia's name after someone else has saved.
  price(12);
  price(14);
  save("Entregar cedo");
  const told = purchaseOrders(shop)
    .versions(id)
    .map(({ userName, data }) => [userName, (data as PurchaseOrderJson).items![0]!.unitPrice]);
  // Newest first. Without an entry of Bia's own for 14, the save of the notes would make it look
  // as if the other user had set that price.
  expect(told).toEqual([
    [shop.user.name, 14],
    ["Bia", 14],
    ["Bia", 12],
    [shop.user.name, 10],
  ]);
});

it("a receipt behind its note brings only what the note did not", async () => {
  await step("issue");
  const note = await accept(noteOf(100));
  expect(note.eventos?.map(({ descricao }) => descricao)).toEqual([
    expect.stringContaining(`recebidas no pedido de compra ${order.number}`),
  ]);
  // The note counted 100 of the 120 on the order, which leaves 20 to wait for.
  expect([stock().quantidadeEstoqueTotal, quantitiesOnOrder(shop).get(jar)]).toEqual([100, 20]);
  const { avisos } = await receive(70);
  expect(avisos).toEqual(["Pote: 70 UN já no estoque pela nota 123."]);
  // With this the receipts reach 120 against a note of 100: 30 of these 50 are there already and
  // 20 enter.
  await receive(50);
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  // Without its note the goods are still there: the receipts stand for them.
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  await accept(note);
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  shop.records(NfeSchema).remove(note.id!);
});

it("a note that nobody has counted is what was ordered before it, and not what was ordered since; whoever knows better frees it", async () => {
  await step("issue");
  // Issued a day before the order was made, so it cannot be its delivery and 120 stay on order.
  // The second note has no such date and takes 100 of them.
  const note = await accept(noteOf(100, { dataHoraEmissao: new Date(Date.now() - 86_400_000).toISOString() }));
  expect(quantitiesOnOrder(shop).get(jar)).toBe(120);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  await accept(noteOf(100));
  expect(quantitiesOnOrder(shop).get(jar)).toBe(20);
  // Read from the store, since accept has not refreshed `order`; the receipt found here was made
  // by the note.
  const { receipts } = shop.records(PurchaseOrderSchema).get(order.id!);
  await step("undo-receipt", { receiptId: receipts![0]!.id });
  expect(order).toMatchObject({ status: "PURCHASE_ORDER_STATUS_ISSUED", items: [{ receivedQuantity: 0 }] });
  expect(stock().quantidadeEstoqueTotal).toBe(100);
  for (const { id } of shop.records(NfeSchema).list({})) shop.records(NfeSchema).remove(id!);
});

it("an order that was phoned, and never issued here, has come with the note that brings just its goods", async () => {
  const statusAfter = async (quantity: number, numero: number) => {
    await accept(noteOf(quantity, { numero }));
    return purchaseOrders(shop).get(order.id!).status;
  };
  // The array is evaluated from left to right, so the note of 100 comes first and leaves the draft
  // alone; 120 is just what was ordered and completes it. Both enter stock: 100 + 120 = 220.
  expect([await statusAfter(100, 501), await statusAfter(120, 502)]).toEqual([
    "PURCHASE_ORDER_STATUS_DRAFT",
    "PURCHASE_ORDER_STATUS_RECEIVED",
  ]);
  // Suggestions ask for them again.
  expect([stock().quantidadeEstoqueTotal, quantitiesOnOrder(shop, { withDrafts: true }).get(jar) ?? 0]).toEqual([
    220, 0,
  ]);
});

it("the rest of a note belongs to the order that has received a part of it, until the note is taken back", async () => {
  await step("issue");
  await receive(70);
  const note = await accept(noteOf(120));
  // Asks the server, because the second receipt is made by accepting the note and `order` does not
  // know of it.
  const now = () =>
    ask<{ purchaseOrder: PurchaseOrderJson }>("GET", `/purchase-orders/${order.id}`).then(
      (answer) => answer.purchaseOrder,
    );
  // 70 were counted by hand, and the note of 120 adds the other 50 as a receipt marked `fromNote`.
  // Undoing the note takes exactly this one away again.
  expect(await now()).toMatchObject({
    status: "PURCHASE_ORDER_STATUS_RECEIVED",
    items: [{ receivedQuantity: 120 }],
    receipts: [{}, { fromNote: true }],
  });
  expect([stock().quantidadeEstoqueTotal, quantitiesOnOrder(shop).get(jar) ?? 0]).toEqual([120, 0]);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  expect(await now()).toMatchObject({
    status: "PURCHASE_ORDER_STATUS_PARTIAL",
    items: [{ receivedQuantity: 70 }],
    receipts: [{}],
  });
  expect(stock().quantidadeEstoqueTotal).toBe(70);
  shop.records(NfeSchema).remove(note.id!);
});

it("goods of one note for two orders enter once, and belong to the order in which somebody counts them", async () => {
  await step("issue");
  await receive(70);
  const note = await accept(noteOf(120));
  // Remembered by its id, as `order` means the second order with the same goods from here on.
  const first = order.id;
  const { number: _, ...same } = order;
  order = (await ask<{ purchaseOrder: PurchaseOrderJson }>("POST", "/purchase-orders", { purchaseOrder: same }))
    .purchaseOrder;
  await step("issue");
  // The note's other 50 had gone to the first order. Counting them on the second moves them there:
  // stock stays at 120, and the first falls back to 70.
  await receive(50);
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  expect(shop.records(PurchaseOrderSchema).get(first!).items).toMatchObject([{ receivedQuantity: 70 }]);
  shop.records(NfeSchema).remove(note.id!);
});

it("goods of a supplier without CNPJ enter once; where his name does not tell, somebody says whether they are the same", async () => {
  const vendor = (vendorName: string) => ({ ...order, vendorId: "", vendorTaxId: "", vendorName });
  const orders = shop.records(PurchaseOrderSchema);
  await step("issue");
  // Written straight to the record, past the rules that would refuse another supplier on an issued
  // order.
  orders.update(order.id!, vendor("Vidros Sul"));
  await receive(36);
  const note = await accept(noteOf(36));
  expect(stock().quantidadeEstoqueTotal).toBe(36);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  // Now the name fits no longer, and without a CNPJ nothing tells whether it is one delivery, so
  // accepting asks.
  orders.update(order.id!, { ...orders.get(order.id!), vendorName: "Seu Zé" });
  expect(await outcome(accept(note))).toContain(
    `MESMA_ENTREGA: Estas mercadorias já entraram pelo pedido de compra ${order.number}?`,
  );
  // Taken as another delivery, the 36 of the note come on top: 72. With SIM below they are the
  // same 36 again.
  await ask("POST", "/nfe-entrada/aceitar", {
    id: note.id,
    naturezaOperacao: "Compra para revenda",
    mesmaEntrega: "NAO",
  });
  expect(stock().quantidadeEstoqueTotal).toBe(72);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  await ask("POST", "/nfe-entrada/aceitar", {
    id: note.id,
    naturezaOperacao: "Compra para revenda",
    mesmaEntrega: "SIM",
  });
  expect(stock().quantidadeEstoqueTotal).toBe(36);
  shop.records(NfeSchema).remove(note.id!);
});

it("goods of one note in boxes of two sizes cost together what the note says, whatever was received before it", async () => {
  await step("issue");
  await receive(100);
  const box = { produtoId: jar, produtoNomeNfe: "POTE", un: "CX", conversaoUn: "UN" };
  // 3 boxes of 25 and 1 of 50 make 125 jars, of which 100 are in stock, so 25 enter. The cost is
  // that of the whole note, (750 + 400) / 125 = 9.2, and not a mix with the 10.208333 of the
  // receipt.
  const note = await accept(
    noteOf(0, {
      produtos: [
        { ...box, id: "1", quantidade: 3, conversaoFator: 25, total: 750 },
        { ...box, id: "2", quantidade: 1, conversaoFator: 50, total: 400 },
      ],
    }),
  );
  expect(stock()).toMatchObject({ quantidadeEstoqueTotal: 125, custoMedio: 9.2 });
  shop.records(NfeSchema).remove(note.id!);
});

it("what is left of several receipts costs what their note says", async () => {
  await step("issue");
  await receive(70);
  await receive(50);
  // Sells 100 of the 120, so that just 20 are left for the note to reprice. Their cost must become
  // 1440 / 120 = 12 and return to 1225 / 120 when the note is undone.
  moveStock(shop, { origem: "VENDA", origemId: order.id! }, [{ lineId: "1", produtoId: jar, quantidade: -100 }]);
  const item = { id: "1", produtoId: jar, produtoNomeNfe: "POTE", quantidade: 120, valorUnitario: 12, total: 1440 };
  const note = await accept(noteOf(120, { produtos: [item] }));
  expect(stock().custoMedio).toBeCloseTo(12, 3);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  expect(stock().custoMedio).toBeCloseTo(1225 / 120, 3);
  shop.records(NfeSchema).remove(note.id!);
});

it("what is made of a received kit costs what its note says", async () => {
  const { id: loose = "" } = shop.records(ProdutoSchema).create({ nome: "Mel a granel", un: "KG" });
  // Each jar stands for 2 kg of the loose product, whose stock is what moves: 120 jars make 240 kg
  // at 1225 / 240 = 5.104167.
  shop
    .records(ProdutoSchema)
    .update(jar, { ...stock(), composto: true, composicao: [{ id: "1", itemId: loose, quantidade: 2 }] });
  const held = () => shop.records(ProdutoSchema).get(loose);
  await step("issue");
  await receive(120);
  expect(held()).toMatchObject({ quantidadeEstoqueTotal: 240, custoMedio: 5.104167 });
  const note = await accept(noteOf(120));
  expect(held().custoMedio).toBeCloseTo(1225 / 240, 3);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`);
  expect(held()).toMatchObject({ quantidadeEstoqueTotal: 240, custoMedio: expect.closeTo(5.104167, 5) });
  shop.records(NfeSchema).remove(note.id!);
});

it("the note fills those batches that the receipt has left out", async () => {
  shop.records(ProdutoSchema).update(jar, { ...stock(), hasBatchControl: true });
  await step("issue");
  await receive(6, { items: [{ itemId: order.items![0].id, quantity: 6, batch: { batchNumber: "B" } }] });
  // The receipt knew 6 of batch B. The note names 9 of B and 4 of A, so 3 and 4 enter and the
  // total is 13, not 19.
  const lots = [
    { lote: "B", quantidade: 9 },
    { lote: "A", quantidade: 4 },
  ];
  const note = noteOf(13);
  shop.records(NfeSchema).update(note.id!, { ...note, produtos: [{ ...note.produtos![0], rastro: lots }] });
  await accept(note);
  const held = shop
    .records(BatchSchema)
    .list({ match: { productId: jar } })
    .map(({ batchNumber, quantity }) => [batchNumber, quantity]);
  expect([stock().quantidadeEstoqueTotal, Object.fromEntries(held)]).toEqual([13, { A: 4, B: 9 }]);
  shop.records(NfeSchema).remove(note.id!);
});

it("a supplier who asks more than was agreed does not go unseen", async () => {
  await step("issue");
  const item = { id: "1", produtoId: jar, produtoNomeNfe: "POTE", quantidade: 10, valorUnitario: 12, total: 120 };
  const note = await accept(noteOf(10, { produtos: [item] }));
  // The order says 10, the note 12. The dots after R$ match whichever space the money format puts
  // there.
  expect(note.eventos?.at(-1)?.descricao).toMatch(/^Pote custa R\$.12,00 por UN nesta nota, e R\$.10,00 no pedido/);
  shop.records(NfeSchema).remove(note.id!);
});

it("a receipt makes the note that is accepted as usual, with all goods that came with it", async () => {
  await step("issue");
  await receive(20, { invoiceNumber: "900" });
  await receive(50, { invoiceNumber: "0900/1" }, { generateNfeEntrada: true });
  await receive(50, { invoiceNumber: "900" }, { generateNfeEntrada: true });
  const made = shop.records(NfeSchema).list({ match: { numero: 900 } });
  // "0900/1" and "900" are one number here, so there is a single note, and the first receipt
  // points to it though it asked for none. Total 1225 means all 120 jars with freight and
  // discount.
  expect(made).toMatchObject([
    { id: order.receipts![0].nfeId, situacao: "PENDENTE", total: 1225, pessoa: { nome: "Vidros Sul" } },
  ]);
  await accept(made[0]);
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  expect(shop.records(ContasSchema).count()).toBe(0);
});

it("two suppliers without CNPJ have a note each, though both call it number 700", async () => {
  const made: string[] = [];
  for (const vendorName of ["Seu Zé", "Tio Beto"]) {
    const purchaseOrder = {
      ...vendorFields(shop.records(PersonSchema).create({ name: vendorName })),
      items: [{ productId: jar, quantity: 12, unitPrice: 10 }],
    };
    order = (await ask<{ purchaseOrder: PurchaseOrderJson }>("POST", "/purchase-orders", { purchaseOrder }))
      .purchaseOrder;
    await step("issue");
    // Without a CNPJ the number alone would merge both deliveries into one note of 240; the
    // supplier's name has to keep them apart.
    await receive(12, { invoiceNumber: "700" }, { generateNfeEntrada: true });
    made.push(order.receipts![0].nfeId!);
  }
  expect(made.map((id) => shop.records(NfeSchema).get(id))).toMatchObject([
    { total: 120, pessoa: { nome: "Seu Zé" } },
    { total: 120, pessoa: { nome: "Tio Beto" } },
  ]);
});

it("two people at one delivery, and more goods than ordered, are asked about first", async () => {
  await step("issue");
  // knownReceipts is the number of receipts that the sender has seen. With 0 the first passes and
  // the second is refused, as one exists by then.
  await receive(70, {}, { knownReceipts: 0 });
  expect(await outcome(receive(70, {}, { knownReceipts: 0 }))).toContain("RECEIPT_MEANWHILE: shop.admin registrou");
  // Now the number is right, but 70 + 60 = 130 exceeds 120. The refusal changes nothing;
  // acceptExcess lets the same receipt through.
  expect(await outcome(receive(60, {}, { knownReceipts: 1 }))).toContain(
    "MORE_THAN_ORDERED: Chegou mais do que foi pedido. Pote: pedido 120 UN, recebido 130 UN.",
  );
  expect(stock().quantidadeEstoqueTotal).toBe(70);
  await receive(60, {}, { knownReceipts: 1, acceptExcess: true });
  expect(stock().quantidadeEstoqueTotal).toBe(130);
});

it("an item that is sent again after a lost answer is one item, as it was typed last", async () => {
  const add = (quantity: number) =>
    ask<{ purchaseOrder: PurchaseOrderJson }>("POST", `/purchase-orders/${order.id}/items`, {
      item: { id: "own", productId: jar, quantity, unitPrice: 1 },
    });
  await add(3);
  // The second call replaces the item with id "own": 1225 + 5 × 1 = 1230. Added twice, it would be
  // 1233.
  expect((await add(5)).purchaseOrder).toMatchObject({ totalAmount: 1230, items: [{}, { id: "own", quantity: 5 }] });
});

it("nobody issues another order than the one on his screen, and whoever has changed it is named", async () => {
  const shown = order;
  companies.system.users.create({ ...shop.user, name: "Elisa" }, "elisa");
  const elisa = companies.as("elisa");
  await new Promise((resolve) => setTimeout(resolve, 5));
  const item = { productId: jar, quantity: 30, unitPrice: 12 };
  await ask("POST", `/purchase-orders/${order.id}/items`, { item }, elisa);
  // 30 × 12 = 360 more makes 1585, the amount the refusal has to name.
  expect(await outcome(step("issue", { shown }))).toMatch(
    /CHANGED_MEANWHILE: O pedido mudou.*agora é Vidros Sul, R\$.1\.585,00/,
  );
  const { purchaseOrder } = await ask<{ purchaseOrder: PurchaseOrderJson }>("GET", `/purchase-orders/${order.id}`);
  expect(await step("issue", { shown: purchaseOrder })).toMatchObject({
    status: "PURCHASE_ORDER_STATUS_ISSUED",
    createdByName: `${shop.user.name}, Elisa`,
  });
});

it("an old page saves its header only, and nothing that the supplier was told", async () => {
  const old = order;
  await step("issue");
  await receive(70);
  const save = (purchaseOrder: PurchaseOrderJson) =>
    ask<{ purchaseOrder: PurchaseOrderJson }>("PUT", `/purchase-orders/${order.id}`, { purchaseOrder });
  const { purchaseOrder } = await save({ ...old, notes: "Entregar de manhã" });
  // The page sends its old items and draft state along, yet the stored ones must win, so that the
  // goods counted since survive.
  expect(purchaseOrder).toMatchObject({
    notes: "Entregar de manhã",
    status: "PURCHASE_ORDER_STATUS_PARTIAL",
    receipts: [{}],
    items: [{ receivedQuantity: 70 }],
    totalAmount: 1225,
  });
  // The discount is among the members closed after issue: 100 against the stored 25 is a real
  // change, unlike the equal values above.
  expect(await outcome(save({ ...old, discountAmount: 100 }))).toContain("já foi emitido");
  expect(
    await outcome(ask("POST", `/purchase-orders/${order.id}/items`, { item: { productId: jar, quantity: 1 } })),
  ).toContain("já foi emitido");
  // Goods have arrived, so the order can be closed but not cancelled. Closed, it no longer counts
  // as on order, though 50 did not come.
  expect(await outcome(step("cancel", { reason: "Demorou" }))).toContain("Encerre-o");
  await step("close", { reason: "O resto não vem" });
  expect(order.status).toBe("PURCHASE_ORDER_STATUS_CLOSED");
  expect(quantitiesOnOrder(shop).get(jar)).toBeUndefined();
});

it("an order above the limit is issued with consent, which ends where the order grows", async () => {
  const config = shop.records(ConfigSchema).get("shop");
  // The limit equals the order's total, so the test also holds that reaching it is enough.
  shop.records(ConfigSchema).update("shop", {
    ...config,
    compras: { emissaoPedidoExigeAprovacao: true, emissaoPedidoValorMinimoAprovacao: 1225 },
  });
  const group = shop
    .records(UserGroupSchema)
    .create({ name: "Compras", permissions: { "compras.pedido.altera": {}, "compras.pedido.consulta": {} } });
  const admin = companies.system.users.get("shop.admin");
  companies.system.users.create(
    {
      name: "Comprador",
      email: "c@x.example",
      username: "buyer",
      defaultOrgId: "shop",
      orgs: { shop: { ...admin.orgs!.shop, groupId: group.id } },
    },
    "buyer",
  );
  const buyer = companies.as("buyer");
  const issue = () => outcome(ask("POST", `/purchase-orders/${order.id}/issue`, {}, buyer));
  expect(await issue()).toContain(`APPROVAL_REQUIRED: Pedido de compra ${order.number} soma R$ 1.225,00.`);
  const { approval } = await ask<{ approval: { id: string } }>(
    "POST",
    "/approvals",
    { approval: { type: "compras.pedido.aprovacao", recordId: order.id } },
    buyer,
  );
  // On Friday evening he asks, and on Monday morning he gets it.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 63 * 3_600_000 });
  // Decided by the administrator, 63 hours after it was asked: the request must not lapse over a
  // weekend.
  await ask("POST", `/approvals/${approval.id}/decide`, { approved: true });
  vi.useRealTimers();
  const [item] = order.items!;
  const change = (quantity: number, unitPrice = item.unitPrice) =>
    ask("PUT", `/purchase-orders/${order.id}/items/${item.id}`, { item: { ...item, quantity, unitPrice } });
  // 130 jars make 1325, more than was approved. The next change keeps the total at 1225, 60 × 20 +
  // 25, but at double the unit price, and needs consent too.
  await change(130);
  expect(await issue()).toContain("APPROVAL_REQUIRED");
  await change(60, item.unitPrice! * 2);
  expect(await issue()).toContain("APPROVAL_REQUIRED");
  await change(120);
  // Nor does it hold for anybody else's goods.
  const supply = (vendorId?: string) =>
    ask("PUT", `/purchase-orders/${order.id}`, { purchaseOrder: { vendorId }, updateMask: { paths: ["vendor_id"] } });
  await supply(shop.records(PersonSchema).create({ name: "Vidros Norte", status: "PERSON_STATUS_ACTIVE" }).id);
  expect(await issue()).toContain("APPROVAL_REQUIRED");
  // Back at what was approved, 120 jars at 10 from the same supplier, the old consent holds again.
  await supply(order.vendorId);
  expect(await issue()).toBe("done");
  // What comes on top of the order is bought as well.
  const permissions = { ...group.permissions, "compras.pedido.recebe": {} };
  shop.records(UserGroupSchema).update(group.id!, { ...group, permissions });
  const more = { invoiceNumber: "77", items: [{ itemId: item.id, quantity: 121 }] };
  // One jar more than the 120 approved is refused although acceptExcess is set; exactly 120 pass.
  expect(await outcome(receive(121, more, { acceptExcess: true }, buyer))).toContain("APPROVAL_REQUIRED");
  await receive(120, {}, {}, buyer);
  // Put back for the tests that follow, since they share the company.
  shop.records(ConfigSchema).update("shop", config);
});

it("rows become one draft for each supplier, and the list takes a day as a whole", async () => {
  const { vendorId } = order;
  // The first two agree in product, price and supplier and become one line, 12 × 9 = 108. The
  // third has no supplier and gets a draft of its own.
  const rows = [
    { productId: jar, quantity: 5, unitPrice: 9, vendorId },
    { productId: jar, quantity: 7, unitPrice: 9, vendorId },
    { productId: jar, quantity: 1 },
  ];
  const made = makePurchaseOrders(shop, rows);
  expect(made).toMatchObject([
    { vendorName: "Vidros Sul", totalAmount: 108, items: [{ quantity: 12 }] },
    { vendorId: "", items: [{ quantity: 1 }] },
  ]);
  // Counts drafts too: 120 of the order from beforeEach + 12 + 1.
  expect(quantitiesOnOrder(shop, { withDrafts: true }).get(jar)).toBe(133);
  await step("issue");
  // Start of the local day in seconds. Both limits are this same moment, and the order issued
  // later today is still found, because the upper one is taken as the end of its day.
  const midnight = Math.floor(new Date().setHours(0, 0, 0, 0) / 1000);
  const { purchaseOrderList, total } = await ask<{ purchaseOrderList: PurchaseOrderJson[]; total: string }>(
    "POST",
    "/purchase-orders/list",
    {
      filter: { main: order.number },
      vendorId,
      statuses: ["PURCHASE_ORDER_STATUS_ISSUED"],
      issueDateGte: { seconds: midnight },
      issueDateLte: { seconds: midnight },
    },
  );
  expect([purchaseOrderList.map(({ id }) => id), total]).toEqual([[order.id], "1"]);
});

it("a receipt that was typed wrong is taken back while its goods are there, and a closed order goes on", async () => {
  await step("issue");
  expect(await outcome(ask("DELETE", `/produtos/${jar}`, {}))).toContain("o pedido de compra");
  const { avisos } = await receive(4, { invoiceNumber: "S/N" });
  expect(avisos).toEqual([expect.stringContaining("Lance em Contas a pagar")]);
  await receive(10, { invoiceNumber: "84305" }, { generateNfeEntrada: true });
  const undo = () => outcome(step("undo-receipt", { receiptId: order.receipts!.at(-1)!.id }));
  expect(await undo()).toContain("gerou a nota de entrada 84305");
  shop.records(NfeSchema).hide(order.receipts!.at(-1)!.nfeId!);
  expect(await undo()).toBe("done");
  expect([stock().quantidadeEstoqueTotal, order]).toMatchObject([
    4,
    { status: "PURCHASE_ORDER_STATUS_PARTIAL", receipts: [{}], items: [{ receivedQuantity: 4 }] },
  ]);
  await step("close", { reason: "O resto não vem" });
  await step("reopen");
  await receive(6, { invoiceNumber: "84306" }, { generateNfeEntrada: true });
  shop.records(NfeSchema).hide(order.receipts!.at(-1)!.nfeId!);
  // The deleted note leaves no hole in the next one.
  await receive(1, { invoiceNumber: "84306" }, { generateNfeEntrada: true });
  // The last receipt's note must carry the 6 from the receipt whose note was hidden as well as its
  // own 1.
  expect(shop.records(NfeSchema).get(order.receipts!.at(-1)!.nfeId!).produtos).toMatchObject([
    { quantidade: 6 },
    { quantidade: 1 },
  ]);
  shop.records(ProdutoSchema).hide(jar);
  expect(await outcome(receive(1, { invoiceNumber: "84307" }))).toContain("Pote foi excluído do cadastro");
});

it("the price of a purchase goes with it, also when its note had named another one", async () => {
  // Versions and movements are told apart by their time.
  const pause = () => new Promise((done) => setTimeout(done, 3));
  const price = () => stock().precoUltimaCompra;
  await step("issue");
  await pause();
  await receive(120);
  await pause();
  const note = noteOf(120);
  await accept(note);
  // The note's freight and discount are part of its price, 1225 / 120 to four places. Taking the
  // papers back goes through the prices in reverse: 10 from the receipt, then 0 with no purchase
  // left.
  expect(price()).toBe(10.2083);
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`, {});
  expect(price()).toBe(10);
  await step("undo-receipt", { receiptId: order.receipts![0]!.id });
  expect(price()).toBe(0);
});

it("who accepts a note with other goods than were ordered is told of the order that still waits", async () => {
  await step("issue");
  const other = shop.records(ProdutoSchema).create({ nome: "Pote de outra marca", un: "UN", situacao: "ATIVO" }).id!;
  const [line] = noteOf(120).produtos!;
  const { eventos = [] } = await accept(noteOf(120, { produtos: [{ ...line, produtoId: other }] }));
  expect(eventos.map(({ descricao }) => descricao).join()).toMatch(/Nada do que se espera .*encerre o pedido/);
});

it("who accepts a note with goods of a cancelled order is told that nobody wants them any more, unless they were ordered anew", async () => {
  const texts = async () => (await accept(noteOf(120))).eventos?.map(({ descricao }) => descricao).join() ?? "";
  await step("issue");
  await step("cancel", { reason: "Comprado de outro" });
  expect(await texts()).toMatch(/com Pote, foi cancelado \(Comprado de outro\).*devolva-a/);
  // Without id and status the copy is created as a new order. While it waits for the same jars,
  // the cancelled one is not worth a word.
  const { id: _, status: _1, items = [], ...again } = order;
  order = (
    await ask<{ purchaseOrder: PurchaseOrderJson }>("POST", "/purchase-orders", { purchaseOrder: { ...again, items } })
  ).purchaseOrder;
  await step("issue");
  expect(await texts()).not.toContain("cancelado");
});

it("goods that got variations since they were ordered come in as the named one, and the rest stays open", async () => {
  await step("issue");
  const variations = { p: { attributes: { Tamanho: "P" } }, g: { attributes: { Tamanho: "G" } } };
  const { produto } = await ask<{ produto: ProdutoJson }>("PUT", "/produtos", {
    id: jar,
    produto: { ...stock(), variations },
  });
  const [small, large] = ["P", "G"].map(
    (size) => Object.values(produto.variations!).find(({ attributes }) => attributes!.Tamanho === size)!.id!,
  );
  const there = () => [jar, small, large].map((id) => shop.records(ProdutoSchema).get(id!).quantidadeEstoqueTotal ?? 0);
  // Counts on the first item, which after a split is the rest without a size.
  const come = (quantity: number, variationProductId?: string) =>
    receive(quantity, { invoiceNumber: "901", items: [{ itemId: order.items![0]!.id, quantity, variationProductId }] });
  expect(await outcome(come(50))).toContain("Escolha a variação");
  await come(50, small);
  // The ordered line is split: 50 become small and received, 70 stay open without a size. The
  // parts add up to 120, so the total is still 1225.
  expect(order).toMatchObject({
    status: "PURCHASE_ORDER_STATUS_PARTIAL",
    totalAmount: 1225,
    items: [
      { productName: "Pote", quantity: 70, receivedQuantity: 0 },
      { variationProductId: small, quantity: 50, receivedQuantity: 50 },
    ],
  });
  await come(70, large);
  expect([order.status, there()]).toEqual(["PURCHASE_ORDER_STATUS_RECEIVED", [120, 50, 70]]);
  await step("undo-receipt", { receiptId: order.receipts!.at(-1)!.id });
  expect(there()).toEqual([50, 50, 0]);
  // The wrong one was named: all of the rest is small too.
  await come(70, small);
  expect([order.status, there()]).toEqual(["PURCHASE_ORDER_STATUS_RECEIVED", [120, 120, 0]]);
  // Newest first, over a copy of the list, because `step` replaces `order` on each round. In the
  // end the split lines are one of 120 again.
  for (const { id: receiptId } of order.receipts!.toReversed()) await step("undo-receipt", { receiptId });
  expect([order.items, there()]).toEqual([
    [expect.objectContaining({ productName: "Pote", quantity: 120, receivedQuantity: 0 })],
    [0, 0, 0],
  ]);
});

/** The jars get two sizes; answers their ids. */
async function giveSizes(): Promise<[small: string, large: string]> {
  const variations = { p: { attributes: { Tamanho: "P" } }, g: { attributes: { Tamanho: "G" } } };
  const { produto } = await ask<{ produto: ProdutoJson }>("PUT", "/produtos", {
    id: jar,
    produto: { ...stock(), variations },
  });
  // Relies on the answer keeping the order in which the sizes were sent.
  const [small, large] = Object.values(produto.variations!).map(({ id }) => id!);
  return [small!, large!];
}
const bySize = (...sizes: string[]) =>
  sizes.map((id) => shop.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0);
/** As many suppliers write it: one line for all sizes. */
const noteOfAll = (variationProductId: string, more: NfeJson = {}) => {
  const note = noteOf(120, more);
  return shop
    .records(NfeSchema)
    .update(note.id!, { ...note, produtos: [{ ...note.produtos![0], variationProductId }] });
};

it.each(["receipt", "note"])(
  "a supplier's one line for all sizes brings nothing twice that people count by size: first the %s",
  async (first) => {
    const [small, large] = await giveSizes();
    // Together with the change below the order has 50 small and 70 large, 120 in all, as many as
    // the note's one line.
    const item = { productId: jar, variationProductId: large, unit: "UN", quantity: 70, unitPrice: 10 };
    await step("items", { item });
    const [one, other] = order.items!;
    await ask("PUT", `/purchase-orders/${order.id}/items/${one!.id}`, {
      item: { ...one, variationProductId: small, quantity: 50 },
    });
    await step("issue");
    const items = [
      { itemId: one!.id, quantity: 50 },
      { itemId: other!.id, quantity: 70 },
    ];
    const note = noteOfAll(small);
    if (first === "receipt") await receive(0, { items });
    await accept(note);
    if (first === "note") await receive(0, { items });
    // The note names small for all 120, which fits neither line. Compared by size it would add 70
    // small ones; the sizes must be taken together.
    expect([order.status, stock().quantidadeEstoqueTotal]).toEqual(["PURCHASE_ORDER_STATUS_RECEIVED", 120]);
    await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`, {});
    expect(bySize(small, large)).toEqual([50, 70]);
  },
);

it("a supplier's one line for all sizes brings nothing twice that a count has found by size", async () => {
  const [small, large] = await giveSizes();
  const note = noteOfAll(small, { dataHoraEmissao: new Date(Date.now() - 3_600_000).toISOString() });
  const { ajusteEstoque } = await ask<{ ajusteEstoque: { id: string } }>("POST", "/ajuste-estoque", {
    ajusteEstoque: { motivo: "Domingo" },
  });
  for (const [variationProductId, quantidade] of [
    [small, 50],
    [large, 70],
  ])
    await ask("POST", "/ajuste-estoque/produto", {
      ajusteId: ajusteEstoque.id,
      produto: { produtoId: jar, variationProductId, quantidade },
    });
  await ask("POST", "/ajuste-estoque/finaliza", { ajusteId: ajusteEstoque.id });
  const body = { id: note.id, naturezaOperacao: "Compra para revenda" };
  expect(await outcome(ask("POST", "/nfe-entrada/aceitar", body))).toContain("já foram contadas no ajuste");
  // With SIM the 50 and 70 found by size stand for the note's 120, and nothing moves.
  await ask("POST", "/nfe-entrada/aceitar", { ...body, mesmaEntrega: "SIM" });
  expect(bySize(small, large)).toEqual([50, 70]);
  // What somebody has taken out again lies there no more: it comes with its note.
  await ask("POST", `/nfe-entrada/${note.id}/desfazer-aceite`, {});
  const gone = [small, large].map((variationProductId, index) => ({
    variationProductId,
    produtoId: jar,
    quantidade: index ? -70 : -50,
  }));
  // Takes all 120 out again. The same answer SIM no longer holds anything back, and the note
  // enters as it is written: 120 small, none large.
  await ask("POST", "/produtos/ajusta-estoque", { motivo: "Quebra", ajusteEstoque: gone });
  await ask("POST", "/nfe-entrada/aceitar", { ...body, mesmaEntrega: "SIM" });
  expect(bySize(small, large)).toEqual([120, 0]);
});

it("goods that were received without the note's number come in no second time, though two notes bring them", async () => {
  await step("issue");
  await receive(120, { invoiceNumber: "S/N" });
  const pessoa = { id: order.vendorId, nome: "Vidros Sul", cpfCnpj: "12345678000195" };
  const parts = [50, 70].map((quantity, index) => noteOf(quantity, { numero: 940 + index, pessoa }));
  const question = `Estas mercadorias já entraram pelo pedido de compra ${order.number}?`;
  for (const { id } of parts) {
    const body = { id, naturezaOperacao: "Compra para revenda" };
    expect(await outcome(ask("POST", "/nfe-entrada/aceitar", body))).toContain(question);
    await ask("POST", "/nfe-entrada/aceitar", { ...body, mesmaEntrega: "SIM" });
  }
  expect(stock().quantidadeEstoqueTotal).toBe(120);
  // Each note has a freight of its own.
  expect(stock().custoMedio).toBeCloseTo((120 * 10 + 2 * 25) / 120, 4);
  const undo = () => outcome(step("undo-receipt", { receiptId: order.receipts![0]!.id }));
  // The receipt holds the goods of two accepted notes and cannot go before them. Afterwards stock
  // is read first and the undo run second, in the order of the array.
  expect(await undo()).toContain("Desfaça antes o aceite");
  for (const { id } of parts) await ask("POST", `/nfe-entrada/${id}/desfazer-aceite`, {});
  expect([stock().quantidadeEstoqueTotal, await undo()]).toEqual([120, "done"]);
});

it("of two notes for one delivery, each takes along only what it has brought", async () => {
  await step("issue");
  const [first, second] = [noteOf(50), noteOf(70, { numero: 124 })];
  await accept(first);
  // The note accepted before brought 50, and this receipt of 120 under the same number adds 70.
  // The second note is then declared the same delivery and brings nothing.
  await receive(120);
  await ask("POST", "/nfe-entrada/aceitar", { id: second.id, naturezaOperacao: "Compra", mesmaEntrega: "SIM" });
  // Last accepted, first undone. The receipt stands for all 120, so stock must not drop at either
  // step.
  for (const { id } of [second, first]) {
    await ask("POST", `/nfe-entrada/${id}/desfazer-aceite`, {});
    expect(stock().quantidadeEstoqueTotal).toBe(120);
  }
});

it.each(["before", "after"])(
  "two notes of one truck bring its goods once, accepted %s the receipt that names one of them",
  async (when) => {
    await step("issue");
    const now = new Date().toISOString();
    const more = { dataHoraEmissao: now, pessoa: { id: order.vendorId, cpfCnpj: "12345678000195" } };
    // 30 + 40 make up the 70 of the receipt, which bears the number of the first one alone.
    const [named, other] = [noteOf(30, more), noteOf(40, { numero: 124, ...more })];
    if (when === "after") await receive(70);
    else for (const note of [other, named]) await accept(note);
    if (when === "before") await receive(70);
    else {
      const body = { id: other.id, naturezaOperacao: "Compra" };
      // Number 124 is not on the receipt, so the rules ask; 123 is, and needs no answer.
      expect(await outcome(ask("POST", "/nfe-entrada/aceitar", body))).toContain("já entraram pelo pedido de compra");
      await ask("POST", "/nfe-entrada/aceitar", { ...body, mesmaEntrega: "SIM" });
      await accept(named);
    }
    expect([stock().quantidadeEstoqueTotal, order.items![0]!.receivedQuantity]).toEqual([70, 70]);
  },
);

it("goods without a note remind of their bill, unless the supplier's last note came after them", async () => {
  await step("issue");
  const told = async () => (await receive(20, { invoiceNumber: "S/N" })).avisos!.join();
  expect(await told()).toContain("Lance em Contas a pagar");
  const { id } = noteOf(20, { pessoa: { id: order.vendorId, cpfCnpj: "12345678000195" } });
  await ask("POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra", mesmaEntrega: "SIM" });
  expect(await told()).not.toContain("Lance em Contas a pagar");
});

it("whoever counts a delivery without its note is told which accepted one has brought just these goods", async () => {
  await step("issue");
  const pessoa = { id: order.vendorId, cpfCnpj: "12345678000195" };
  await accept(noteOf(25, { pessoa }));
  const told = async (quantity: number) => (await receive(quantity, { invoiceNumber: "S/N" })).avisos!.join();
  // 25 is just what the accepted note brought, 20 is not, so the hint comes with the second
  // receipt alone. The calls run in this order and both receipts are kept.
  expect([await told(20), await told(25)]).toEqual([
    expect.not.stringContaining("nota 123"),
    expect.stringContaining("já entraram no estoque pela nota 123"),
  ]);
  // Where such deliveries come in turns, he knows.
  await ask("POST", "/nfe-entrada/aceitar", {
    ...{ id: noteOf(25, { pessoa, numero: 124 }).id, naturezaOperacao: "Compra", mesmaEntrega: "NAO" },
  });
  // The note of 25 accepted with NAO shows that equal deliveries do follow one another, so the
  // hint is left out.
  expect(await told(25)).not.toContain("já entraram no estoque");
});

it("of a delivery in two parts, only what came after the count enters with its note", async () => {
  const note = noteOf(120, { dataHoraEmissao: new Date(Date.now() - 3_600_000).toISOString() });
  const { ajusteEstoque } = await ask<{ ajusteEstoque: { id: string } }>("POST", "/ajuste-estoque", {
    ajusteEstoque: { motivo: "Domingo" },
  });
  const counted = { ajusteId: ajusteEstoque.id, produto: { produtoId: jar, quantidade: 70 } };
  await ask("POST", "/ajuste-estoque/produto", counted);
  await ask("POST", "/ajuste-estoque/finaliza", { ajusteId: ajusteEstoque.id });
  const body = { id: note.id, naturezaOperacao: "Compra para revenda", mesmaEntrega: "SIM" };
  await ask("POST", "/nfe-entrada/aceitar", body);
  // 70 were counted and the note brings 120, so SIM lets the remaining 50 in; it does not hold
  // back the note as a whole.
  expect(stock().quantidadeEstoqueTotal).toBe(120);
});

it("more products than an order has room for are ordered in several, each of which can be changed", async () => {
  // The prices are one cent apart, from 1.00 to 11.00, since rows alike in product, supplier and
  // price would be joined into one item.
  const rows = Array.from({ length: 1001 }, (_, cents) => ({
    productId: jar,
    quantity: 1,
    unitPrice: 1 + cents / 100,
  }));
  const made = makePurchaseOrders(shop, rows);
  // 1000 is thus the most that one order takes, and the change below must pass at exactly that
  // size.
  expect(made.map(({ items }) => items?.length)).toEqual([1000, 1]);
  const { id, ...purchaseOrder } = made[0]!;
  const change = { id, purchaseOrder: { ...purchaseOrder, notes: "Portão 2" }, updateMask: { paths: ["notes"] } };
  expect(await outcome(ask("PUT", `/purchase-orders/${id}`, change))).toBe("done");
});

it("names an order once that should have come, or that nobody has issued: no suggestion asks for its goods meanwhile", async () => {
  // Orders left by other tests would be named as well and spoil the exact lists below.
  for (const { id } of purchaseOrders(shop).list()) purchaseOrders(shop).remove(id!);
  const told = (day: string) => {
    vi.setSystemTime(`${day}T03:00:00-03:00`);
    tellLateOrders(shop);
    // The inbox keeps earlier messages, so a repeated notice would show up here as a second line.
    return inboxOf(shop, "shop.admin").flatMap(({ body = "" }) => /^Pedido de compra \d+, .*/.exec(body)?.[0] ?? []);
  };
  const makeOrder = async (expectedDeliveryDate: string) => {
    const purchaseOrder = { vendorId: order.vendorId, items: [{ productId: jar, quantity: 5 }], expectedDeliveryDate };
    return (await ask<{ purchaseOrder: PurchaseOrderJson }>("POST", "/purchase-orders", { purchaseOrder }))
      .purchaseOrder;
  };
  vi.useFakeTimers({ toFake: ["Date"] });
  try {
    // The draft is due ten days after the issued order, but is named sooner, as it has not even
    // gone to the supplier.
    const [draft, issued] = [await makeOrder("2027-04-20T03:00:00Z"), await makeOrder("2027-04-10T03:00:00Z")];
    await ask("POST", `/purchase-orders/${issued.id}/issue`);
    expect(told("2027-04-07")).toEqual([]);
    const first = `Pedido de compra ${draft.number}, rascunho desde 31/03/2027: 5 UN de Pote`;
    // Five days later the list is the same: the draft is not told twice, and the order due on the
    // 10th is not yet called late.
    expect([told("2027-04-08"), told("2027-04-13")]).toEqual([[first], [first]]);
    const second = `Pedido de compra ${issued.number}, previsto para 10/04/2027: 5 UN de Pote`;
    expect(told("2027-04-14").toSorted()).toEqual([first, second].toSorted());
    expect(told("2027-05-20")).toHaveLength(2);
  } finally {
    // In `finally`, so that a failed expectation does not leave the clock faked for later tests.
    vi.useRealTimers();
  }
});
