/*
 * Drives the order endpoints through shop.call against one company that is built once, and
 * compares the answers with what then lies in stock, accounts, titles, serials and reports. Small
 * helpers build the requests, and sale() makes the order of 135 from which much of the arithmetic
 * starts. The tests share one store and run in order, so products, payment methods, the customer
 * rita and the sales settings carry over from test to test. Tests on balances therefore compare
 * with a reading taken at their own start. Late in the run, one test checks the books that the
 * earlier ones left behind.
 */
import type { VersionJson } from "#schema/audit/audit_pb.js";
import "../../core/zone.ts";
import { ScalarType } from "@bufbuild/protobuf";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ListPedidoRequestSchema, type AddPaymentResponseJson } from "#schema/pedido/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { round, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { moneyFaults } from "../../checkMoney.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { unseal } from "../../core/vault.ts";
import { accountOf } from "../cash/shared/accounts.ts";
import { balanceOf } from "../cash/shared/balances.ts";
import { readContent, removeFile } from "../files/shared/contents.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { withEvent } from "./shared/orders.ts";
import { readSource } from "../reports/shared/sources.ts";
import { gatherTitles, MERGE } from "../titles/shared/gather.ts";
import { bookPayment, cancelPayment } from "../titles/shared/titles.ts";

/**
 * Set in beforeAll and shared by the tests. The helpers read these variables when they are called,
 * which is why a default such as who = ana works although ana is still unset while the module
 * loads.
 */
let shop: TestCompanies;
let ana: Context;
let seller: Context;

// The order matters here: ana must exist before settings() or records are used, and the group must
// exist before the user who refers to its id.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // Gives eight keys, two prefixes times four actions, such as vendas.pedido.consulta. Service
  // orders are not among them, and the tests on visibility and refusals rely on that gap.
  const keys = ["vendas.pedido", "vendas.orcamento"].flatMap((prefix) =>
    ["consulta", "cria", "altera", "preco"].map((action) => `${prefix}.${action}`),
  );
  const group = ana
    .records(UserGroupSchema)
    .create({ name: "Vendas", permissions: Object.fromEntries(keys.map((key) => [key, {}])) });
  // The id given as second argument is what shop.as takes below to act as this user. The rights
  // come from the group named under orgs, so they hold for the company loja.
  shop.system.users.create(
    {
      name: "Bruno",
      email: "bruno@x.example",
      username: "bruno",
      defaultOrgId: "loja",
      orgs: { loja: { orgId: "loja", groupId: group.id, status: "USER_STATUS_ACTIVE" } },
    },
    "bruno",
  );
  seller = shop.as("bruno");
  // Lets an order hold items that name no product, such as the basket sold by name and price
  // further down. Tests that change the sales settings have to repeat this flag, since settings()
  // replaces the whole group.
  settings({ permiteProdutoAvulso: true });
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Café", un: "UN", valorUnitario: 18.9, situacao: "ATIVO" }, "cafe");
  products.create({ nome: "Queijo", un: "KG", valorUnitario: 64, situacao: "ATIVO" }, "queijo");
  const methods = ana.records(PaymentMethodSchema);
  // The four methods differ in what the tests need: cash gives change, debit makes no title, pix
  // brings a discount of 5 percent, and house makes titles to be collected.
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");
  methods.create({ nome: "Débito", tipoPagamento: "CARTAO DEBITO" }, "debit");
  methods.create({ nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5 }, "pix");
  // Three instalments, due after 30, 60 and 90 days. Ordering titles by due date therefore gives
  // the same order as their numbers.
  const parcelas = [30, 60, 90].map((dias, index) => ({ id: String(index), numeroParcela: index + 1, dias }));
  methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true, parcelas }, "house");
  ana.records(PersonSchema).create({ name: "Rita Prado", contacts: [{ email: "rita@x.example" }] }, "rita");
});
afterAll(() => shop.close());

/**
 * Replaces the whole vendas group and leaves the other groups of the company's configuration as
 * they are. A key that is not passed is gone afterwards, so settings({}) also drops
 * permiteProdutoAvulso, and a setting lasts until the next call.
 */
const settings = (vendas: object) => {
  const records = ana.records(ConfigSchema);
  if (records.find("loja")) records.update("loja", { ...records.get("loja"), vendas });
  else records.create({ nome: "Loja", vendas }, "loja");
};
/**
 * Unwraps the order from the answer. Calls that need other parts of the answer, such as the
 * change, go through pay or shop.call instead.
 */
const post = async (path: string, body: object, who = ana) =>
  (await shop.call<{ pedido: PedidoJson }>(who, "POST", `/pedidos${path}`, body)).pedido;
/**
 * The mask names in snake_case the fields that the caller means to save, while the order itself
 * uses camelCase. A field that is sent but not named in the mask is no request to change it.
 */
const put = async (id: string, pedido: PedidoJson, paths: string[], who = ana) =>
  (await shop.call<{ pedido: PedidoJson }>(who, "PUT", `/pedidos/${id}`, { id, pedido, updateMask: { paths } })).pedido;
const read = async (id: string) => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido;
/**
 * The productId in the body is the id of the line and not of the product, which stands in
 * product.produtoId. Choosing the line id here is what lets a test repeat a request and see
 * whether it counts twice.
 */
const add = (id: string, productId: string, product: object, who = ana) =>
  post(`/${id}/produtos`, { productId, product }, who);
/**
 * Returns the whole answer, since the change (troco) stands beside the order. The third argument
 * adds fields to the request, such as skipFinancialPostings for money that is planned and not yet
 * received.
 */
const pay = (id: string, payments: object[], more = {}) =>
  shop.call<AddPaymentResponseJson>(ana, "POST", `/pedidos/${id}/payments`, { payments, ...more });
/**
 * Coffee is 3 × 18.90 − 1.70 = 55 and cheese 1.25 × 64 = 80, so the order comes to 135 before any
 * discount on the whole. Changing a price or an amount here shifts the expected figures of many
 * tests below.
 */
const sale = async (descontoValor = 0) => {
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  await add(id, "1", { produtoId: "cafe", quantidade: 3, descontoValor: 1.7 });
  await add(id, "2", { produtoId: "queijo", quantidade: 1.25 });
  return descontoValor ? put(id, { descontoValor }, ["desconto_valor"]) : read(id);
};
/**
 * Reads the stored product, so it shows stock as the last request left it. The figure may be
 * negative, as coffee is sold here without having been received.
 */
const stockOf = (id: string) => ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal;

it("closes a sale with card and cash, gives change, and opens it again with the right rest", async () => {
  // A discount of 13.50 is a tenth of 135 and is shared out by the worth of the lines: 5.50 falls
  // on the 55 of coffee and 8 on the 80 of cheese. The total becomes 121.50.
  const order = await sale(13.5);
  const id = order.id!;
  expect([
    order.valorSubtotal,
    order.valorTotal,
    order.produtos!.map(({ descontoRateado }) => descontoRateado),
  ]).toEqual([135, 121.5, [5.5, 8]]);
  expect((await pay(id, [{ id: "a", formaPagamentoId: "debit", valorPago: 60 }])).pedido!.divida).toBe(61.5);
  // After 60 by card, 61.50 is left. A card for 62 would need 0.50 in change, so it is refused,
  // and the cash that follows finds the debt unchanged.
  expect(await outcome(pay(id, [{ id: "x", formaPagamentoId: "debit", valorPago: 62 }]))).toMatch(
    "Só dinheiro tem troco",
  );
  // Of the 100 in cash 61.50 is needed, so 38.50 goes back and the sale closes. The payment ids a
  // and b let the repetitions below be recognised instead of booked again.
  const paid = await pay(id, [{ id: "b", formaPagamentoId: "cash", valorPago: 100 }]);
  expect([paid.pedido!.situacao, paid.troco]).toEqual(["FECHADO", 38.5]);
  // The answer was lost, and the page asks again.
  expect((await pay(id, [{ id: "b", formaPagamentoId: "cash", valorPago: 100 }])).pedido!.pagamentos).toHaveLength(2);
  // So does that of the colleague who has taken the card: the change is for who has paid in cash.
  expect((await pay(id, [{ id: "a", formaPagamentoId: "debit", valorPago: 60 }])).troco ?? 0).toBe(0);
  expect(await outcome(add(id, "3", { produtoId: "cafe" }))).toMatch("já está fechado");
  // Without the card's 60 the order is open again. What counts as paid is 61.50 and not the 100
  // handed over, because the change has left the till.
  const open = await post(`/${id}/payments/a/cancel`, { reason: "Cartão errado" });
  expect([open.situacao, open.divida, open.valorTotalPago]).toEqual(["PENDENTE", 60, 61.5]);
});

it("change goes with the payment that it was given for, and not off an earlier one", async () => {
  const { id = "" } = await sale();
  await pay(id, [{ id: "deposit", formaPagamentoId: "cash", valorPago: 20 }]);
  // 135 less the deposit of 20 leaves 115, so 120 in cash gives 5 back. The change belongs to this
  // payment.
  expect((await pay(id, [{ id: "rest", formaPagamentoId: "cash", valorPago: 120 }])).troco).toBe(5);
  // Were the 5 taken off the first payment, cancelling the second would leave 15 paid. Expected
  // are the full 20 and a debt of 115.
  const open = await post(`/${id}/payments/rest/cancel`, { reason: "Vai pagar com cartão" });
  expect([open.valorTotalPago, open.divida]).toEqual([20, 115]);
});

it("money that was entered and not received keeps a sale from being paid with others", async () => {
  const [{ id = "" }, other] = [await sale(), await sale()];
  // With skipFinancialPostings the payment is noted on the order but no money is received, so the
  // sale stays open although 135 stands against its 135.
  await pay(id, [{ id: "later", formaPagamentoId: "cash", valorPago: 135 }], { skipFinancialPostings: true });
  // One payment of 270 for two orders of 135 each. It is a function because the same request is
  // tried twice, first refused and then accepted, with the same payment id.
  const together = () =>
    outcome(
      post("/payments", {
        parentIds: [id, other.id],
        payments: [{ id: "both", formaPagamentoId: "cash", valorPago: 270 }],
      }),
    );
  expect(await together()).toMatch(/a efetivar/);
  // The refusal must leave the other order untouched as well, so the joint payment is not half
  // booked.
  expect((await read(other.id!)).pagamentos).toBeUndefined();
  // A planned payment is taken out with DELETE, whereas a received one is cancelled with a reason.
  // Once it is gone, both orders take their 135.
  await shop.call(ana, "DELETE", `/pedidos/${id}/payments/later`);
  expect(await together()).toBe("done");
  expect((await read(id)).situacao).toBe("FECHADO");
});

it("beside a planned payment only the rest is kept of the cash, and the plan pays no more than what is left", async () => {
  const { id = "" } = await sale();
  // The plan reserves 80 of the 135, so cash may cover 55 and no more.
  await pay(id, [{ id: "plan", formaPagamentoId: "debit", valorPago: 80 }], { skipFinancialPostings: true });
  const given = [{ id: "note", formaPagamentoId: "cash", valorPago: 100 }];
  // The same request is sent twice with the id note. Both answers give 45 in change and 55 paid,
  // so the repetition books nothing and still tells the cashier the right change.
  const both = [await pay(id, given), await pay(id, given)];
  expect(both.map(({ troco, pedido }) => [troco, pedido!.valorTotalPago])).toEqual([
    [45, 55],
    [45, 55],
  ]);
  // Plan and cash together already cover the order, 80 + 55 = 135. Further cash is refused until
  // the plan is carried out or removed.
  expect(await outcome(pay(id, [{ formaPagamentoId: "cash", valorPago: 10 }]))).toContain("a efetivar");
  // The discount comes after the plan was made and lowers the total to 120. With 55 already
  // received, the plan may then bring in 65 instead of its 80.
  await put(id, { descontoValor: 15 }, ["desconto_valor"]);
  const paid = await post(`/${id}/effectuate`, {});
  expect([paid.situacao, ...paid.pagamentos!.map(({ valorPago }) => valorPago)]).toEqual(["FECHADO", 65, 55]);
});

it("takes each line once, and nobody's change from anybody", async () => {
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  // Three requests run at the same time on one order: a remark and twice the same line. The remark
  // must survive, and the line id l1 must make a single line of the two adds. The answer to the
  // first may not know the line yet, which makes it the stale copy used next.
  const [first] = await Promise.all([
    put(id, { obs: "Entregar cedo" }, ["obs"]),
    add(id, "l1", { produtoId: "cafe" }),
    add(id, "l1", { produtoId: "cafe" }),
  ]);
  // The page that knows nothing of the new line saves the customer, with its old copy of everything else.
  await put(
    id,
    { ...first, produtos: [], situacao: "FECHADO", valorTotal: 1, pessoa: { id: "rita", nome: "Rita Prado" } },
    ["pessoa", "produtos", "situacao", "valor_total"],
  );
  // The stale save names produtos, situacao and valor_total in its mask, and yet they do not get
  // through: the line stays, the order is still open, and the total is the 18.90 of one coffee and
  // not 1. Customer and remark are both kept.
  expect(await read(id)).toMatchObject({
    obs: "Entregar cedo",
    pessoa: { nome: "Rita Prado" },
    situacao: "PENDENTE",
    valorTotal: 18.9,
    produtos: [{ id: "l1", quantidade: 1 }],
  });
  // The answer was lost, and the amount was mended before the second try.
  expect(await add(id, "l1", { produtoId: "cafe", quantidade: 2 })).toMatchObject({
    valorTotal: 37.8,
    produtos: [{ id: "l1", quantidade: 2 }],
  });
  // A colleague has changed the amount since: a price that is mended late leaves it alone.
  await shop.call(ana, "PUT", `/pedidos/${id}/produtos/l1`, {
    product: { produtoId: "cafe", quantidade: 5, valorUnitario: 18.9 },
  });
  // The late repetition brings amount 1 and price 18, and the line ends at 5 and 18. The amount
  // had been changed by somebody else since the earlier add, while the price still stood as that
  // add had left it.
  expect(await add(id, "l1", { produtoId: "cafe", quantidade: 1, valorUnitario: 18 })).toMatchObject({
    produtos: [{ quantidade: 5, valorUnitario: 18 }],
  });
  // Taken out by a colleague, it does not come back with a late repetition.
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/l1`);
  expect((await add(id, "l1", { produtoId: "cafe" })).produtos).toBeUndefined();
});

// A change sends the line as the page knew it beside the new one. A field counts as changed by the
// sender where the two differ, and as a conflict where the stored value has also moved away from
// the known one.
it("two people change one line: each keeps his part, and nobody's value is replaced unseen", async () => {
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  const known = (await add(id, "l1", { produtoId: "cafe", quantidade: 1 })).produtos![0];
  // Sends base twice, once overlaid with the change and once as known. Calls that leave out the
  // base keep using the copy with amount 1, however old it has become.
  const change = (product: object, base: object = known) =>
    outcome(shop.call(ana, "PUT", `/pedidos/${id}/produtos/l1`, { product: { ...base, ...product }, known: base }));
  await change({ quantidade: 5 });
  // This request still carries the amount 1 of the old copy, but known says 1 too, so it is no
  // change of the amount. The 5 stays, and the line comes to 5 × 18.90 − 2 = 92.50.
  await change({ descontoValor: 2 });
  expect((await read(id)).produtos).toMatchObject([{ quantidade: 5, descontoValor: 2, valorTotal: 92.5 }]);
  // Known says 1, wanted is 9 and stored is 5, so two people have changed the same value. The
  // answer names the 5 and nothing is saved; with 5 as the known amount the same wish passes.
  expect(await change({ quantidade: 9 })).toMatch(/A quantidade de .* mudou para 5/);
  // Having read that, he means it.
  await change({ quantidade: 9 }, { ...known, quantidade: 5 });
  expect((await read(id)).produtos).toMatchObject([{ quantidade: 9, descontoValor: 2 }]);
});

it("counts equal items in one line, but leaves each weighed pack and each size its own", async () => {
  settings({ agruparItensIguais: true });
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  // The two coffees become one line of 2. The three packs of cheese have the same weight and still
  // stay apart, because each is a pack of its own.
  for (const line of ["1", "2"]) await add(id, line, { produtoId: "cafe", quantidade: 1 });
  for (const line of ["3", "4", "5"]) await add(id, line, { produtoId: "queijo", quantidade: 0.227 });
  // Each line is rounded before the sum: 0.227 × 64 = 14.528 gives 14.53, three times that is
  // 43.59, and with 37.80 of coffee it makes 81.39. Rounding just the sum would give 81.38.
  expect(await read(id)).toMatchObject({
    valorTotal: 81.39,
    produtos: [{ quantidade: 2 }, { quantidade: 0.227 }, {}, {}],
  });
  ana.records(ProdutoSchema).create({ nome: "Vidro", un: "M2", valorUnitario: 320, situacao: "ATIVO" }, "vidro");
  // Two panes of the same glass, one by one metre and one by two. Joining them would lose the
  // sizes, so they must stay two lines even while equal items are grouped.
  for (const largura of [1, 2])
    await add(id, `6${largura}`, { produtoId: "vidro", quantidade: largura, comprimento: 1, largura });
  settings({});
  // The first four lines are one of coffee and three of cheese, so the panes start at place 4.
  expect((await read(id)).produtos!.slice(4)).toMatchObject([{ largura: 1 }, { largura: 2 }]);
});

it("reports tell nobody of documents that he may not open", async () => {
  const { id } = await post("", { pedido: { tipo: "TIPO_RENT_CAR" } });
  // Both conditions fit the one document made here. An empty answer for the seller is thus due to
  // his rights and not to the search, since the same conditions find it for ana.
  const conditions = [
    { fieldName: "tipo", value: "TIPO_RENT_CAR" },
    { fieldName: "id", value: id },
  ];
  expect([
    await readSource(ana, "vendas", { conditions }),
    await readSource(seller, "vendas", { conditions }),
  ]).toMatchObject([[{ id }], []]);
});

it("says which of several documents cannot be paid, and pays none", async () => {
  const orders = [];
  // Awaited one after the other, so the orders are made in a fixed order. Each comes to 18.90, and
  // the 56.70 offered below would pay the three exactly.
  for (let index = 0; index < 3; index++)
    orders.push(await post("", { pedido: { tipo: "ped", produtos: [{ produtoId: "cafe", quantidade: 1 }] } }));
  // Hides the outer pay in this test: it takes the ids of several orders and turns the answer or
  // the refusal into a text. The payment id stays the same in each attempt, which does no harm as
  // long as none is booked.
  const pay = (parentIds: unknown[]) =>
    outcome(
      shop.call(ana, "POST", "/pedidos/payments", {
        parentIds,
        payments: [{ id: "joint", formaPagamentoId: "cash", valorPago: 56.7 }],
      }),
    );
  const ids = orders.map(({ id }) => id);
  await post(`/${ids[1]}/cancel`, { reason: "Desistiu" });
  expect(await pay(ids)).toBe(
    `DOCUMENTO_FECHADO: Pedido Nº ${orders[1]!.numero} foi cancelado e não pode mais ser alterado.`,
  );
  await post(`/${ids[2]}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 18.9 }] });
  // The first order is still open and could be paid, the last one is already paid. The text must
  // name the one that stands in the way, by its own number.
  expect(await pay([ids[0], ids[2]])).toBe(`DOCUMENTO_FECHADO: Pedido Nº ${orders[2]!.numero} já está pago.`);
  // The first order was part of both refused attempts. That it has no payment shows that the
  // documents are judged before money is booked on one of them.
  expect((await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${ids[0]}`)).pedido.pagamentos ?? []).toEqual(
    [],
  );
});

it("asked for what no document has, finds none, whatever member asks", async () => {
  const list = async (request: object) =>
    (await shop.call<{ pedidoList?: PedidoJson[] }>(ana, "POST", "/pedidos/list", request)).pedidoList ?? [];
  // A product with a category gives the category filter something to find. Without this
  // counterpart, a filter that finds nothing at all would pass the rest of the test.
  ana.records(ProdutoSchema).create({ nome: "Chá", un: "UN", categoriaId: "chas", situacao: "ATIVO" }, "cha");
  const { id } = await post("", { pedido: { tipo: "ped", produtos: [{ produtoId: "cha", quantidade: 1 }] } });
  expect((await list({ categoryId: "chas" })).map((order) => order.id)).toEqual([id]);
  // A shipment says for which one goods are sought, not what an order has.
  const others = /^(tipo|types|forShipmentId)$/;
  // The fields are read from the request's schema, so a text filter added to it later is tested
  // here without a change. Lists of strings carry scalar as well and are therefore included.
  const texts = ListPedidoRequestSchema.fields.filter(
    (field) => "scalar" in field && field.scalar === ScalarType.STRING && !others.test(field.localName),
  );
  // Each field is sent alone with a value that no document has. A member that the server ignored
  // would return orders instead of none, and its name would show up in the failing assertion.
  const found = await Promise.all(
    texts.map(async ({ localName, fieldKind }) => [
      localName,
      (await list({ [localName]: fieldKind === "list" ? ["ninguem"] : "ninguem" })).length,
    ]),
  );
  // Guards against an empty test: if the selection by schema stopped matching, the next assertion
  // would hold for no fields at all.
  expect(found.length).toBeGreaterThan(10);
  expect(found.filter(([, count]) => count)).toEqual([]);
});

it("finds what was sold in the evening under its own day", async () => {
  // 22:48 at three hours behind UTC is already 01:48 on the 25th in UTC. A search that took the
  // stored instant by its UTC day would file this sale one day late. Just Date is replaced, so
  // timers that the calls may wait for keep running.
  vi.useFakeTimers({ now: new Date("2026-11-24T22:48:00-03:00"), toFake: ["Date"] });
  const { id } = await post("", { pedido: { tipo: "ped" } });
  // The real clock is back before the searches, so the sale alone bears the faked time.
  vi.useRealTimers();
  // The days come as lists send them.
  const on = async (day: string) =>
    (
      await shop.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/pedidos/list", {
        types: ["ped"],
        createdAtGte: `${day}T00:00:00.000Z`,
        createdAtLte: `${day}T23:59:59.000Z`,
      })
    ).pedidoList.map((order) => order.id);
  // Each asked day ends in Z although the company's own day is meant. The sale must appear on the
  // 24th and on neither neighbour.
  expect([await on("2026-11-23"), await on("2026-11-24"), await on("2026-11-25")]).toEqual([[], [id], []]);
});

it("moves stock once for each line, and brings it back", async () => {
  // Earlier tests have sold coffee too, so the test works with differences from this reading and
  // not with fixed figures.
  const before = Number(stockOf("cafe"));
  const { id } = await sale();
  expect(stockOf("cafe")).toBe(before - 3);
  // Raises the line from 3 to 5. Stock must follow by the difference of 2, giving before − 5;
  // taking the new amount on top of the old one would give before − 8.
  await shop.call(ana, "PUT", `/pedidos/${id}/produtos/1`, {
    product: { produtoId: "cafe", quantidade: 5, valorUnitario: 18.9 },
  });
  expect(stockOf("cafe")).toBe(before - 5);
  await pay(id!, [{ formaPagamentoId: "cash", valorPago: 500 }]);
  // Here stock moves when the line is added or changed, so closing the sale by payment must not
  // take the goods a second time.
  expect(stockOf("cafe")).toBe(before - 5);
  // Cancelling the closed sale also cancels its payment and returns the 5 pieces. A second
  // cancellation is accepted but changes nothing, as the first reason stands.
  const cancelled = await post(`/${id}/cancel`, { reason: "Desistiu" });
  expect([cancelled.situacao, cancelled.pagamentos![0].situacao, stockOf("cafe")]).toEqual([
    "CANCELADO",
    "CANCELADO",
    before,
  ]);
  expect((await post(`/${id}/cancel`, { reason: "De novo" })).cancelamentoMotivo).toBe("Desistiu");
});

it("finishes a sale whose product was deleted meanwhile", async () => {
  // With this setting stock leaves when the sale closes, so the closing itself has to deal with
  // the product that is no longer there.
  settings({ permiteProdutoAvulso: true, baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  ana.records(ProdutoSchema).create({ nome: "Avental", un: "UN", valorUnitario: 40, situacao: "ATIVO" }, "apron");
  const { id = "" } = await post("", { pedido: { tipo: "ped", produtos: [{ produtoId: "apron", quantidade: 1 }] } });
  // Hidden between sale and payment. The payment must still go through, since the customer is at
  // the till and the line already has its name and price.
  ana.records(ProdutoSchema).hide("apron");
  expect((await pay(id, [{ formaPagamentoId: "cash", valorPago: 40 }])).pedido!.situacao).toBe("FECHADO");
  settings({ permiteProdutoAvulso: true });
});

it("a unit in an open sale is taken for all others until that is cancelled", async () => {
  // Stock is to move at closing, so an open sale has not taken the unit out yet. The test shows
  // that a numbered unit is nevertheless reserved from the moment it stands on a line.
  settings({ permiteProdutoAvulso: true, baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  const { id: produtoId = "" } = ana
    .records(ProdutoSchema)
    .create({ nome: "Moedor", un: "UN", valorUnitario: 689, situacao: "ATIVO", hasSerialControl: true });
  // Brings in one unit with the number M1. The entry that comes back holds the serial data, and
  // both sales use it to point at the same unit.
  const [entry] = moveStock(ana, { origem: "MANUAL", origemId: "moedor" }, [
    { lineId: "1", produtoId, quantidade: 1, serial: { serialNumbers: ["M1"] } },
  ]);
  const line = { produtoId, quantidade: 1, serial: entry.serial };
  const [first, second] = [await post("", { pedido: { tipo: "ped" } }), await post("", { pedido: { tipo: "ped" } })];
  await add(first.id!, "1", line);
  expect(await outcome(add(second.id!, "1", line))).toContain("SERIE_INDISPONIVEL");
  // Cancelling the first sale frees the unit. The second can then take it with the very request
  // that was refused before, and be paid.
  await post(`/${first.id}/cancel`, { reason: "Desistiu" });
  await add(second.id!, "1", line);
  expect((await pay(second.id!, [{ formaPagamentoId: "cash", valorPago: 689 }])).pedido!.situacao).toBe("FECHADO");
  settings({ permiteProdutoAvulso: true });
});

// Covers a sale that runs ahead of the goods: the line is sold without a number, and the number
// finds its way to that line once the unit has arrived and been named.
it("a unit that was sold before it came gets its number once it is there, and goes to who waits for it", async () => {
  const product = {
    nome: "Guitarra",
    un: "UN",
    valorUnitario: 5400,
    situacao: "ATIVO",
    hasSerialControl: true,
  } as const;
  const { id: produtoId = "" } = ana.records(ProdutoSchema).create(product);
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  await add(id, "g", { produtoId, quantidade: 1 });
  const name = (serialNumber: string) =>
    outcome(shop.call(ana, "POST", "/serial-control", { serial: { productId: produtoId, serialNumber } }));
  // The sale has taken stock to −1 and nothing has arrived, so there is no unit that could bear
  // this number.
  expect(await name("LP1")).toContain("Não há Guitarra");
  moveStock(ana, { origem: "NFE_ENTRADA", origemId: "guitarra" }, [{ lineId: "1", produtoId, quantidade: 1 }]);
  // One unit came in, so one number is accepted and the next is refused. The awaits in the array
  // run from left to right, which makes LP1 the one that gets the place.
  expect([await name("LP1"), await name("LP2")]).toEqual(["done", expect.stringContaining("Não há Guitarra")]);
  const [unit] = ana.records(SerialSchema).list({ match: { productId: produtoId } });
  // −1 sold plus 1 received gives 0. The unit is sold at once instead of becoming available,
  // because the waiting line claims it, and that line now shows its id and number.
  expect([unit!.status, stockOf(produtoId)]).toEqual(["SERIAL_STATUS_SOLD", 0]);
  expect((await read(id)).produtos![0]!.serial).toEqual({ ids: [unit!.id], serialNumbers: ["LP1"] });
});

it("a unit that is named in the place of another one leaves, and the other one can be sold again", async () => {
  const product = { nome: "Celular", un: "UN", valorUnitario: 990, situacao: "ATIVO", hasSerialControl: true } as const;
  const { id: produtoId = "" } = ana.records(ProdutoSchema).create(product);
  const serial = { serialNumbers: ["C1", "C2"] };
  moveStock(ana, { origem: "MANUAL", origemId: "celular" }, [{ lineId: "1", produtoId, quantidade: 2, serial }]);
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  const line = { produtoId, quantidade: 1, serial: { serialNumbers: ["C1"] } };
  await add(id, "c", line);
  const other = { ...line, serial: { serialNumbers: ["C2"] } };
  // The line keeps its id and its amount of 1 and just names C2 instead of C1. With known sent
  // along, the exchange is seen as a change of the serial.
  await shop.call(ana, "PUT", `/pedidos/${id}/produtos/c`, { product: other, known: line });
  // Two units came in and one is on the sale. Were the exchanged unit not released, the list would
  // be empty; were the new one not taken, it would still hold C2.
  const left = ana.records(SerialSchema).list({ match: { productId: produtoId, status: "SERIAL_STATUS_AVAILABLE" } });
  expect(left.map(({ serialNumber }) => serialNumber)).toEqual(["C1"]);
});

it("asks for a release at the payment, remembers it, and asks again for more", async () => {
  // Discounts above 10 percent need a release, and the last flag moves that question from the
  // moment of the discount to the payment. The discount can thus be entered first and merely marks
  // the order.
  settings({ permiteProdutoAvulso: true, descontoMaximo: 10, descontoLiberacaoPeloPedido: true });
  const { id = "" } = await post("", { pedido: { tipo: "ped" } }, seller);
  await add(id, "1", { nome: "Cesta", quantidade: 1, valorUnitario: 300 }, seller);
  // 60 of 300 is 20 percent, twice what is allowed. It is saved, with liberacaoNecessaria telling
  // the page that a release will be needed.
  expect(await put(id, { descontoValor: 60 }, ["desconto_valor"], seller)).toMatchObject({ liberacaoNecessaria: true });
  // Pays 100 of the 240 that are due, so the order stays open after it succeeds and its discount
  // can be changed once more below.
  const attempt = () =>
    outcome(
      shop.call(seller, "POST", `/pedidos/${id}/payments`, {
        payments: [{ id: "p", formaPagamentoId: "cash", valorPago: 100 }],
      }),
    );
  expect(await attempt()).toMatch("APPROVAL_REQUIRED");
  const type = "vendas.pedido.desconto_pedido";
  const { approval } = await shop.call<{ approval: { id: string } }>(seller, "POST", "/approvals", {
    approval: { type, recordId: id, text: "Desconto" },
  });
  // While the request waits, the discount must not move: otherwise the 20 percent that somebody is
  // judging could become 25 before the decision.
  expect(await outcome(put(id, { descontoValor: 75 }, ["desconto_valor"], seller))).toMatch("aguarda uma liberação");
  await shop.call(ana, "POST", `/approvals/${approval.id}/decide`, { id: approval.id, approved: true });
  expect(await attempt()).toBe("done");
  // The release covered 60. At 75 of 300, which is 25 percent, the order needs a new one, so a
  // release is no licence for larger discounts.
  expect(await put(id, { descontoValor: 75 }, ["desconto_valor"], seller)).toMatchObject({ liberacaoNecessaria: true });
  settings({ permiteProdutoAvulso: true });
});

it("refuses a surcharge above what the company allows", async () => {
  settings({ permiteProdutoAvulso: true, acrescimoMaximo: 5 });
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  await add(id, "1", { nome: "Cesta", quantidade: 1, valorUnitario: 100 });
  // On 100 the limit of 5 percent is 5.00, and one cent more is refused. The limit itself is
  // allowed and gives 105.
  expect(await outcome(put(id, { acrescimoValor: 5.01 }, ["acrescimo_valor"]))).toContain(
    "O acréscimo máximo é de 5%.",
  );
  expect(await put(id, { acrescimoValor: 5 }, ["acrescimo_valor"])).toMatchObject({ valorTotal: 105 });
  const line = { nome: "Cesta", quantidade: 1, valorUnitario: 100, acrescimoValor: 6 };
  // The same limit must hold on the other ways in: a surcharge on a new order, one on a line of a
  // new order, and one on a line added later. Each asks for 6 on 100.
  const ways = [
    post("", { pedido: { tipo: "ped", produtos: [{ ...line, acrescimoValor: 0 }], acrescimoValor: 6 } }),
    post("", { pedido: { tipo: "ped", produtos: [line] } }),
    add(id, "2", line),
  ];
  for (const way of ways) expect(await outcome(way)).toContain("O acréscimo máximo");
  settings({ permiteProdutoAvulso: true });
});

it("keeps an amount that was typed, and lets a percentage grow; no discount makes the rest free", async () => {
  settings({ permiteProdutoAvulso: true });
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  const item = (line: string, valorUnitario: number) => add(id, line, { nome: line, quantidade: 1, valorUnitario });
  await item("Pano", 80);
  // Sends amount and percentage together, 8 being 10 percent of 80. The flag acrescimoFixo decides
  // which of the two holds when the items change.
  const surcharge = (acrescimoFixo: boolean) =>
    put(id, { acrescimoValor: 8, acrescimoPercentual: 10, acrescimoFixo }, [
      "acrescimo_valor",
      "acrescimo_percentual",
      "acrescimo_fixo",
    ]);
  await surcharge(true);
  // The typed 8 stays while the items grow from 80 to 230, so the percentage is worked out anew: 8
  // / 230 = 3.478 percent.
  expect(await item("Tapete", 150)).toMatchObject({ acrescimoValor: 8, acrescimoPercentual: 3.478 });
  const takeOut = (line: string) => shop.call<{ pedido: PedidoJson }>(ana, "DELETE", `/pedidos/${id}/produtos/${line}`);
  await takeOut("Tapete");
  await surcharge(false);
  // Now the percentage holds, and 10 percent of 80 + 150 gives 23.
  expect(await item("Manta", 150)).toMatchObject({ acrescimoValor: 23 });

  await put(id, { descontoValor: 120 }, ["desconto_valor"]);
  // Without the 150 item there would be 80 plus 8 of surcharge against a discount of 120, so the
  // total would fall below zero and the removal is refused. Taking out the 80 item works, as 150 +
  // 15 − 120 leaves 45.
  expect(await outcome(takeOut("Manta"))).toMatch("passa do total, que ficaria em");
  await takeOut("Pano");
  // With the last item its discount goes.
  await put(id, { descontoValor: 10 }, ["desconto_valor"]);
  await takeOut("Manta");
  // 80 plus its 10 percent gives 88. The surcharge has outlived the empty order, while a discount
  // that had stayed would have made it 78.
  expect(await item("Rede", 80)).toMatchObject({ valorTotal: 88 });
});

it("takes the discount of a payment method with its payment", async () => {
  const { id } = await sale();
  // Paying with pix takes 5 percent off 135, which is 6.75, so 128.25 settles the sale in full.
  // The discount is entered on the order by the payment itself.
  const paid = await pay(id!, [{ id: "p", formaPagamentoId: "pix", valorPago: 128.25 }]);
  expect([paid.pedido!.situacao, paid.pedido!.descontoValor, paid.pedido!.valorTotal]).toEqual([
    "FECHADO",
    6.75,
    128.25,
  ]);
  // The discount came with the payment and must go with it, or the order would stay 6.75 cheaper
  // for whoever then pays in another way.
  expect(await post(`/${id}/payments/p/cancel`, { reason: "Estorno" })).toMatchObject({
    situacao: "PENDENTE",
    valorTotal: 135,
    divida: 135,
  });
});

it("gives change for cash only, wherever it was listed", async () => {
  const { id } = await sale(13.5);
  const cash = { id: "c", formaPagamentoId: "cash", valorPago: 100 };
  // Cash is listed first and the card second, with 121.50 due. The card is counted first, so cash
  // has to cover 61.50 and gives 38.50 back; taken as listed, the card would exceed the 21.50
  // left. The payment itself still shows the 100 that was handed over.
  const { pedido, troco } = await pay(id!, [cash, { id: "d", formaPagamentoId: "debit", valorPago: 60 }]);
  expect([pedido!.situacao, troco, pedido!.pagamentos!.map(({ valorPago }) => valorPago)]).toEqual([
    "FECHADO",
    38.5,
    [60, 100],
  ]);
});

it("fills the oldest of several documents first", async () => {
  const [a, b] = [await sale(), await sale()];
  // The ids are passed with the newer order first, so their place in the request differs from the
  // order in which they were made.
  const request = { parentIds: [b.id, a.id], payments: [{ id: "m", formaPagamentoId: "cash", valorPago: 300 }] };
  const answer = await shop.call<AddPaymentResponseJson>(ana, "POST", "/pedidos/payments", request);
  expect([answer.troco, answer.pedidos!.map(({ situacao }) => situacao)]).toEqual([30, ["FECHADO", "FECHADO"]]);
  // 300 against 2 × 135 leaves 30 in change. The repetition with the id m answers the same 30, and
  // each order still has one payment.
  const again = await shop.call<AddPaymentResponseJson>(ana, "POST", "/pedidos/payments", request);
  expect([again.troco, again.pedidos!.map(({ pagamentos }) => pagamentos!.length)]).toEqual([30, [1, 1]]);
});

it("converts a quote once", async () => {
  const quote = await post("", {
    pedido: {
      tipo: "orc",
      obs: "Sem lactose",
      previsaoEntrega: "2030-12-24T19:00:00Z",
      produtos: [{ produtoId: "cafe", quantidade: 2, valorUnitario: 15 }],
    },
  });
  // Read after the quote was made. The difference of 2 below therefore belongs to the order that
  // comes out of it.
  const before = stockOf("cafe");
  // The number 1 is that of the first service order in this company, since sales and quotes made
  // before do not count towards it. A test placed earlier that makes a service order would change
  // it, as well as the text expected at the end.
  const order = await post(`/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_OS" });
  expect(order).toMatchObject({
    tipo: "os",
    numero: 1,
    obs: "Sem lactose",
    valorTotal: 30,
    situacao: "PENDENTE",
    previsaoEntrega: quote.previsaoEntrega,
  });
  // The link between the two is kept on the quote, which closes and names the order. The order
  // itself carries none, and that is what the undefined stands for.
  expect([stockOf("cafe"), order.pedidosVinculados]).toEqual([Number(before) - 2, undefined]);
  expect(await read(quote.id!)).toMatchObject({ situacao: "FECHADO", pedidosVinculados: [{ pedidoId: order.id }] });
  expect(await outcome(post(`/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" }))).toMatch(
    "já virou Ordem de Serviço Nº 1",
  );
});

it("gives the order the quote's pictures, which stay when those of the quote go", async () => {
  const quote = await post("", {
    pedido: { tipo: "orc", produtos: [{ produtoId: "cafe", quantidade: 1, valorUnitario: 15 }] },
  });
  const { files: [picture] = [] } = await post(`/${quote.id}/files`, {
    files: [{ name: "arte.png", contentType: "image/png", base64Content: "AAAA" }],
  });
  const order = await post(`/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  const [copy] = order.files ?? [];
  // The copy has an id of its own and a link built from it. Sharing the id of the quote's picture
  // would make the order lose it with the quote's.
  expect(copy).toMatchObject({ name: "arte.png", link: `/api/filemanager/${copy!.id}` });
  expect(copy!.id).not.toBe(picture!.id);
  // Removes the quote's file and then reads the content through the copy's id. This proves that
  // the bytes are still reachable and not just the entry in the list.
  removeFile(ana, picture!.id!, true);
  expect(readContent(ana.store, copy!.id!).bytes).toEqual(Buffer.from("AAAA", "base64"));
});

it("another program that saves the whole order leaves the customer whom somebody has chosen since", async () => {
  const order = await sale();
  // Two milliseconds between the saves keep their times apart, so that the choice of the customer
  // is plainly later than the copy and earlier than the save of the whole order.
  const pause = () => new Promise((done) => setTimeout(done, 2));
  await pause();
  await put(order.id!, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  await pause();
  // No mask is sent, so the whole order counts as offered. The copy has no customer because it is
  // older than the choice; the remark is saved and the missing customer does not wipe out rita.
  await shop.call(ana, "PUT", `/pedidos/${order.id}`, { id: order.id, pedido: { ...order, obs: "Embrulhar" } });
  expect(await read(order.id!)).toMatchObject({ obs: "Embrulhar", pessoa: { nome: "Rita Prado" } });
});

it("shows each user only the documents that he may see, and finds a typed number first", async () => {
  const order = await sale();
  const service = await post("", { pedido: { tipo: "os", os: { garantidorSenha: "segredo" } } });
  const list = async (body: object, who = seller) =>
    (await shop.call<{ pedidoList: PedidoJson[] }>(who, "POST", "/pedidos/list", body)).pedidoList;
  // Searches by the number as somebody would type it, and the first hit must be that order even if
  // the digits occur elsewhere.
  expect((await list({ filter: { main: String(order.numero) } }))[0].id).toBe(order.id);
  // Without types the list quietly leaves out what the seller may not see. Asking for service
  // orders by name, or opening one, is refused instead.
  expect((await list({})).some(({ tipo }) => tipo === "os")).toBe(false);
  expect(await outcome(list({ types: ["os"] }))).toMatch("PERMISSION_DENIED");
  expect(await outcome(shop.call(seller, "GET", `/pedidos/${service.id}`))).toMatch("PERMISSION_DENIED");
  const history = (recordId: string, who = seller) =>
    shop.call<{ versions: object[] }>(who, "POST", "/audit/list", { module: "pedidos", recordId });
  expect((await history(order.id!)).versions.length).toBeGreaterThan(0);
  // The history would tell as much as the document, so it is closed to him as well. Here the
  // answer is that there is no such record, while his own kind of order does show its versions.
  expect(await outcome(history(service.id!))).toMatch("NOT_FOUND");
  expect(await outcome(shop.call(seller, "POST", "/audit/deleted", { module: "pedidos" }))).toMatch(
    "PERMISSION_DENIED",
  );
  // Read singly, the service order gives the text as it was entered. The list and the stored
  // records must not contain it, and the latter are searched raw, without going through a reading
  // method.
  expect((await read(service.id!)).os!.garantidorSenha).toBe("segredo");
  expect(JSON.stringify(await list({ types: ["os"] }, ana))).not.toMatch("segredo");
  expect(JSON.stringify(shop.store.list("pedido.Pedido", "loja"))).not.toMatch("segredo");

  // Every answer brings the text; what it is kept as leaves by none, and would open nothing else.
  const copied = await post(`/${service.id}/reorder`, {});
  expect([copied, await read(copied.id!)].map(({ os }) => os!.garantidorSenha)).toEqual(["segredo", "segredo"]);
  expect(JSON.stringify(await history(service.id!, ana))).not.toMatch("garantidorSenha");
  // Takes the stored form, which opens under the name member and throws under file. A value copied
  // into another kind of field could therefore not be read from there.
  const kept = ana.records(PedidoSchema).get(service.id!).os!.garantidorSenha!;
  expect(unseal(shop.store, "member", kept)).toBe("segredo");
  expect(() => unseal(shop.store, "file", kept)).toThrow();
});

it("says who has changed a line, and what, also after a colleague has saved the order", async () => {
  const { id = "", produtos: [line] = [] } = await sale();
  const known = line!;
  // Changes amount and price at once, from 3 to 4 and from 18.90 to 20.90. The seller does this
  // and ana saves a remark afterwards, so the two entries have different authors.
  const product = { ...known, quantidade: Number(known.quantidade) + 1, valorUnitario: known.valorUnitario! + 2 };
  await shop.call(seller, "PUT", `/pedidos/${id}/produtos/${known.id}`, { product, known });
  await put(id, { obs: "Embrulhar" }, ["obs"]);
  const { alteracoes } = await read(id);
  // The last entry on the lines is still the seller's. A save that does not touch them adds none,
  // otherwise ana would appear to have changed the price.
  expect(alteracoes!.at(-1)).toMatchObject({
    userName: seller.caller.user!.name,
    mudanca: expect.stringContaining("preço de R$"),
  });
  const { versions } = await shop.call<{ versions: VersionJson[] }>(ana, "POST", "/audit/list", {
    module: "pedidos",
    recordId: id,
  });
  // Versions come newest first: ana's remark, then the seller's change. The list of products must
  // appear among the changes of the second and not of the first.
  const [saved, changed] = versions;
  expect(saved).toMatchObject({ userName: ana.caller.user!.name });
  expect(saved!.changes!.map(({ field }) => field)).not.toContain("produtos");
  expect(changed!.userName).toContain(seller.caller.user!.name);
  expect(changed!.changes!.map(({ field }) => field)).toContain("produtos");
});

it("moves money and makes titles with a payment, and takes both back with it", async () => {
  // Balances are whole cents, and expected values are written in the manner of 135_00 for 135.00.
  // Comparing cents avoids the small errors of decimal fractions.
  const inTill = () => balanceOf(ana, accountOf(ana).id!);
  // Lists the open titles of the whole company and not just of this sale. It works because no test
  // above has left a title open; such a test would have to clear its titles first.
  const owed = () =>
    ana.records(ContasSchema).list({ match: { situacao: "PENDENTE" }, orderBy: [{ fieldName: "vencimento" }] });
  const before = inTill();
  const { id = "", valorTotal } = await sale();
  expect(valorTotal).toBe(135);
  // Instalments need somebody who owes them. The payment is refused while the order has no
  // customer, and nothing of it may stay on the order.
  expect(
    await outcome(pay(id, [{ id: "owed", formaPagamentoId: "house", valorPago: 100, numeroParcelas: 3 }])),
  ).toMatch("Informe o cliente");
  expect((await read(id)).pagamentos).toBeUndefined();
  await put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  const payments = [
    { id: "owed", formaPagamentoId: "house", valorPago: 100, numeroParcelas: 3 },
    { id: "note", formaPagamentoId: "cash", valorPago: 50 },
  ];
  // 100 on credit leaves 35 for the cash, so 15 of the 50 goes back. The same request runs twice
  // to show that neither titles nor money are doubled.
  await pay(id, payments);
  await pay(id, payments);
  expect(owed().map(({ origemId }) => origemId)).toEqual(
    (await read(id)).pagamentos![0].parcelas!.map((part) => part.id),
  );
  // 100 in three parts is 33.33 with one cent over, which the first instalment takes. The number
  // after the slash is the place of the instalment.
  expect(owed().map(({ valor, numDocumento, pessoaNome }) => [valor, numDocumento!.split("/")[1], pessoaNome])).toEqual(
    [
      [33.34, "1", "Rita Prado"],
      [33.33, "2", "Rita Prado"],
      [33.33, "3", "Rita Prado"],
    ],
  );
  // What is still owed stands in the account of sales as well, until it is paid.
  expect(inTill() - before).toBe(135_00);
  const bank = ana.records(CaixaSchema).create({ nome: "Banco", tipoMoeda: "BRL" }).id!;
  const [title] = owed();
  for (const [valor, left] of [
    [13.34, 121_66],
    [20, 101_66],
  ]) {
    // Each payment on the title moves its amount out of the sale's account into the bank: 135 −
    // 13.34 = 121.66, then less 20 gives 101.66. The amount in the payment id lets the
    // cancellations below name it.
    const { payment } = bookPayment(ana, title.id!, { id: `p${valor}`, valor, caixaId: bank });
    expect([inTill() - before, payment.valor]).toEqual([left, valor]);
  }
  expect(balanceOf(ana, bank)).toBe(33_34);
  for (const payment of ["p20", "p13.34"]) cancelPayment(ana, title.id!, payment, "Cheque devolvido");
  expect([inTill() - before, balanceOf(ana, bank)]).toEqual([135_00, 0]);
  // Cancelling the sale takes back the 100 on credit and the 35 in cash together. The open titles
  // vanish and the account returns to the first reading.
  await post(`/${id}/cancel`, { id, reason: "Desistência" });
  expect([owed(), inTill()]).toEqual([[], before]);
});

it("keeps what is owed out of the bank until it has arrived there", async () => {
  const inTill = () => balanceOf(ana, accountOf(ana).id!);
  const before = inTill();
  const bank = ana
    .records(CaixaSchema)
    .create({ nome: "Banco do bairro", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!;
  // A boleto and a card take the same way here. Each round must bring the till back to the first
  // reading, as the second compares with it too.
  for (const tipoPagamento of ["BOLETO", "CARTAO DEBITO"]) {
    const formaPagamentoId = ana
      .records(PaymentMethodSchema)
      .create({ nome: `${tipoPagamento} no banco`, tipoPagamento, lancarContasReceber: true, caixaId: bank }).id!;
    const { id = "", valorTotal = 0 } = await sale();
    await put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
    await pay(id, [{ id: `sold_${formaPagamentoId}`, formaPagamentoId, valorPago: valorTotal }]);
    // Read after the sale was paid and before the title is. The difference below is thus just what
    // settling the title brings into the bank.
    const there = balanceOf(ana, bank);
    expect(inTill() - before).toBe(toCents(valorTotal));
    // A title's origemId is the payment's id followed by a dash and the number of the instalment,
    // so a payment in one part has the title ending in -1.
    const title = ana.records(ContasSchema).first({ match: { origemId: `sold_${formaPagamentoId}-1` } })!;
    bookPayment(ana, title.id!, { formaPagamentoId });
    expect([inTill() - before, balanceOf(ana, bank) - there]).toEqual([0, toCents(valorTotal)]);
  }
});

it("charges for late instalments by the method's terms, and keeps in the account what is still owed", async () => {
  // The filter on CREDIARIO leaves out cash and cards, so the figure is what customers still owe
  // on credit within the account.
  const owedInTill = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CREDIARIO" });
  const before = owedInTill();
  const formaPagamentoId = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Carnê", tipoPagamento: "CREDIARIO", lancarContasReceber: true, juros: 1, multa: 2 }).id!;
  const { id = "", valorTotal = 0 } = await sale();
  await put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  await pay(id, [{ id: "carne", formaPagamentoId, valorPago: valorTotal }]);
  const title = ana.records(ContasSchema).first({ match: { origemId: "carne-1" } })!;
  // Moves the due date 60 days back by hand, 86,400,000 being the milliseconds of a day, since the
  // method itself gives due dates that lie ahead.
  ana
    .records(ContasSchema)
    .update(title.id!, { ...title, vencimento: new Date(Date.now() - 60 * 86_400_000).toISOString() });
  const { title: left, payment } = bookPayment(ana, title.id!, { valor: 50 });
  // The fine is 2 percent once, 2.70 on 135. Interest is 1 percent a month, and 60 days make two
  // of them, so it comes to 2.70 as well.
  expect(payment.valorMulta).toBe(round(valorTotal * 0.02));
  expect(payment.valorJuros).toBe(round(valorTotal * 0.02));
  // Part of the 50 goes to fine and interest and does not lower the debt. The account must
  // therefore follow the title's open amount and not simply fall by 50.
  expect(owedInTill() - before).toBe(toCents(left.valorAberto));
  bookPayment(ana, title.id!, {});
  expect(owedInTill()).toBe(before);
});

it("takes what is let off or given up of an instalment out of the sale's account, once", async () => {
  const owedInTill = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CREDIARIO" }) - before;
  // Written out instead of calling owedInTill, because that function subtracts before, which has
  // no value yet at this point.
  const before = balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CREDIARIO" });
  const { id = "", valorTotal = 0 } = await sale();
  await put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  await pay(id, [{ id: "fiado", formaPagamentoId: "house", valorPago: valorTotal, numeroParcelas: 3 }]);
  const [first, second, third] = [1, 2, 3].map((number) =>
    ana.records(ContasSchema).first({ match: { origemId: `fiado-${number}` } })!,
  );
  const change = (title: ContasJson, valor: number) =>
    shop.call(ana, "PUT", `/contas/${title.id}`, { id: title.id, contas: { valor }, updateMask: { paths: ["valor"] } });
  const whole = toCents(valorTotal);
  // Each instalment is 45. Lowering the first to 35 lets 10 go, and the account falls to 125 at
  // once and not when the rest is paid.
  await change(first, first.valor! - 10);
  expect(owedInTill()).toBe(whole - 10_00);
  bookPayment(ana, first.id!, { id: "f1" });
  // The remaining 35 is paid and the whole 45 is now gone from the account. Counting the 10 again
  // here would leave 80 instead of 90.
  expect(owedInTill()).toBe(whole - toCents(first.valor));
  bookPayment(ana, second.id!, { valor: 5 });
  // With 5 paid, lowering the second to 5 gives up the other 40. Just the third instalment is
  // left, until it is cancelled too and the account stands at zero.
  await change(second, 5);
  expect(owedInTill()).toBe(toCents(third.valor));
  await shop.call(ana, "POST", "/contas/cancelar", { id: third.id, motivo: "Cliente não vai pagar mais" });
  expect(owedInTill()).toBe(0);
  for (const { id: title = "" } of [first, second])
    for (const payment of ana.records(ContasSchema).get(title).pagamentos!)
      cancelPayment(ana, title, payment.id!, "Engano");
  // Undoing the payments makes them owed again, but what was let off stays let off: 35 of the
  // first and 5 of the second, so 40.
  expect(owedInTill()).toBe(toCents(first.valor) - 10_00 + 5_00);
  await post(`/${id}/cancel`, { id, reason: "Desistência" });
  expect(owedInTill()).toBe(0);
  expect(moneyFaults(ana)).toEqual([]);
});

it("keeps in the sale's account what is owed of instalments that were renegotiated", async () => {
  const inTill = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CREDIARIO" });
  const before = inTill();
  const { id = "", valorTotal = 0 } = await sale();
  await put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  await pay(id, [{ id: "acordo", formaPagamentoId: "house", valorPago: valorTotal, numeroParcelas: 3 }]);
  const parts = [1, 2, 3].map((number) =>
    ana.records(ContasSchema).first({ match: { origemId: `acordo-${number}` } })!,
  );
  await shop.call(ana, "POST", "/contas/mescla", { ids: parts.map((title) => title.id) });
  // The merged title is found through faturaId, which the old instalments carry after the merge.
  const merged = ana.records(ContasSchema).get(ana.records(ContasSchema).get(parts[0].id!).faturaId!);
  const owed = () => toCents(ana.records(ContasSchema).get(merged.id!).valorAberto);
  expect(inTill() - before).toBe(owed());
  bookPayment(ana, merged.id!, { id: "m1", valor: 17.01 });
  // What is owed and what the account holds must move together: 135 − 17.01 = 117.99. The sale's
  // account is reached through the merged title, although that title did not come from the sale
  // itself.
  expect([inTill() - before, owed()]).toEqual([toCents(valorTotal) - 17_01, toCents(valorTotal) - 17_01]);
  bookPayment(ana, merged.id!, { id: "m2" });
  expect(inTill()).toBe(before);
  for (const payment of ["m2", "m1"]) cancelPayment(ana, merged.id!, payment, "Engano");
  expect(inTill() - before).toBe(toCents(valorTotal));
  await shop.call(ana, "POST", "/contas/cancelar", { id: merged.id, motivo: "O acordo foi desfeito" });
  // Cancelling the agreement is not giving up the debt: the account keeps its 135, whereas
  // cancelling an instalment of the sale itself, as in the test before, takes its share out.
  expect(inTill() - before).toBe(toCents(valorTotal));
  await post(`/${id}/cancel`, { id, reason: "Desistência" });
  expect([inTill(), moneyFaults(ana)]).toEqual([before, []]);
});

/** Sold on credit, in instalments. */
async function onCredit(
  payment: string,
  numeroParcelas: number,
  formaPagamentoId = "house",
): Promise<{ id: string; cents: number; parts: ContasJson[] }> {
  const { id = "", valorTotal } = await sale();
  await put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  // The payment id must be new in each call, because the titles are looked up by it. The method
  // has to be one that makes titles, or the parts would be missing.
  await pay(id, [{ id: payment, formaPagamentoId, valorPago: valorTotal, numeroParcelas }]);
  const parts = Array.from({ length: numeroParcelas }, (_, index) =>
    ana.records(ContasSchema).first({ match: { origemId: `${payment}-${index + 1}` } })!,
  );
  return { id, cents: toCents(valorTotal), parts };
}

it("follows instalments that were renegotiated twice, and given up ones that do not name their share of the sale", async () => {
  const inTill = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CREDIARIO" }) - before;
  const before = balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CREDIARIO" });
  const titles = ana.records(ContasSchema);
  const merge = async (...ids: (string | undefined)[]) => {
    await shop.call(ana, "POST", "/contas/mescla", { ids });
    return titles.get(ids[0]!).faturaId!;
  };
  const {
    cents,
    parts: [first, second, third],
  } = await onCredit("again", 3);
  // Merges the first two instalments, then that result with the third. The money paid on the last
  // title has to find its way back through two steps to the sale.
  const last = await merge(await merge(first.id, second.id), third.id);
  bookPayment(ana, last, { valor: 20 });
  expect(inTill()).toBe(cents - 20_00);
  bookPayment(ana, last, {});
  expect(inTill()).toBe(0);

  const { parts } = await onCredit("older", 3);
  for (const { id = "" } of parts) {
    // Takes valorVendido off the stored titles, writing to the store directly so that no saving
    // rule puts it back. This stands for titles that do not say how much of the sale they were
    // made for.
    const { valorVendido: _, ...older } = titles.get(id);
    ana.store.put(ContasSchema.typeName, "loja", { id, data: older as JsonObject });
  }
  const [part] = parts;
  // Lets 5 of the 45 go on one instalment and pays the 40, then gives up the other two. The
  // account must still end at zero, though the share of the sale has to be found without the
  // field.
  await shop.call(ana, "PUT", `/contas/${part.id}`, {
    id: part.id,
    contas: { valor: 40 },
    updateMask: { paths: ["valor"] },
  });
  bookPayment(ana, part.id!, {});
  for (const { id } of parts.slice(1))
    await shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Cliente não vai pagar mais" });
  expect(inTill()).toBe(0);
});

it("charges an agreement's customer nothing for being late before his invoice is due", async () => {
  const formaPagamentoId = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Convênio", tipoPagamento: "CREDIARIO", lancarContasReceber: true, juros: 1, multa: 2 }).id!;
  const agreement = ana.records(ConvenioSchema).create({
    pessoaId: "rita",
    pessoaNome: "Rita Prado",
    ativo: true,
    fechamento: 3,
    diaFechamento: 25,
    formaPagamentoId,
  });
  const {
    cents,
    parts: [title],
  } = await onCredit("fleet", 1, formaPagamentoId);
  // The title of the single sale is now 20 days past its date, and the method charges a fine of 2
  // and interest of 1 percent. The invoice must still come to the plain amount of the sale.
  ana
    .records(ContasSchema)
    .update(title.id!, { ...title, vencimento: new Date(Date.now() - 20 * 86_400_000).toISOString() });
  const { contaId, valor } = await shop.call<{ contaId: string; valor: number }>(
    ana,
    "POST",
    `/convenios-frota/${agreement.id}/fatura`,
    {},
  );
  // The terms are not lost: they are written on the invoice, so being late counts from the
  // invoice's own due date.
  expect([toCents(valor), ana.records(ContasSchema).get(contaId)]).toMatchObject([
    cents,
    { multaPercentual: 2, jurosMesPercentual: 1 },
  ]);

  // Nor is he blocked before, but for an invoice that is later than the agreement allows.
  ana.records(ConvenioSchema).update(agreement.id!, { ...agreement, bloqueiaAtrasoDias: 5 });
  const {
    parts: [waiting],
  } = await onCredit("fleet2", 1, formaPagamentoId);
  // Reads the record anew before moving its date, so that changes made to it since are kept and
  // just the due date differs.
  const late = (id = "", days = 0) =>
    ana.records(ContasSchema).update(id, {
      ...ana.records(ContasSchema).get(id),
      vencimento: new Date(Date.now() - days * 86_400_000).toISOString(),
    });
  // The sale that is not yet invoiced is 20 days past its date and does not block. The invoice may
  // be 5 days late, and on the sixth the next sale by the agreement is refused.
  late(waiting.id, 20);
  late(contaId, 5);
  await onCredit("fleet3", 1, formaPagamentoId);
  late(contaId, 6);
  expect(await outcome(onCredit("fleet4", 1, formaPagamentoId))).toMatch(
    /convênio do cliente está bloqueado: a conta nº \d+ .* há mais de 5 dias/,
  );
  // Paid by another method, the same customer can still buy on credit. The block belongs to the
  // agreement's method and not to the person.
  await onCredit("other", 1);
});

it("earns a sale on credit once where its instalment got a boleto, and by cash nothing of one that was cancelled later", async () => {
  // Runs the profit and loss report from 2019 to the given day under one regime and gives its
  // result in cents. The regime decides whether a sale counts when it is made or when money comes
  // in.
  const result = async (regime: string, until: string) => {
    const conditions = [
      { fieldName: "periodo", operator: "GTE", value: "2019-01-01" },
      { fieldName: "periodo", operator: "LTE", value: until },
      { fieldName: "regime", value: regime },
    ];
    return toCents(
      (
        await shop.call<{ dre: { result?: number } }>(ana, "POST", "/financial/report", {
          reportType: "REPORT_TYPE_DRE",
          filter: { conditions },
        })
      ).dre.result,
    );
  };
  // Three figures in a fixed order: by sale over the whole span, by cash over the whole span, and
  // by cash for 2019 alone. The last one shows what a movement does that lies in an earlier year.
  const results = async () => [
    await result("COMPETENCIA", "2100-01-01"),
    await result("CAIXA", "2100-01-01"),
    await result("CAIXA", "2019-12-31"),
  ];
  const before = await results();
  const grown = async () => (await results()).map((cents, index) => cents - before[index]);
  const formaPagamentoId = ana
    .records(PaymentMethodSchema)
    .create({ nome: "A prazo", tipoPagamento: "OUTROS", lancarContasReceber: true }).id!;
  const boleto = ana.records(PaymentMethodSchema).create({ nome: "Boleto", tipoPagamento: "BOLETO" }).id!;
  const {
    id,
    cents,
    parts: [title],
  } = await onCredit("billed", 1, formaPagamentoId);
  await shop.call(ana, "POST", `/contas/${title.id}/boleto`, { id: title.id, formaPagamentoId: boleto });
  // The boleto is a new way to collect the same debt. By sale it counts once, and by cash nothing
  // counts, as no money has arrived.
  expect(await grown()).toEqual([cents, 0, 0]);
  const sold = ana.records(MovimentoCaixaSchema).first({ match: { sourceKey: "PEDIDO:billed" } })!;
  // Moves the sale's entry into 2019 by writing to the store directly, so that sale and
  // cancellation lie in different years. By cash 2019 must still show nothing, because the sale
  // never brought money in.
  ana.store.put(MovimentoCaixaSchema.typeName, "loja", {
    id: sold.id!,
    data: { ...sold, createdAt: "2019-05-05T12:00:00Z" } as JsonObject,
  });
  await post(`/${id}/cancel`, { id, reason: "Desistência" });
  expect(await grown()).toEqual([0, 0, 0]);
});

it("earns of a card what the acquirer pays, under either regime, once it has paid", async () => {
  const period = [
    ["GTE", "2020-01-01"],
    ["LTE", "2100-01-01"],
  ].map(([operator, value]) => ({ fieldName: "periodo", operator, value }));
  const result = async (regime: string) => {
    const filter = { conditions: [...period, { fieldName: "regime", operator: "EQUALS", value: regime }] };
    return toCents(
      (
        await shop.call<{ dre: { result?: number } }>(ana, "POST", "/financial/report", {
          reportType: "REPORT_TYPE_DRE",
          filter,
        })
      ).dre.result,
    );
  };
  // The figures are the result by sale, the result by cash and the balance of the sale's account,
  // each as a difference from the first reading.
  const results = async () => [await result("COMPETENCIA"), await result("CAIXA"), balanceOf(ana, accountOf(ana).id!)];
  const before = await results();
  const changes = async () => (await results()).map((cents, place) => cents - before[place]);
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({
    nome: "Crédito com taxa",
    tipoPagamento: "CARTAO CREDITO",
    lancarContasReceber: true,
    taxaAdm: 2.49,
  }).id!;
  const { id = "" } = await sale();
  await pay(id, [{ id: "withFee", formaPagamentoId, valorPago: 135 }]);
  // The fee is 2.49 percent of 135, rounded to 3.36, which leaves 131.64 as earned. The account
  // holds the full 135 until the acquirer pays, and by cash nothing is earned yet.
  expect(await changes()).toEqual([131_64, 0, 135_00]);
  const title = ana.records(ContasSchema).first({ match: { origemId: "withFee-1" } })!;
  const bank = ana
    .records(CaixaSchema)
    .create({ nome: "Banco das taxas", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!;
  expect(title.valor).toBe(131.64);
  for (const valor of [31.64, 100]) bookPayment(ana, title.id!, { id: `fee${valor}`, valor, caixaId: bank });
  // The bank receives 31.64 + 100 = 131.64, yet the account is emptied of the whole 135. The fee
  // has to leave it along with the last payment, or 3.36 would stay there for good.
  expect(await changes()).toEqual([131_64, 131_64, 0]);
  for (const valor of [100, 31.64]) cancelPayment(ana, title.id!, `fee${valor}`, "Engano");
  expect(await changes()).toEqual([131_64, 0, 135_00]);
});

it("expects of a card in ten instalments what their titles come to, to the cent", async () => {
  const formaPagamentoId = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Crédito em dez", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, taxaAdm: 3.19 }).id!;
  const { id = "" } = await post("", { pedido: { tipo: "ped" } });
  await add(id, "phone", { produtoId: "queijo", valorUnitario: 1339.8 });
  // Each instalment is 133.98 and its fee of 3.19 percent rounds to 4.27, so ten make 42.70 and
  // the net is 1297.10. Taking the fee on the whole would give 42.74 and miss the sum of the
  // titles by four cents.
  const { pedido } = await pay(id, [{ id: "inTen", formaPagamentoId, valorPago: 1339.8, numeroParcelas: 10 }]);
  const [{ valorLiquido, adquirenteTaxaValor, parcelas = [] }] = pedido!.pagamentos!;
  const titles = parcelas.map((part) => ana.records(ContasSchema).first({ match: { origemId: part.id! } })!);
  expect([valorLiquido, adquirenteTaxaValor, titles.reduce((cents, { valor }) => cents + toCents(valor), 0)]).toEqual([
    1297.1, 42.7, 1297_10,
  ]);

  // Paid at once and ahead of time, they come to less: what the acquirer kept is an expense.
  const bank = ana
    .records(CaixaSchema)
    .create({ nome: "Banco da antecipação", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id!;
  // The returned title replaces the old copy, so that the merge works with what is still open,
  // 0.71, and not with the full 129.71.
  titles[0] = bookPayment(ana, titles[0]!.id!, { id: "first", valor: 129, caixaId: bank }).title;
  const whole = gatherTitles(ana, titles, { origem: MERGE, descricao: "Antecipação" });
  // Open are 0.71 + 9 × 129.71 = 1168.10, and the acquirer pays 1121.40 for them. The 46.70
  // between is the price of being paid early.
  ana.records(ContasSchema).update(whole.id!, { ...whole, valor: 1121.4 });
  bookPayment(ana, whole.id!, { id: "ahead", valor: 1121.4, caixaId: bank });
  const left = (source: string) =>
    ana.records(MovimentoCaixaSchema).sum("valor", { match: { source, sourceId: titles.map(({ id }) => id!) } });
  // The fees are 42.70 + 46.70 = 89.40, and the money that reached the bank is 129 + 1121.40 =
  // 1250.40. Together they make the 1339.80 of the sale, so nothing of it remains in the account.
  expect([toCents(left("TAXA")), toCents(left("RECEBIVEL")), balanceOf(ana, bank)]).toEqual([
    -89_40, -1250_40, 1250_40,
  ]);
});

it("asks for consent before anything of a closed sale is taken back", async () => {
  const { id = "", valorTotal } = await sale();
  await pay(id, [{ id: "closing", formaPagamentoId: "cash", valorPago: valorTotal }]);
  settings({ permiteProdutoAvulso: true, cancelamentoVendaFechadaExigeLiberacao: true });
  // With onlyCheck the request is judged as a real cancellation but changes nothing, which is why
  // ana's check still answers with a closed sale.
  const check = (who: Context) => post(`/${id}/cancel`, { id, reason: "Desistência", onlyCheck: true }, who);
  expect(await outcome(check(seller))).toMatch("APPROVAL_REQUIRED");
  expect((await check(ana)).situacao).toBe("FECHADO");
  // Whoever releases a refund reads why, so the seller is asked for the reason before.
  settings({ permiteProdutoAvulso: true, estornoPagamentoExigeLiberacao: true });
  // Without a reason the check passes, so that the page can go on to ask for one. With the reason
  // given, the same check demands the release and repeats the reason for whoever decides.
  expect((await post(`/${id}/cancel`, { id, onlyCheck: true }, seller)).situacao).toBe("FECHADO");
  expect(await outcome(check(seller))).toMatch("precisa de liberação. Motivo: Desistência");
  expect((await post(`/${id}/cancel`, { id, reason: "Desistência" })).situacao).toBe("CANCELADO");
  settings({ permiteProdutoAvulso: true });
});

it("keeps the first and the last of what one user does again and again with a document", () => {
  // Starts with one event of another type and adds 250 of the same. No request is made: withEvent
  // is called on a plain order and returns the next one.
  const all = Array.from({ length: 250 }, (_, number) => String(number)).reduce<PedidoJson>(
    (order, text) => withEvent(ana, order, "PEDIDO_EVENT_TYPE_STAGE_CHANGED", text),
    withEvent(ana, {}, "PEDIDO_EVENT_TYPE_CLOSED", "Fechado"),
  ).events!;
  // The list is held below 210 although 251 events were added. What drops out comes from the
  // middle: the first of the series and the latest are still there, and so is the event of the
  // other type.
  expect(all.length).toBeLessThan(210);
  expect([0, 1, -1].map((place) => all.at(place)!.description)).toEqual(["Fechado", "0", "249"]);
});

it("keeps 500 items exact", async () => {
  // 500 × 1.99 is 995, and less 9.95 it gives 985.05. Added up as decimal fractions, this many
  // amounts could drift by a cent. The last item comes through the other endpoint and without an
  // amount, which counts as one.
  const produtos = Array.from({ length: 499 }, () => ({ produtoId: "cafe", quantidade: 1, valorUnitario: 1.99 }));
  const { id = "" } = await post("", { pedido: { tipo: "ped", produtos } });
  await add(id, "last", { produtoId: "cafe", valorUnitario: 1.99 });
  expect((await put(id, { descontoValor: 9.95 }, ["desconto_valor"])).valorTotal).toBe(985.05);
});

it("keeps a cash payment that was settled as a card until the settlement is undone", async () => {
  const { id = "", valorTotal } = await sale();
  await pay(id, [{ id: "card", formaPagamentoId: "cash", valorPago: valorTotal }]);
  const cards = <T>(path: string, body: object) => shop.call<T>(ana, "POST", `/vendas-cartao${path}`, body);
  // One instant serves as the time of the card sale and as the date of its settlement.
  const now = new Date().toISOString();
  const { vendaCartao } = await cards<{ vendaCartao: { id: string } }>("", {
    vendaCartao: {
      valorBruto: valorTotal,
      dataHora: now,
      tipoPagamento: "CARTAO DEBITO",
      adquirenteNome: "Serra Pagamentos",
      nsu: "1",
    },
  });
  // Ties the card sale to the cash payment of the order. The settlement then books that payment as
  // a debit card, as the forms in the next request say.
  await cards("/vincula", { id: vendaCartao.id, pedidoId: id, pagamentoId: "card" });
  const { acerto } = await cards<{ acerto: { id: string } }>("/acerta", {
    data: now,
    usuarioCaixaId: "loja.admin",
    vendaIds: [vendaCartao.id],
    formas: [{ tipoPagamento: "CARTAO DEBITO", formaPagamentoId: "debit" }],
  });
  const cancel = () => outcome(post(`/${id}/cancel`, { id, reason: "Desistiu" }));
  // Cancelling now would take back cash that the books no longer hold as cash, so the settlement
  // has to be undone first. The same request passes afterwards.
  expect(await cancel()).toContain("Desfaça antes o acerto");
  await cards("/desfaz-acerto", { id: acerto.id });
  expect(await cancel()).toBe("done");
});

// Checks what the tests above have left in the shared store, with their open, paid and cancelled
// sales. It has to stay below them, and a failure here may stem from a test far above.
it("leaves books that add up", () => expect(moneyFaults(ana)).toEqual([]));

it("a service order is found by what it is about, and by its serial number", async () => {
  const { id } = await post("", {
    pedido: { tipo: "os", os: { tipoObjetoNome: "Celular", modelo: "Galaxy A54", numeroSerie: "356938035643809" } },
  });
  // The words are found in the kind of object, the model and the serial number. They are typed in
  // small letters, and a54 is just a part of the model's name.
  for (const main of ["celular", "a54", "356938035643809"]) {
    const { pedidoList } = await shop.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/pedidos/list", {
      types: ["os"],
      filter: { main },
    });
    expect(pedidoList.map((order) => order.id)).toEqual([id]);
  }
});

it("items go over to the price table of the customer who is named after them; typed prices stay", async () => {
  const tables = ana.records(TabelaPrecoSchema);
  // The table applies by itself to sales to rita, and sets a price for coffee alone. Cheese keeps
  // its normal price, which shows that a product missing from the table is left as it is.
  const { id: table } = tables.create({
    nome: "Revendas",
    base: "BASE_AVISTA",
    aplicacao: "APLICACAO_AUTOMATICA",
    clientes: [{ clienteId: "rita" }],
    itens: [{ produtoId: "cafe", preco: 15.5 }],
  });
  const order = await post("", {
    pedido: {
      tipo: "orc",
      produtos: [
        { produtoId: "cafe", quantidade: 10 },
        { produtoId: "cafe", quantidade: 1, valorUnitario: 17 },
        { produtoId: "queijo", quantidade: 1 },
      ],
    },
  });
  const prices = ({ produtos = [], valorTotal }: PedidoJson) => [
    ...produtos.map(({ valorUnitario }) => valorUnitario),
    valorTotal,
  ];
  // Before a customer is named the order comes to 189 + 17 + 64 = 270. With her table the coffee
  // falls to 15.50 and the order to 155 + 17 + 64 = 236, while the typed 17 does not move.
  expect(prices(order)).toEqual([18.9, 17, 64, 270]);
  const ritas = await put(order.id!, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  expect(prices(ritas)).toEqual([15.5, 17, 64, 236]);
  // What stays is judged by what she would pay.
  expect(ritas.produtos!.map(({ valorUnitarioOriginal }) => valorUnitarioOriginal)).toEqual([15.5, 15.5, 64]);
  expect(prices(await put(order.id!, { pessoa: {} }, ["pessoa"]))).toEqual([18.9, 17, 64, 270]);
  // Paid in part, it becomes no cheaper, and it is no way to somebody else's prices.
  const { id = "" } = await post("", { pedido: { tipo: "ped", produtos: [{ produtoId: "cafe", quantidade: 10 }] } });
  await pay(id, [{ id: `${id}p`, formaPagamentoId: "cash", valorPago: 180 }]);
  const rita = () => put(id, { pessoa: { id: "rita", nome: "Rita Prado" } }, ["pessoa"]);
  // 180 of 189 is paid. At her prices the order would cost 155, less than what was received, so
  // naming her leaves the price at 18.90.
  expect(prices(await rita())).toEqual([18.9, 189]);
  await post(`/${id}/payments/${id}p/cancel`, { reason: "Era de outra venda" });
  await put(id, { pessoa: {} }, ["pessoa"]);
  await rita();
  await pay(id, [{ id: `${id}q`, formaPagamentoId: "cash", valorPago: 10 }]);
  // With 10 paid, removing the customer still brings the normal price back. A partly paid order
  // may become dearer but not cheaper.
  expect(prices(await put(id, { pessoa: {} }, ["pessoa"]))).toEqual([18.9, 189]);
  // The table applies by itself, so left in place it would go on changing prices in later sales to
  // rita.
  tables.remove(table!);
});

it("what is put together at the sale costs what its parts cost then, unless somebody has typed its cost", async () => {
  const products = ana.records(ProdutoSchema);
  const beer = products.create({ nome: "Cerveja", custoMedio: 3 }, "beer");
  // Builds a product from a single other one. A cost above zero counts as typed and wins over the
  // sum of the parts, and the default of 0 means that the parts decide.
  const kit = (id: string, itemId: string, quantidade: number, precoCusto = 0) =>
    products.create(
      { nome: id, valorUnitario: 100, precoCusto, composto: true, composicao: [{ id: "1", itemId, quantidade }] },
      id,
    );
  kit("crate", "beer", 12);
  kit("party", "crate", 2);
  kit("typed", "beer", 12, 40);
  const costs = ({ produtos = [] }: PedidoJson) =>
    produtos.map(({ custoUnitario, lucroBrutoUnitario }) => [custoUnitario, lucroBrutoUnitario]);
  const produtos = ["crate", "party", "typed"].map((produtoId) => ({ produtoId, quantidade: 1 }));
  const quote = await post("", { pedido: { tipo: "orc", produtos } });
  products.update("beer", { ...beer, custoMedio: 4 });
  // The clone is made after the beer went from 3 to 4. The crate goes from 12 × 3 = 36 to 48, and
  // the two crates of the party from 72 to 96, so the cost is worked out through both levels at
  // that moment. The typed 40 stays in both.
  const sold = await post(`/${quote.id}/clone`, { tipo: "ped" });
  expect([quote, sold].map(costs)).toEqual([
    [
      [36, 64],
      [72, 28],
      [40, 60],
    ],
    [
      [48, 52],
      [96, 4],
      [40, 60],
    ],
  ]);
});

it("a service takes the products that it uses up from stock, once, and gives them back with the sale", async () => {
  ana.records(ProdutoSchema).create({ nome: "Shampoo", un: "LT", quantidadeEstoqueTotal: 0 }, "shampoo");
  moveStock(ana, { origem: "MANUAL", origemId: "shampoo" }, [{ lineId: "1", produtoId: "shampoo", quantidade: 10 }]);
  const services = ana.records(ServicoSchema);
  const bath = services.create({
    nome: "Banho",
    valorUnitario: 50,
    composto: true,
    composicao: [{ id: "1", tipo: "PRODUTO", itemId: "shampoo", quantidade: 0.05 }],
  });
  // Contains the first service instead of a product, so the shampoo is reached through two levels.
  const both = services.create({
    nome: "Banho e tosa",
    valorUnitario: 110,
    composto: true,
    composicao: [{ id: "1", tipo: "SERVICO", itemId: bath.id, quantidade: 1 }],
  });
  const { id = "" } = await post("", { pedido: { tipo: "os" } });
  const left: unknown[] = [];
  for (const service of [{ servicoId: bath.id, quantidade: 2 }, { servicoId: both.id }])
    await post(`/${id}/servicos`, { serviceId: service.servicoId, service });
  const [line] = (await read(id)).servicos!;
  // Sends the line back with the product ids of its parts blanked, as a page might that does not
  // know them. What was used must not be lost by that, as the stock checked below shows.
  const composicao = line.composicao!.map((part) => ({ ...part, produtoId: "" }));
  await shop.call(ana, "PUT", `/pedidos/${id}/servicos/${line.id}`, {
    service: { ...line, composicao, obs: "Tem medo do secador" },
  });
  // 2 × 50 + 110 = 210 closes the order. The shampoo used is 2 × 0.05 + 0.05 = 0.15, which leaves
  // 9.85 of 10, and saving a remark afterwards takes nothing more.
  await pay(id, [{ id: "1", formaPagamentoId: "cash", valorPago: 210 }]);
  left.push(stockOf("shampoo"));
  await put(id, { obs: "Entregue" }, ["obs"]);
  left.push(stockOf("shampoo"));
  // Who changes the service later changes nothing that was done.
  services.update(bath.id!, { ...bath, composicao: [] });
  // The service has no parts any more when the sale is cancelled, and yet 0.15 comes back. The
  // return goes by what the order took and not by the service as it is now.
  await post(`/${id}/cancel`, { reason: "Engano" });
  expect([...left, stockOf("shampoo")]).toEqual([9.85, 9.85, 10]);
});

it("what open service orders use up leaves stock and comes back, though the settings change when it does", async () => {
  ana.records(ProdutoSchema).create({ nome: "Óleo", un: "LT", quantidadeEstoqueTotal: 0 }, "oil");
  moveStock(ana, { origem: "MANUAL", origemId: "oil" }, [{ lineId: "1", produtoId: "oil", quantidade: 20 }]);
  const composicao = [{ id: "1", tipo: "PRODUTO", itemId: "oil", quantidade: 4 }];
  const change = { nome: "Troca de óleo", valorUnitario: 50, composto: true, composicao };
  const { id: serviceId } = ana.records(ServicoSchema).create(change);
  const open = async () => {
    const { id = "" } = await post("", { pedido: { tipo: "os" } });
    await post(`/${id}/servicos`, { serviceId, service: { servicoId: serviceId } });
    return id;
  };
  // Opened while stock leaves at once, so its 4 litres are already gone when the setting changes
  // to closing. Cancelling must return them all the same, which brings the oil back to 20.
  const declined = await open();
  settings({ baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  await post(`/${declined}/cancel`, { reason: "Desistiu" });
  // The opposite case: opened while stock is to leave at closing, so the reading on the next line
  // is still 20. The setting changes before the payment, and the 4 litres must leave then, once,
  // giving 16.
  const done = await open();
  const stock = [stockOf("oil")];
  settings({ permiteProdutoAvulso: true });
  await pay(done, [{ id: "1", formaPagamentoId: "cash", valorPago: 50 }]);
  expect([...stock, stockOf("oil")]).toEqual([20, 16]);
});

it("a closed sale takes what it gave along to another customer, and leaves nobody's debt behind", async () => {
  const records = ana.records(ConfigSchema);
  // Spreads the stored configuration because settings() reaches just the vendas group. The last
  // line of the test empties the group again, so that later sales earn no cashback.
  records.update("loja", { ...records.get("loja"), financeiro: { cashbackPercentual: 10 } });
  const people = ana.records(PersonSchema);
  const [eva, lia] = ["Eva", "Lia"].map((name) => ({ id: people.create({ name }).id!, nome: name }));
  const to = (id: string, pessoa: object) => put(id, { pessoa }, ["pessoa"]);
  const sell = async (formaPagamentoId: string) => {
    const { id = "" } = await sale();
    await to(id, eva!);
    await pay(id, [{ id: `${id}p`, formaPagamentoId, valorPago: 135 }]);
    return id;
  };
  // Instalments stand in Eva's name, so handing the sale to Lia would leave Eva owing for it. The
  // change is refused and names the payment method.
  expect(await outcome(to(await sell("house"), lia!))).toMatch("em Crediário estão em nome de Eva");
  await to(await sell("cash"), lia!);
  const earned = ({ id }: { id: string }) =>
    ana
      .records(CashbackSchema)
      .first({ match: { personId: id } })
      ?.credits?.map(({ balance = 0 }) => balance);
  // Each sale earns 10 percent of 135. Eva keeps the 13.50 of the sale on credit, while that of
  // the cash sale is emptied to 0 and appears with Lia.
  expect([earned(eva!), earned(lia!)]).toEqual([[13.5, 0], [13.5]]);
  records.update("loja", { ...records.get("loja"), financeiro: {} });
});

it("what a sale was paid with goes by its customer's name once he was corrected", async () => {
  const people = ana.records(PersonSchema);
  const [leite, lima] = ["Marcos Leite", "Marcos Lima"].map((name) => ({
    id: people.create({ name }).id!,
    nome: name,
  }));
  const { id = "" } = await sale();
  await put(id, { pessoa: leite }, ["pessoa"]);
  await pay(id, [{ id: `${id}p`, formaPagamentoId: "cash", valorPago: 60 }]);
  // The customer is exchanged after 60 of the 135 has been received. The single cash movement of
  // the sale must then bear the new id and name, or the till would still show the wrong person.
  await put(id, { pessoa: lima }, ["pessoa"]);
  expect(ana.records(MovimentoCaixaSchema).list({ match: { sourceId: id } })).toMatchObject([
    { pessoaId: lima!.id, pessoaNome: "Marcos Lima" },
  ]);
});

it("plans no more credit than a customer has left, beside what his other open sales plan", async () => {
  ana.records(PersonSchema).create({ name: "Otto Reis", cliente: { limiteCredito: 200 } }, "otto");
  const plan = async () => {
    const { id = "" } = await sale();
    await put(id, { pessoa: { id: "otto", nome: "Otto Reis" } }, ["pessoa"]);
    // The id differs for each sale, so the second plan is a payment of its own and not a
    // repetition of the first.
    const payment = { id: `plan-${id}`, formaPagamentoId: "house", valorPago: 135 };
    return outcome(pay(id, [payment], { skipFinancialPostings: true }));
  };
  expect(await plan()).toBe("done");
  // Nothing was posted for the first plan, but its 135 still counts against the limit of 200. That
  // leaves 65, which is too little for another 135, and the message says how much is left and why.
  expect(await plan()).toMatch(/65,00 de crédito disponível, descontado o que já foi lançado em outras vendas/);
});
