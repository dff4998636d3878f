/*
 * Tests the point of sale through its routes, from payments, debts and the till to tables, kitchen
 * tickets, Pix charges, price tables and imported payment methods. The tests share one company and
 * one admin context, made once before the first test, so records stay from one test to the next
 * and the order of the tests matters: the kitchen tests, for example, use a printer and a pizza
 * that an earlier one creates. Small helpers open and pay sales through the routes, while many
 * checks read the stored records directly. The zone module is imported first so that its code runs
 * before that of the other imports.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { EnviarProducaoResponseJson } from "#schema/pedido/production_pb.js";
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import type { StatusItemJson } from "#schema/mesas/mesas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import {
  PaymentMethodSchema,
  type ImportPaymentMethodResponseJson,
  type PaymentMethodJson,
} from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

/**
 * Both are assigned in beforeAll, so they can be used inside tests and helpers but not while the
 * file is being loaded.
 */
let shop: TestCompanies;
let ana: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // The price of 100 is behind most sums below: a sale with one bottle owes 100. The second
  // argument fixes the record's id, by which the tests refer to it.
  ana.records(ProdutoSchema).create({ nome: "Vinho", un: "UN", valorUnitario: 100, situacao: "ATIVO" }, "vinho");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  // The debt test relies on the fee of 3 percent and on the acquirer's name, which becomes the
  // name of the debtor.
  methods.create(
    {
      nome: "Crédito",
      tipoPagamento: "CARTAO CREDITO",
      lancarContasReceber: true,
      taxaAdm: 3,
      naoMovimentaCaixa: true,
      adquirenteNome: "Rede",
    },
    "credit",
  );
  // Has neither fee nor acquirer, so what is paid with it becomes a debt of the customer.
  methods.create(
    { nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true },
    "house",
  );
  ana.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
});
afterAll(() => shop.close());

/**
 * Takes the path after /pedidos, so an empty one creates an order, and unwraps the order from the
 * answer.
 */
const post = (path: string, body: object) =>
  shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos${path}`, body).then(({ pedido }) => pedido);
/**
 * Opens an order with one bottle and gives its id. The line's id is derived from the order's, so
 * lines of different sales don't collide.
 */
const sale = async (pessoa = {}) => {
  const { id = "" } = await post("", { pedido: { tipo: "ped", pessoa } });
  await post(`/${id}/produtos`, { productId: `${id}-1`, product: { produtoId: "vinho", quantidade: 1 } });
  return id;
};
/**
 * Passes on several payments in one request. A payment without an id is allowed, but one that a
 * test wants to repeat or cancel needs its own.
 */
const pay = (id: string, ...payments: object[]) => post(`/${id}/payments`, { payments });
/**
 * Sums the movements of the whole company, those of earlier tests included. Compare it with a
 * value taken beforehand, not with a fixed amount.
 */
const cash = () => ana.records(MovimentoCaixaSchema).sum("valor");
/**
 * Finds the pending entries of a payment by their origin, which is the payment's id with the
 * number of the instalment. It looks only for the first two, so a third would go unnoticed.
 */
const debts = (payment: string) =>
  ana
    .records(ContasSchema)
    .list({ match: { origemId: [`${payment}-1`, `${payment}-2`], situacao: "PENDENTE" } })
    .map(({ valor, pessoaNome }) => [pessoaNome, valor]);

it("moves the money of a payment once, without the change, and takes it back", async () => {
  const id = await sale();
  // Taken after the sale is opened, so the differences below come from its payments alone.
  const before = cash();
  await pay(id, { id: "a", formaPagamentoId: "cash", valorPago: 30 });
  // Only 70 is still owed after the first 30, so this note of 100 includes 30 of change.
  await pay(id, { id: "b", formaPagamentoId: "cash", valorPago: 100 });
  // The same id sent again, as after a lost answer, must not move money a second time.
  await pay(id, { id: "b", formaPagamentoId: "cash", valorPago: 100 });
  // 30 and 70 stay in the till. Counting the change would give 130, and counting the repeated
  // payment would give more as well.
  expect(cash()).toBe(before + 100);
  // Cancelling the first payment takes out just its 30, which leaves the 70 of the second.
  await post(`/${id}/payments/a/cancel`, { reason: "Engano" });
  expect(cash()).toBe(before + 70);
  // Cancelling the sale must return what its remaining payment brought, but not the 30 that have
  // already been returned.
  await post(`/${id}/cancel`, { reason: "Desistiu" });
  expect(cash()).toBe(before);
});

it("says before a card is charged whether its payment would be refused, and records nothing", async () => {
  const ids = [await sale(), await sale()];
  // Asks about one sale on its own route, or about several on the shared route with parentIds. If
  // there is one id, others.length is 0 and spreading it adds no property.
  const check = (valorPago: number, [first, ...others] = ids) =>
    outcome(
      shop.call(ana, "POST", others.length ? "/pedidos/payments" : `/pedidos/${first}/payments`, {
        ...(others.length && { parentIds: ids }),
        payments: [{ id: "asked", formaPagamentoId: "credit", valorPago }],
        onlyCheck: true,
      }),
    );
  // The exact amount owed passes: 100 for one sale and 200 for the two together.
  expect([await check(100, [ids[0]]), await check(200)]).toEqual(["done", "done"]);
  // One cent more is refused on both routes, so the limit has no tolerance.
  expect([await check(100.01, [ids[0]]), await check(200.01)]).toEqual([
    expect.stringContaining("passa do que falta pagar"),
    expect.stringContaining("passa do que falta pagar"),
  ]);
  // Checks the accepted questions as well as the refused ones: onlyCheck must leave no payment on
  // either order.
  expect(ids.flatMap((id) => ana.records(PedidoSchema).get(id).pagamentos ?? [])).toEqual([]);
});

it("takes what customers have paid while colleagues changed the method's discount, or took out the items", async () => {
  const methods = ana.records(PaymentMethodSchema);
  // The discount of 5 percent brings a sale of 100 down to 95, the lowest of the amounts paid
  // below.
  const pix = methods.create({ nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5 });
  const way = (valorPago: number) => ({ formaPagamentoId: pix.id, valorPago });
  // Opens a new sale for each amount, so the cases don't affect one another. A missing divida is
  // read as nothing owed.
  const paid = async (amount: number) => {
    const { situacao, valorTotal, divida = 0 } = await pay(await sale(), way(amount));
    return [situacao, valorTotal, divida];
  };
  // The dialog had said 100.00 or 97.00 when he paid.
  expect([await paid(95), await paid(97), await paid(100)]).toEqual([
    ["FECHADO", 95, 0],
    ["FECHADO", 97, 0],
    ["FECHADO", 100, 0],
  ]);
  // Above the full price of 100 there is no discount that could explain the amount, so even one
  // cent more is refused.
  expect(await outcome(sale().then((id) => pay(id, way(100.01))))).toContain("passa do que falta pagar");

  // Deleting the only line leaves an order without items, which must refuse money instead of
  // taking it as change.
  const id = await sale();
  const [line] = ana.records(PedidoSchema).get(id).produtos!;
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/${line!.id}`);
  expect(await outcome(pay(id, { formaPagamentoId: "cash", valorPago: 100 }))).toContain("não tem itens a pagar");
});

it("takes back together what one card charge has paid of several sales", async () => {
  const ids = [await sale(), await sale(), await sale()];
  // One charge of 300 covers three sales of 100. The shared id is what ties the three parts
  // together afterwards.
  const payments = [{ id: "shared", formaPagamentoId: "credit", valorPago: 300, cartaoComprovante: "NSU: 1" }];
  await shop.call(ana, "POST", "/pedidos/payments", { parentIds: ids, payments });
  // Reads each order through its route, so the situations are the ones a client would see.
  const situations = () =>
    Promise.all(
      ids.map((id) => shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`).then((r) => r.pedido.situacao)),
    );
  // Starts from the second sale only. The part that each sale holds has the shared id followed by
  // the id of that sale.
  const cancel = (onlyCheck: boolean) =>
    shop.call<{ sameCard: string[] }>(ana, "POST", `/pedidos/${ids[1]}/payments/shared-${ids[1]}/cancel`, {
      reason: "Desistiu",
      onlyCheck,
    });
  // The check announces the two other parts that would be cancelled as well, and the next line
  // makes sure that asking has changed nothing.
  expect((await cancel(true)).sameCard).toHaveLength(2);
  expect(await situations()).toEqual(["FECHADO", "FECHADO", "FECHADO"]);
  await cancel(false);
  // The request named one sale, yet all three are open again, because one card charge can't be
  // taken back in part here.
  expect(await situations()).toEqual(["PENDENTE", "PENDENTE", "PENDENTE"]);
});

it("takes no change out of the till for a discount that comes after the money", async () => {
  const id = await sale();
  const before = cash();
  // Pays half of the 100, so that the discounts below meet money that is already in the till.
  await pay(id, { id: "c", formaPagamentoId: "cash", valorPago: 50 });
  // The mask limits the update to the discount, so the other fields of the order stay as they are.
  const discount = (descontoValor: number) =>
    shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${id}`, {
      id,
      pedido: { descontoValor },
      updateMask: { paths: ["desconto_valor"] },
    });
  // A discount of 60 would leave 40 to pay while 50 has been received. It is refused, and the till
  // keeps its 50.
  expect([await outcome(discount(60)), cash()]).toEqual([expect.stringContaining("já foi pago"), before + 50]);
  // A discount of 50 makes the total equal to what was paid, so the sale closes without another
  // payment and without a movement in the till.
  expect([(await discount(50)).pedido.situacao, cash()]).toEqual(["FECHADO", before + 50]);
  await post(`/${id}/cancel`, { reason: "Desistiu" });
  expect(cash()).toBe(before);
});

it("lets the acquirer owe cards less its fee, and the customer everything else", async () => {
  const id = await sale();
  // This sale names no customer, so nobody could owe the money. The refused payment leaves the
  // sale open for the card below.
  expect(await outcome(pay(id, { id: "d", formaPagamentoId: "house", valorPago: 100 }))).toMatch("Informe o cliente");
  await pay(id, { id: "e", formaPagamentoId: "credit", valorPago: 100, numeroParcelas: 2 });
  // The fee of 3 percent leaves 97 of 100, which two instalments divide into 48.50 each, owed by
  // the acquirer and not by the customer.
  expect(debts("e")).toEqual([
    ["Rede", 48.5],
    ["Rede", 48.5],
  ]);
  await post(`/${id}/payments/e/cancel`, { reason: "Engano" });
  // The helper lists only pending entries, so an empty result means that none of the debt is still
  // expected.
  expect(debts("e")).toEqual([]);
  const own = await sale({ id: "rita", nome: "Rita Prado" });
  await pay(own, { id: "f", formaPagamentoId: "house", valorPago: 100 });
  // The customer owes the full 100 in a single entry, as this method takes no fee.
  expect(debts("f")).toEqual([["Rita Prado", 100]]);
});

it("lets each instalment have its own interest, and the company one usual method", async () => {
  // Goes through the route and not through the records, because the rule of one usual method is
  // expected of the route.
  const create = (paymentMethod: PaymentMethodJson) =>
    shop.call<{ paymentMethod: PaymentMethodJson }>(ana, "POST", "/payment-method", { paymentMethod });
  const methods = ana.records(PaymentMethodSchema);
  // The interest of 1 is the method's own, and padrao asks for it to be the usual method.
  const terms = { tipoPagamento: "CREDIARIO", lancarContasReceber: true, juros: 1, padrao: true };
  // The first instalment gives no interest and falls back to the method's 1, while the second
  // brings its own 2.5.
  const parcelas = [
    { numeroParcela: 1, dias: 30 },
    { numeroParcela: 2, dias: 60, juros: 2.5 },
  ];
  const { paymentMethod } = await create({ ...terms, nome: "Carnê", parcelas });
  await create({ ...terms, nome: "Carnê novo" });
  // Creating the second method with padrao takes the mark from the first, so exactly one keeps it.
  expect(methods.list({ match: { padrao: true } }).map(({ nome }) => nome)).toEqual(["Carnê novo"]);
  const id = await sale({ id: "rita", nome: "Rita Prado" });
  await pay(id, { id: "juros", formaPagamentoId: paymentMethod.id, valorPago: 100, numeroParcelas: 2 });
  const owed = ana.records(ContasSchema).list({ match: { origemId: ["juros-1", "juros-2"] } });
  // Sorted because the order of the list isn't part of what is tested. The default sort compares
  // texts, which is enough for 1 and 2.5.
  expect(owed.map(({ jurosMesPercentual }) => jurosMesPercentual).sort()).toEqual([1, 2.5]);
});

/**
 * Seats two guests, a number that the test of joined tables adds up.
 */
const table = (number: number) => ({ consumptionControl: { type: "table", number, guestsCount: 2 } });
const openTable = (number: number) => post("", { pedido: { tipo: "ped", ...table(number) } });
/**
 * The default answer fits the simple actions; calls that read more than success and message give
 * their own type.
 */
const mesas = <Answer = { success: boolean; message: string }>(path: string, body: object) =>
  shop.call<Answer>(ana, "POST", `/mesas/${path}`, body);
/**
 * Asks for all sectors and shortens the status to its last part, giving pairs such as [12,
 * "CLOSING"].
 */
const taken = async () =>
  (await mesas<{ items: { number: number; status: string }[] }>("status", {})).items.map(({ number, status }) => [
    number,
    status.replace("CONSUMPTION_STATUS_", ""),
  ]);

it("keeps one open order at a table, whoever comes first", async () => {
  // Both requests start before either has ended, so this catches a check for a free table that
  // isn't tied to the writing. allSettled keeps the expected rejection from ending the test.
  const tries = await Promise.allSettled([openTable(12), openTable(12)]);
  expect(tries.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  // Either request may win, so the id is taken from whichever was fulfilled.
  const id = tries.flatMap((result) => (result.status === "fulfilled" ? result.value.id! : []))[0]!;
  expect(await outcome(openTable(12))).toMatch("MESA_OCUPADA");
  // Asking for the bill changes the status but keeps the table taken. The whole list holds just
  // this entry, so free tables aren't in it.
  await mesas("closing", { orderId: id, requested: true });
  expect(await taken()).toEqual([[12, "CLOSING"]]);
  // Releasing gives up the table while the order stays open, which is why a second order can now
  // be opened at 12.
  await mesas("release", { orderId: id });
  const next = await openTable(12);
  // The first order can't return while the next one sits there. Once that has moved to 14, the
  // same request succeeds.
  expect(await outcome(mesas("reassign", { orderId: id }))).toMatch("MESA_OCUPADA");
  await mesas("transfer", { orderId: next.id, toNumber: 14 });
  await mesas("reassign", { orderId: id });
  expect((await taken()).map(([number]) => number).sort()).toEqual([12, 14]);
  // Guests who have paid and left get nothing of what the next ones order, though their payment was taken back since.
  await post(`/${id}/produtos`, { productId: `${id}-1`, product: { produtoId: "vinho", quantidade: 1 } });
  // The payment of 100 closes the sale, which frees table 12 for the order opened next.
  await pay(id, { id: "left", formaPagamentoId: "cash", valorPago: 100 });
  const { id: later } = await openTable(12);
  // Taking the payment back makes the old order pending again, but it must stay released, or it
  // would claim the table of the new guests.
  await post(`/${id}/payments/left/cancel`, { reason: "Cartão clonado" });
  expect(await mesas("number", { number: 12 })).toMatchObject({ order: { id: later } });
  expect(ana.records(PedidoSchema).get(id)).toMatchObject({
    situacao: "PENDENTE",
    consumptionControl: { released: true },
  });
  // Cancelling the later order frees table 12, so the old one can return. That order and the one
  // at 14 stay open after this test.
  await post(`/${later}/cancel`, { reason: "Fim do teste" });
  await mesas("reassign", { orderId: id });
  // A deleted bill that comes back leaves the table to those who sit there by now.
  const { id: deleted = "" } = await openTable(15);
  // Deleting the order frees table 15, so that others can sit down before the deleted one is
  // restored.
  await shop.call(ana, "DELETE", `/pedidos/${deleted}`);
  const { id: seated } = await openTable(15);
  await shop.call(ana, "POST", "/audit/restore", { module: "pedido", recordId: deleted });
  expect(await mesas("number", { number: 15 })).toMatchObject({ order: { id: seated } });
  // The restored order comes back marked as released, which is what keeps two open orders from
  // sharing one table.
  expect(ana.records(PedidoSchema).get(deleted).consumptionControl!.released).toBe(true);
  // Both are cancelled so that table 15 is free for whatever follows.
  for (const open of [deleted, seated]) await post(`/${open}/cancel`, { reason: "Fim do teste" });
});

it("reserves a free table, and joins tables with their goods", async () => {
  // No stock was ever entered, so the number may be missing or below zero; only differences mean
  // something.
  const stock = () => ana.records(ProdutoSchema).get("vinho").quantidadeEstoqueTotal ?? 0;
  const before = stock();
  // The second reservation is answered with success false and not with an error, so these calls
  // need no outcome helper.
  expect((await mesas("reserve", { number: 5, reservedBy: "Rita" })).success).toBe(true);
  expect((await mesas("reserve", { number: 5, reservedBy: "Bia" })).success).toBe(false);
  // A reservation doesn't keep an order from being opened at table 5.
  const [a, b] = [await openTable(5), await openTable(6)];
  for (const { id } of [a, b])
    await post(`/${id}/produtos`, { productId: `${id}-1`, product: { produtoId: "vinho", quantidade: 1 } });
  await mesas("merge", {
    sources: [
      { number: 5, orderId: a.id },
      { number: 6, orderId: b.id },
    ],
    targetNumber: 5,
  });
  const joined = await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${a.id}`).then(({ pedido }) => pedido);
  // Two bottles make 200, and two guests from each table make 4. Stock falls by 2 and not by more,
  // so joining moves the goods without selling them again.
  expect([joined.valorTotal, joined.consumptionControl!.guestsCount, stock()]).toEqual([200, 4, before - 2]);
  expect((await taken()).map(([number]) => number)).not.toContain(6);
  await post(`/${a.id}/cancel`, { reason: "Fim do teste" });
  // Cancelling the joined order returns the bottles of both tables, so none is lost with the order
  // that was absorbed.
  expect(stock()).toBe(before);
});

it("keeps a table for the guests of Sunday while others sit there on Saturday", async () => {
  // Gives a time that many hours from now, as ISO text; an hour has 3,600,000 milliseconds.
  // Relative times keep the test independent of the day it runs.
  const at = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
  const sunday = { number: 9, reservedBy: "Rita", reservedFrom: at(20), reservedUntil: at(21) };
  expect((await mesas("reserve", sunday)).success).toBe(true);
  // This one ends in 2 hours, long before the other begins in 20, so both fit.
  expect((await mesas("reserve", { number: 9, reservedBy: "Bia", reservedUntil: at(2) })).success).toBe(true);
  // Lasting until 30 hours from now, this one would cover the hours from 20 to 21 that are already
  // promised.
  expect((await mesas("reserve", { number: 9, reservedBy: "Lia", reservedUntil: at(30) })).success).toBe(false);
  // Guests may sit down and leave in between without using up the reservations, as the next check
  // shows.
  const { id } = await openTable(9);
  await post(`/${id}/cancel`, { reason: "Fim do teste" });
  const told = () =>
    mesas<{ items: StatusItemJson[] }>("status", {}).then(({ items }) => items.find((one) => one.number === 9));
  // Of the two reservations, the status shows the one that comes first.
  expect(await told()).toMatchObject({ status: "CONSUMPTION_STATUS_RESERVED", reservedBy: "Bia" });
  // Two colleagues cancel what both of them see.
  const { reservationId } = (await told())!;
  // The second cancellation carries the id of a reservation that is already gone. It must do
  // nothing, and above all not cancel the one that has moved up.
  for (let tries = 0; tries < 2; tries++) await mesas("reserve/cancel", { number: 9, reservationId });
  expect(await told()).toMatchObject({ reservedBy: "Rita", reservedFrom: sunday.reservedFrom });
  // Asked for its number, the table isn't reserved by anyone yet, though the status list already
  // announces the next reservation.
  expect(await mesas("number", { number: 9 })).toMatchObject({ reservedBy: "" });
  // Without an id, the request is left to cancel what remains, so the table isn't reserved for
  // later tests.
  await mesas("reserve/cancel", { number: 9 });
});

it("asks no guest for the service fee that he has refused, when his table is joined with another", async () => {
  // Ten percent of one bottle at 100, so the value and the percentage agree.
  const fee = { acrescimoValor: 10, acrescimoPercentual: 10 };
  // Opens a table with one bottle and applies the fee only after the item is there. The control
  // data of both sources are merged, so that semTaxa doesn't push out the table's number.
  const sit = async (number: number, more: PedidoJson) => {
    const { consumptionControl } = table(number);
    const control = { ...consumptionControl, ...more.consumptionControl };
    const { id = "" } = await post("", { pedido: { tipo: "ped", consumptionControl: control } });
    await post(`/${id}/produtos`, { productId: `${id}-1`, product: { produtoId: "vinho", quantidade: 1 } });
    const paths = ["acrescimo_valor", "acrescimo_percentual"];
    if (more.acrescimoValor) await shop.call(ana, "PUT", `/pedidos/${id}`, { id, pedido: more, updateMask: { paths } });
    return { number, orderId: id };
  };
  // Joins table 6 into table 5, reads the fee and total of the surviving order, and cancels it so
  // that the next case finds both tables free.
  const join = async (first: PedidoJson, second: PedidoJson) => {
    const sources = [await sit(5, first), await sit(6, second)];
    await mesas("merge", { sources, targetNumber: 5 });
    const { acrescimoValor, valorTotal } = ana.records(PedidoSchema).get(sources[0]!.orderId);
    await post(`/${sources[0]!.orderId}/cancel`, { reason: "Fim do teste" });
    return [acrescimoValor ?? 0, valorTotal];
  };
  const refused = { consumptionControl: { semTaxa: true } };
  // The goods always come to 200. One fee of 10 gives 210 whichever table refused, two give 220,
  // and none leaves 200; a fee taken from the joined total would wrongly ask 20 in the first two
  // cases.
  expect([await join(fee, refused), await join(refused, fee), await join(fee, fee), await join({}, {})]).toEqual([
    [10, 210],
    [10, 210],
    [20, 220],
    [0, 200],
  ]);
});

it("finds guests and reservations at their numbers when the company changes its sectors", async () => {
  // Kept from before the first change, so each call of divide starts from the same settings
  // instead of adding to the previous sectors.
  const stored = ana.records(ConfigSchema).find("loja") ?? {};
  // Writes the configuration straight into the store and replaces only the sectors; other sales
  // settings are carried over. Each tuple is a code with the first and last number.
  const divide = (...sectors: [string, number, number][]) =>
    ana.store.put(ConfigSchema.typeName, "loja", {
      id: "loja",
      data: {
        ...stored,
        vendas: {
          ...stored.vendas,
          consumo: {
            sectors: sectors.map(([code, startNumber, endNumber]) => ({ code, startNumber, endNumber, active: true })),
          },
        },
      } as never,
    });
  divide(["PRINCIPAL", 1, 24]);
  const { id } = await openTable(17);
  await mesas("reserve", { number: 18, reservedBy: "Rita" });
  // Numbers 17 and 18 pass from one sector to another while one is occupied and the other
  // reserved.
  divide(["SALAO", 1, 12], ["VARANDA", 13, 24]);
  expect(
    (await mesas<{ items: StatusItemJson[] }>("status", { sector: "VARANDA" })).items.map((item) => [
      item.number,
      item.sector,
    ]),
  ).toEqual(expect.arrayContaining([17, 18].map((number) => [number, "VARANDA"])));
  // What is taken depends on the number and not on the sector under which the table was opened, or
  // a second order could be opened here.
  expect(await outcome(openTable(17))).toMatch("MESA_OCUPADA");
  expect(await mesas("number", { number: 17 })).toMatchObject({ order: { id } });
  expect(await mesas("number", { number: 18 })).toMatchObject({ reservedBy: "Rita" });
  // Nobody gets to a number that is not there, and who sits at one is seen.
  const missing = /Mesa 55 não existe.+SALAO, de 1 a 12/;
  expect(await outcome(mesas("transfer", { orderId: id, toNumber: 55 }))).toMatch(missing);
  expect([await outcome(openTable(55)), await outcome(mesas("number", { number: 55 }))]).toEqual([
    expect.stringMatching(missing),
    expect.stringMatching(missing),
  ]);
  // Now no sector contains 17, although guests are still sitting there.
  divide(["SALAO", 1, 12]);
  // The order remains visible under the sector that is left, even though 17 is outside its range
  // of 1 to 12.
  expect(await mesas("status", { sector: "SALAO" })).toMatchObject({
    items: expect.arrayContaining([expect.objectContaining({ id, number: 17, sector: "SALAO" })]),
    totalFree: 11,
  });
  // Guests who already had the number may return to it, unlike new ones, who are refused at a
  // number that doesn't exist.
  await mesas("release", { orderId: id });
  await mesas("reassign", { orderId: id });
  expect((await taken()).map(([number]) => number)).toContain(17);
  await post(`/${id}/cancel`, { reason: "Fim do teste" });
  // Leaves the company without sectors, so the numbers used by later tests aren't limited by
  // these.
  divide();
});

it("renews the service fee with the items", async () => {
  const id = await sale();
  // Ten percent of the first bottle, stored both as a percentage and as the value it gives at this
  // moment.
  await shop.call(ana, "PUT", `/pedidos/${id}`, {
    id,
    pedido: { acrescimoPercentual: 10, acrescimoValor: 10 },
    updateMask: { paths: ["acrescimo_percentual", "acrescimo_valor"] },
  });
  const more = await post(`/${id}/produtos`, { productId: "more", product: { produtoId: "vinho", quantidade: 1 } });
  // The second bottle doubles the goods to 200, so the fee follows to 20 and the total to 220. A
  // fee kept as a fixed value would give 210.
  expect([more.acrescimoValor, more.valorTotal]).toEqual([20, 220]);
});

it("sends each dish once to its printer, and again only when somebody asks", async () => {
  // The group is written in capitals here and as "Cozinha" in the product; they must still match.
  // Later tests rely on this printer too.
  const kitchen = ana
    .records(ImpressoraSchema)
    .create({ nome: "Cozinha", grupo: "COZINHA", tipoConexao: "REDE", host: "192.168.0.9", porta: 9100, ativo: true });
  ana
    .records(ProdutoSchema)
    .create({ nome: "Pizza", un: "UN", valorUnitario: 43, situacao: "ATIVO", grupoProducao: "Cozinha" }, "pizza");
  const id = await sale();
  // The line's id is chosen by the test, because tickets and confirmations refer to it as itemId.
  const dish = (line: string) =>
    post(`/${id}/produtos`, { productId: line, product: { produtoId: "pizza", quantidade: 1 } });
  // Reduces the answer to pairs of a printer and its item ids. An answer without jobs counts as an
  // empty list.
  const send = async (more = {}) =>
    (
      await shop.call<{ jobs?: { impressora: { id: string }; itens: { itemId: string }[] }[] }>(
        ana,
        "POST",
        `/pedidos/${id}/producao`,
        more,
      )
    ).jobs?.map(({ impressora, itens }) => [impressora.id, itens.map(({ itemId }) => itemId)]) ?? [];
  await dish("one");
  // The bottle in the same sale has no production group and so appears on no ticket.
  expect(await send()).toEqual([[kitchen.id, ["one"]]]);
  // While its ticket is being printed, no colleague prints another.
  expect(await outcome(send())).toMatch("PRODUCAO_EM_ENVIO");
  // Reporting a failed print ends the wait, so the dish can be sent again at once.
  await shop.call(ana, "POST", `/pedidos/${id}/producao/confirma`, {
    itens: [{ itemId: "one", impresso: false, erro: "Sem papel" }],
  });
  expect(await send()).toHaveLength(1);
  // Only a successful confirmation counts the dish as told, after which nothing is left to send.
  await shop.call(ana, "POST", `/pedidos/${id}/producao/confirma`, { itens: [{ itemId: "one", impresso: true }] });
  expect(await send()).toEqual([]);
  await dish("two");
  // An ordinary request sends just the new dish, while a reprint gives the named one again
  // although it was confirmed. The calls run one after the other, in the order of the array.
  expect([await send(), await send({ reimprimir: true, itemIds: ["one"] })]).toEqual([
    [[kitchen.id, ["two"]]],
    [[kitchen.id, ["one"]]],
  ]);
});

it("gives a company the usual ways to be paid when it first looks for them, once", async () => {
  const records = ana.records(PaymentMethodSchema);
  const before = records.list();
  // After remove, the list is filled anew. The methods with the ids cash, credit and house are
  // gone from here on, so later tests create the ones they need.
  before.forEach(({ id }) => records.remove(id!));
  // Asks through the route, because looking there is what creates the usual methods. Sorting makes
  // the result comparable whatever order they are listed in.
  const names = async () =>
    (
      await shop.call<{ paymentMethodList: { nome: string }[] }>(ana, "POST", "/payment-method/list", {
        disponivelVenda: true,
      })
    ).paymentMethodList
      .map(({ nome }) => nome)
      .sort();
  // The second look must find the same five names; methods created again would show up twice.
  expect([await names(), await names()]).toEqual(
    Array(2).fill(["Cartão de crédito", "Cartão de débito", "Dinheiro", "Fiado", "Pix"]),
  );
  // Who earns cashback can pay with it, unless the company has deleted that.
  const config = ana.records(ConfigSchema).find("loja");
  // Changes the stored configuration directly. Only the financial settings are replaced, the rest
  // is carried over.
  ana.store.put(ConfigSchema.typeName, "loja", {
    id: "loja",
    data: { ...config, financeiro: { cashbackPercentual: 5 } } as never,
  });
  expect([await names(), await names()]).toEqual(Array(2).fill(expect.arrayContaining(["Cashback"])));
  const [{ id = "" }] = records.list({ match: { usarCarteiraCashback: true } });
  // Uses delete and not remove as above: what the company has deleted must stay away, even though
  // cashback is still configured.
  records.delete(id);
  expect(await names()).not.toContain("Cashback");
});

it("names the group that no printer serves, so that nobody waits for a dish that was never heard of", async () => {
  ana
    .records(ProdutoSchema)
    .create({ nome: "Pão", un: "UN", valorUnitario: 5, situacao: "ATIVO", grupoProducao: "Forno" }, "pao");
  const id = await sale();
  await post(`/${id}/produtos`, { productId: "bread", product: { produtoId: "pao", quantidade: 1 } });
  const { jobs } = await shop.call<{ jobs: { impressora: { nome: string; tipoConexao?: string } }[] }>(
    ana,
    "POST",
    `/pedidos/${id}/producao`,
    {},
  );
  // A job still comes back for the dish. It bears the name of the group and has no type of
  // connection, by which a client can tell that no printer was found.
  expect(jobs.map(({ impressora }) => [impressora.nome, impressora.tipoConexao])).toEqual([["Forno", ""]]);
});

it("tells the kitchen the difference when a dish is ordered once more", async () => {
  const id = await sale();
  // Sets the new quantity of the line and doesn't add to it: order(3) after 2 means one more dish.
  const order = (quantidade: number) =>
    shop.call(ana, "PUT", `/pedidos/${id}/produtos/more`, { product: { produtoId: "pizza", quantidade } });
  // Keeps just the quantities. It drops the mark for cancelled items, so a number alone doesn't
  // tell whether dishes are added or taken back.
  const told = async (more = {}) =>
    (
      await shop.call<{ jobs?: { itens: { quantidade: number }[] }[] }>(ana, "POST", `/pedidos/${id}/producao`, more)
    ).jobs?.flatMap(({ itens }) => itens.map(({ quantidade }) => quantidade)) ?? [];
  const confirm = (impresso = true) =>
    shop.call(ana, "POST", `/pedidos/${id}/producao/confirma`, { itens: [{ itemId: "more", impresso }] });
  await post(`/${id}/produtos`, { productId: "more", product: { produtoId: "pizza", quantidade: 2 } });
  expect(await told()).toEqual([2]);
  // Ordered while the ticket is being printed.
  await order(3);
  // The confirmation covers the 2 on the printed ticket, not the 3 that are in the sale by now.
  // Sending it twice must not count the third dish as told.
  await confirm();
  await confirm();
  expect(await told()).toEqual([1]);
  // A failed print of the additional dish leaves it still to be told.
  await confirm(false);
  // The reprint repeats the 2 that the kitchen has had, and the ordinary request still brings the
  // 1 that is missing.
  expect([await told({ reimprimir: true, itemIds: ["more"] }), await told()]).toEqual([[2], [1]]);
  await confirm();
  // The kitchen knows of 3 by now, so going down to 1 takes 2 back.
  await order(1);
  // A reprint shows what is still wanted, which is 1, and must not swallow the news about the
  // other 2.
  expect(await told({ reimprimir: true, itemIds: ["more"] })).toEqual([1]);
  expect(await told()).toEqual([2]);
});

it("tells the kitchen what was taken back while its ticket was being printed", async () => {
  const id = await sale();
  const tickets = async () =>
    (
      await shop.call<{ jobs?: { itens: { itemId: string; quantidade: number; cancelado?: boolean }[] }[] }>(
        ana,
        "POST",
        `/pedidos/${id}/producao`,
        {},
      )
    ).jobs?.flatMap(({ itens }) => itens) ?? [];
  // Plays a whole round: fetch the tickets, let something happen while they print, then confirm.
  // The confirmation is sent twice to show that a repeated one changes nothing.
  const send = async (meanwhile: () => unknown = () => undefined) => {
    const itens = await tickets();
    await meanwhile();
    for (let tries = 0; tries < 2; tries++)
      await shop.call(ana, "POST", `/pedidos/${id}/producao/confirma`, {
        itens: itens.map(({ itemId }) => ({ itemId, impresso: true })),
      });
    return itens.map(({ quantidade, cancelado = false }) => [quantidade, cancelado]);
  };
  const order = (quantidade: number) =>
    shop.call(ana, "PUT", `/pedidos/${id}/produtos/late`, { product: { produtoId: "pizza", quantidade } });
  await post(`/${id}/produtos`, { productId: "late", product: { produtoId: "pizza", quantidade: 3 } });
  // The ticket says 3 while the order falls to 2, so the next ticket takes 1 back, and after that
  // there is nothing to tell.
  expect([await send(() => order(2)), await send(), await send()]).toEqual([[[3, false]], [[1, true]], []]);
  // The kitchen knows of 2, so 4 means a ticket for 2 more.
  await order(4);
  // The line disappears while that ticket prints, yet all 4 dishes have to be taken back. They
  // come as two entries of 2, one for each part the kitchen was told of.
  expect([
    await send(() => shop.call(ana, "DELETE", `/pedidos/${id}/produtos/late`)),
    (await send()).toSorted(),
    await send(),
  ]).toEqual([
    [[2, false]],
    [
      [2, true],
      [2, true],
    ],
    [],
  ]);
});

it("orders no dish again, and cancels none, that the sales of a cancelled merge still want", async () => {
  // Both sales belong to the same customer, for whom they are merged below.
  const ids = [await sale({ id: "rita" }), await sale({ id: "rita" })];
  // Fetches and confirms in one go, then tells for each item whether it was an order or a
  // cancellation.
  const send = async (id: string) => {
    const { jobs = [] } = await shop.call<{ jobs?: { itens: { itemId: string; cancelado?: boolean }[] }[] }>(
      ana,
      "POST",
      `/pedidos/${id}/producao`,
      {},
    );
    const itens = jobs.flatMap((job) => job.itens);
    await shop.call(ana, "POST", `/pedidos/${id}/producao/confirma`, {
      itens: itens.map(({ itemId }) => ({ itemId, impresso: true })),
    });
    return itens.map(({ cancelado = false }) => (cancelado ? "cancelled" : "ordered"));
  };
  for (const id of ids)
    await post(`/${id}/produtos`, { productId: `${id}-dish`, product: { produtoId: "pizza", quantidade: 1 } });
  // Only the first sale's dish is sent before the merge, so the two dishes differ in what the
  // kitchen knows.
  expect(await send(ids[0]!)).toEqual(["ordered"]);
  const merged = await post("/mescla", { tipo: "ped", ids, pessoaId: "rita" });
  // One dish, not two: the merged sale knows that the first was already ordered.
  expect(await send(merged.id!)).toEqual(["ordered"]);
  // Cancelling the merge gives the dishes back to the original sales, which still want them.
  await post(`/${merged.id}/cancel`, { reason: "Engano" });
  // The kitchen heard of the second dish from the merged sale.
  expect([await send(merged.id!), await send(ids[0]!), await send(ids[1]!)]).toEqual([[], [], []]);
});

it("cooks a dish once whose table is joined with another while its ticket is being printed", async () => {
  const [first, second] = [await openTable(5), await openTable(6)];
  await post(`/${first.id}/produtos`, { productId: "joined", product: { produtoId: "pizza", quantidade: 1 } });
  const send = (id = "") => shop.call<EnviarProducaoResponseJson>(ana, "POST", `/pedidos/${id}/producao`, {});
  // The ticket is out but not yet confirmed, which is the moment at which the tables are joined.
  expect((await send(first.id)).jobs).toHaveLength(1);
  // Table 6 is the target, so the second order takes over the dish of the first.
  await mesas("merge", { sources: [first, second].map(({ id: orderId }) => ({ orderId })), targetNumber: 6 });
  const itens = [{ itemId: "joined", impresso: true }];
  // The confirmation still goes to the first order, because the printing began there. It has to
  // reach the dish in its new order, or that would be cooked again.
  await shop.call(ana, "POST", `/pedidos/${first.id}/producao/confirma`, { itens });
  expect([(await send(second.id)).jobs ?? [], (await send(first.id)).jobs ?? []]).toEqual([[], []]);
  await post(`/${second.id}/cancel`, { reason: "Fim do teste" });
});

it("names a cancelled dish by the table on its ticket, though the guests have moved", async () => {
  // Opened with its own display name, because that is the text that appears on the ticket.
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", consumptionControl: { number: 7, displayName: "Mesa 7" } },
  });
  const path = `/pedidos/${pedido.id}`;
  const send = async () => {
    const { jobs = [] } = await shop.call<EnviarProducaoResponseJson>(ana, "POST", `${path}/producao`, {});
    const itens = jobs.flatMap((job) => job.itens ?? []);
    await shop.call(ana, "POST", `${path}/producao/confirma`, {
      itens: itens.map(({ itemId }) => ({ itemId, impresso: true })),
    });
    // Keeps the table of each job and the note on its first item; one dish is enough for this
    // test.
    return jobs.map(({ mesaCartao, itens: [item] = [] }) => [mesaCartao, item?.obs]);
  };
  await post(`/${pedido.id}/produtos`, { productId: "moved", product: { produtoId: "pizza", quantidade: 2 } });
  expect(await send()).toEqual([["Mesa 7", ""]]);
  // The move comes after the confirmed ticket, so the kitchen knows the dish under the old table.
  await shop.call(ana, "POST", "/mesas/transfer", { orderId: pedido.id, fromNumber: 7, toNumber: 9 });
  await shop.call(ana, "DELETE", `${path}/produtos/moved`);
  // The ticket carries the present table, and the note says under which name the kitchen will find
  // the dish.
  expect(await send()).toEqual([["Mesa 9", "Na comanda: Mesa 7"]]);
});

it("tells the kitchen and the bar what a combo brings them, and what is taken back after they had it", async () => {
  const products = ana.records(ProdutoSchema);
  // A second printer, so that one combo has to reach two places.
  ana
    .records(ImpressoraSchema)
    .create({ nome: "Bar", grupo: "BAR", tipoConexao: "REDE", host: "192.168.0.8", porta: 9100, ativo: true });
  // An ingredient without a production group: it moves stock but has no ticket of its own.
  products.create({ nome: "Laranja", un: "KG", situacao: "ATIVO", insumo: true }, "laranja");
  // Each juice uses 0.4 kg of orange, so its stock is counted through the ingredient.
  products.create(
    {
      nome: "Suco",
      un: "UN",
      valorUnitario: 12,
      situacao: "ATIVO",
      grupoProducao: "Bar",
      composto: true,
      composicao: [{ id: "1", itemId: "laranja", quantidade: 0.4 }],
    },
    "suco",
  );
  // The combo itself belongs to the kitchen, but the two juices in it belong to the bar.
  products.create(
    {
      nome: "Combo",
      un: "UN",
      valorUnitario: 50,
      situacao: "ATIVO",
      grupoProducao: "Cozinha",
      composto: true,
      composicao: [
        { id: "1", itemId: "pizza", nome: "Pizza", quantidade: 1 },
        { id: "2", itemId: "suco", nome: "Suco", quantidade: 2 },
      ],
    },
    "combo",
  );
  const stock = () => ["laranja", "suco"].map((id) => Number(products.get(id).quantidadeEstoqueTotal ?? 0));
  const id = await sale();
  interface Job {
    impressora: { id: string; nome: string };
    itens: { itemId: string; nome: string; quantidade: number; obs: string; cancelado?: boolean }[];
  }
  // With false, the bar reports a failed print while the kitchen succeeds. Confirmations name the
  // printer as well as the item, because one line may go to both.
  const send = async (impresso = true) => {
    const { jobs = [] } = await shop.call<{ jobs?: Job[] }>(ana, "POST", `/pedidos/${id}/producao`, {});
    // The bar's printer may be off.
    const itens = jobs.flatMap(({ impressora, itens: items }) =>
      items.map(({ itemId }) => ({
        itemId,
        impressoraId: impressora.id,
        impresso: impresso || impressora.nome !== "Bar",
      })),
    );
    // Without jobs there are no items to confirm, so the request is left out.
    if (jobs.length) await shop.call(ana, "POST", `/pedidos/${id}/producao/confirma`, { itens });
    return jobs.flatMap(({ impressora, itens: items }) =>
      items.map(({ nome, quantidade, obs, cancelado = false }) => [impressora.nome, quantidade, nome, obs, cancelado]),
    );
  };
  const { produtos = [] } = await post(`/${id}/produtos`, {
    productId: "combo",
    product: { produtoId: "combo", quantidade: 2 },
  });
  // Sends the stored line back with another quantity, so its composition is kept. The combo is the
  // last line, after the bottle from the sale helper.
  const want = (quantidade: number) =>
    shop.call(ana, "PUT", `/pedidos/${id}/produtos/combo`, { product: { ...produtos.at(-1), quantidade } });
  // Two combos hold four juices at 0.4 kg, so 1.6 kg of orange is used. The juice stays at 0, as
  // it is made to order and only its ingredient is taken.
  expect(stock()).toEqual([-1.6, 0]);
  const tickets = [
    ["Cozinha", 2, "Combo", "2 Pizza, 4 Suco", false],
    ["Bar", 4, "Suco", "Combo", false],
  ];
  // The kitchen has confirmed, so the second round repeats the bar's ticket alone, and the third
  // has nothing left.
  expect([await send(false), await send(), await send()]).toEqual([tickets, [tickets[1]], []]);

  // One combo less takes back one dish in the kitchen and its two juices at the bar, and the notes
  // show the quantities taken back.
  await want(1);
  expect(await send()).toEqual([
    ["Cozinha", 1, "Combo", "1 Pizza, 2 Suco", true],
    ["Bar", 2, "Suco", "Combo", true],
  ]);
  await want(2);
  expect((await send())[0]).toEqual(["Cozinha", 1, "Combo", "1 Pizza, 2 Suco", false]);
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/combo`);
  // Deleting the line takes back both combos, and the 1.6 kg of orange returns to stock.
  expect([(await send())[0], await send(), stock()]).toEqual([
    ["Cozinha", 2, "Combo", "2 Pizza, 4 Suco", true],
    [],
    [0, 0],
  ]);

  // With more orange: the guest has paid for it, and whoever makes it has to know.
  const composicao = [
    { id: "1", produtoId: "pizza", quantidade: 1 },
    { id: "2", produtoId: "suco", quantidade: 2, composicao: [{ id: "3", produtoId: "laranja", quantidade: 0.6 }] },
  ];
  // Each juice has 0.6 kg instead of the usual 0.4, so both places are told of 0.2 more.
  await post(`/${id}/produtos`, { productId: "own", product: { produtoId: "combo", quantidade: 1, composicao } });
  expect(await send()).toEqual([
    ["Cozinha", 1, "Combo", "1 Pizza, 2 Suco · mais 0,2 Laranja", false],
    ["Bar", 2, "Suco", "Combo · mais 0,2 Laranja", false],
  ]);
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/own`);
  // Sends and confirms the cancellations, so they don't appear among the tickets of the next case.
  await send();

  // Only the kitchen had its ticket.
  await post(`/${id}/produtos`, { productId: "other", product: { produtoId: "combo", quantidade: 1 } });
  // Only the kitchen confirms here, so the bar never counts as having heard of the juice.
  await send(false);
  await shop.call(ana, "DELETE", `/pedidos/${id}/produtos/other`);
  expect([(await send())[0], await send()]).toEqual([["Cozinha", 1, "Combo", "1 Pizza, 2 Suco", true], []]);
});

it("takes a Pix once, with its discount, and lets nobody pay what is paid", async () => {
  ana.records(PaymentMethodSchema).create(
    {
      nome: "Pix no caixa",
      tipoPagamento: "PIX",
      descontoPercentual: 5,
      integration: {
        gatewayAmbiente: "HOMOLOGACAO",
        gatewayPix: { chavePix: "12345678000195", cobrancaPresencial: true },
      },
    },
    "pix",
  );
  // Creates a Pix charge for an order and gives its transaction id, which also becomes the id of
  // the payment.
  const charge = async (originId: string, value: number) =>
    (
      await shop.call<{ transactionId: string }>(ana, "POST", "/checkout/pix", {
        paymentMethodId: "pix",
        originId,
        value,
      })
    ).transactionId;
  // Plays the customer who pays in the bank's app. Refusals come back as text, so the result is
  // either "done" or the reason.
  const atBank = (id: string) => outcome(shop.call(ana, "POST", "/public/banco-pix", { id, action: "pay" }));
  const read = async (id: string) => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido;

  const id = await sale();
  // Two open charges for the same sale, each for 95, which is the 100 less 5 percent. Only one of
  // them may be paid.
  const first = await charge(id, 95);
  const late = await charge(id, 95);
  // A notice from anybody pays nothing.
  await shop.call(ana, "POST", "/public/gateways/gerencianet", {
    orgId: "loja",
    pixDetails: JSON.stringify({ txid: first.slice(0, 25), status: "PAGO" }),
  });
  expect((await read(id)).situacao).toBe("PENDENTE");
  // The same charge can't be paid twice.
  expect([await atBank(first), await atBank(first)]).toEqual(["done", expect.stringMatching("não está mais aberta")]);
  // The discount is booked with the payment: 95 received and 5 of discount settle the bottle, and
  // the total falls to 95.
  expect(await read(id)).toMatchObject({
    situacao: "FECHADO",
    valorTotal: 95,
    pagamentos: [{ id: first, valorPago: 95, descontoValor: 5 }],
  });
  // Paying the sale also closes the other charge, so a customer who still has the second code
  // can't pay again.
  expect(await atBank(late)).toMatch("não está mais aberta");
  const status = (of: string) =>
    shop
      .call<{ transaction: { status: string } }>(ana, "GET", `/transactions/${of}`)
      .then(({ transaction }) => transaction.status);
  expect([await status(late), (await read(id)).pagamentos!.length]).toEqual(["TRANSACTION_STATUS_CANCELED", 1]);

  // Cancelling the transaction refunds the money and opens the sale again, so both sides stay in
  // step.
  await shop.call(ana, "POST", `/transactions/${first}/cancel`, { reason: "Devolução" });
  expect([await status(first), (await read(id)).situacao]).toEqual(["TRANSACTION_STATUS_REFUNDED", "PENDENTE"]);

  // Whoever cancels the payment, or the whole sale, gives the money back as well, once.
  for (const path of ["/cancel", "/payments/{}/cancel"]) {
    const other = await sale();
    const paid = await charge(other, 95);
    await atBank(paid);
    // Repeated to show that a second cancellation refunds nothing more. In "/cancel" there are no
    // braces to replace, so that path stays as it is.
    for (let tries = 0; tries < 2; tries++) await post(`/${other}${path.replace("{}", paid)}`, { reason: "Desistiu" });
    const { transaction } = await shop.call<{ transaction: TransactionJson }>(ana, "GET", `/transactions/${paid}`);
    expect(transaction).toMatchObject({ status: "TRANSACTION_STATUS_REFUNDED", cancelDetails: { reason: "Desistiu" } });
    // A single entry for the refund proves that the repeated request had no effect.
    expect(transaction.history!.map(({ description }) => description)).toEqual([
      "Cobrança criada",
      "Pago",
      "Devolvida: Desistiu",
    ]);
  }

  // A merged sale took the payment over.
  const [joined, more] = [await sale({ id: "rita" }), await sale({ id: "rita" })];
  // Pays only half of the first sale, so it is still open and can be merged with the second.
  const part = await charge(joined, 50);
  await atBank(part);
  const merged = await post("/mescla", { tipo: "ped", ids: [joined, more], pessoaId: "rita" });
  // The transaction was created for the first sale, but its payment now lies in the merged one,
  // and the refund has to find it there.
  await shop.call(ana, "POST", `/transactions/${part}/cancel`, { reason: "Devolução" });
  expect([await status(part), (await read(merged.id!)).pagamentos!.map(({ situacao }) => situacao)]).toEqual([
    "TRANSACTION_STATUS_REFUNDED",
    ["CANCELADO"],
  ]);
});

it("charges by the price list that the sale was given, for what is in it and what follows", async () => {
  // Three prices for one product: 10 as usual, 8 wholesale and 11 on credit. Each one tells which
  // table was applied.
  ana
    .records(ProdutoSchema)
    .create(
      { nome: "Chá", un: "UN", valorUnitario: 10, precoVendaAtacado: 8, precoVendaAprazo: 11, situacao: "ATIVO" },
      "cha",
    );
  const { id = "" } = await post("", { pedido: { tipo: "ped", tabelaPreco: "atacado" } });
  const add = (productId: string) =>
    post(`/${id}/produtos`, { productId, product: { produtoId: "cha", quantidade: 1 } });
  const prices = ({ produtos }: PedidoJson) => produtos?.map(({ valorUnitario }) => valorUnitario);
  expect(prices(await add("t1"))).toEqual([8]);
  // Applies to the line already in the sale, and the line added next has to follow the same table.
  await post(`/${id}/aplica-tabela-preco`, { pedidoId: id, tabelaPreco: "aprazo" });
  expect(prices(await add("t2"))).toEqual([11, 11]);
  // A table that came with a payment method goes with it, whatever was tried in between.
  const apply = (tabelaPreco: string, porForma: boolean) =>
    post(`/${id}/aplica-tabela-preco`, { pedidoId: id, tabelaPreco, porForma }).then((order) => order.tabelaDaForma);
  // A table chosen by hand, then two that come with payment methods. What is remembered as the
  // earlier one is the choice by hand, not the method's table in between.
  await apply("atacado", false);
  await apply("avista", true);
  expect(await apply("aprazo", true)).toEqual({ anterior: "atacado", atual: "aprazo" });
  // Going back to the earlier table ends the link with the payment method, and so does a new
  // choice by hand.
  expect([await apply("atacado", true), await apply("aprazo", false)]).toEqual([undefined, undefined]);
  const quote = await post("", { pedido: { tipo: "orc", produtos: [{ produtoId: "cha", quantidade: 1 }] } });
  // A quote can't be sent to the kitchen before it is approved.
  expect(await outcome(post(`/${quote.id}/producao`, {}))).toMatch("ainda não foi aprovado");
  // What was agreed stays agreed when prices rise before the customer has decided how he pays.
  const products = ana.records(ProdutoSchema);
  // Doubles all three prices, so a line that were priced anew would give 20 or 22 at once.
  products.update("cha", { ...products.get("cha"), valorUnitario: 20, precoVendaAtacado: 16, precoVendaAprazo: 22 });
  const pricesBy = async (tabelaPreco: string) =>
    prices(await post(`/${id}/aplica-tabela-preco`, { pedidoId: id, tabelaPreco, porForma: true }));
  // The lines keep the 10 and 11 that were valid when they were added.
  expect([await pricesBy("avista"), await pricesBy("aprazo")]).toEqual([
    [10, 10],
    [11, 11],
  ]);
  // So does what was quoted, also when he takes more of it.
  const quoted = await post(`/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  const [line] = quoted.produtos!;
  // Taking more of the quoted product must not bring in the new price for the line.
  await shop.call(ana, "PUT", `/pedidos/${quoted.id}/produtos/${line!.id}`, { product: { ...line, quantidade: 2 } });
  const pays = (tabelaPreco: string) =>
    post(`/${quoted.id}/aplica-tabela-preco`, { pedidoId: quoted.id, tabelaPreco, porForma: true }).then(prices);
  // The sale made from the quote also changes between the old prices, 11 on credit and 10 as
  // usual. The first result was read before the quantity changed.
  expect([prices(quoted), await pays("aprazo"), await pays("avista")]).toEqual([[10], [11], [10]]);
});

it("no way through price tables makes a sale cheaper than one of them, nor the parts of a kit free", async () => {
  const products = ana.records(ProdutoSchema);
  // The grinder costs 689 as usual, 620 wholesale and 720 on credit, so each total shows the table
  // behind it.
  const prices = { precoVendaAtacado: 620, precoVendaAprazo: 720, situacao: "ATIVO" } as const;
  products.create({ nome: "Moedor", un: "UN", valorUnitario: 689, ...prices }, "moedor");
  products.create({ nome: "Filtro", un: "UN", valorUnitario: 5, situacao: "ATIVO" }, "filtro");
  products.create(
    {
      nome: "Kit café",
      un: "UN",
      valorUnitario: 75,
      situacao: "ATIVO",
      composto: true,
      composicao: [{ itemId: "filtro", quantidade: 1 }],
    },
    "kit",
  );
  const apply = (id: string, tabelaPreco: string, porForma = false) =>
    post(`/${id}/aplica-tabela-preco`, { pedidoId: id, tabelaPreco, porForma });
  // Hides the outer helper within this test, because these sales need their own product instead of
  // the bottle.
  const sale = (line: object) => post("", { pedido: { tipo: "ped", produtos: [{ quantidade: 1, ...line }] } });

  const grinder = await sale({ produtoId: "moedor" });
  // Alternates between a table set by the payment method and one set by an update of the order.
  // Three turns would reveal a price that drifts a little each time.
  for (let turn = 0; turn < 3; turn++) {
    expect((await apply(grinder.id!, "atacado", true)).valorTotal).toBe(620);
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${grinder.id}`, {
      pedido: { tabelaPreco: "aprazo" },
      updateMask: { paths: ["tabelaPreco"] },
    });
    expect(pedido.valorTotal).toBe(720);
  }
  // The grinder as a part of a service, whose own price of 650 lies between the grinder's 620 and
  // 689.
  const parts = [{ id: "a", tipo: "PRODUTO", itemId: "moedor", quantidade: 1 }];
  const repair = await post("", {
    pedido: {
      tipo: "os",
      tabelaPreco: "atacado",
      servicos: [{ servicoNome: "Troca", quantidade: 1, valorUnitario: 650, composicao: parts }],
    },
  });
  // With the wholesale table the service keeps its 650, which covers the part at 620. After the
  // change the total is 689, the usual price of the part.
  expect([repair.valorTotal, (await apply(repair.id!, "")).valorTotal]).toEqual([650, 689]);
  // Replaces the filter in the kit by three grinders. The kit's 75 loses the filter's 5 and gains
  // the grinders, so 75 + 2067 - 5 gives 2137, or 1930 at the wholesale price.
  const kit = await sale({ produtoId: "kit", composicao: [{ id: "a", produtoId: "moedor", quantidade: 3 }] });
  expect([kit.valorTotal, (await apply(kit.id!, "atacado")).valorTotal, (await apply(kit.id!, "")).valorTotal]).toEqual(
    [75 + 3 * 689 - 5, 75 + 3 * 620 - 5, 75 + 3 * 689 - 5],
  );
});

it("takes payment methods from elsewhere, each once, and names what it can't take", async () => {
  ana.records(PaymentMethodSchema).create({ nome: "Vale da casa", tipoPagamento: "VALE PRESENTE" }, "voucher");
  // Three entries with different fates: a new name, a name that exists already, and a type of
  // payment that isn't known.
  const take = (updateIfExists = false) =>
    shop.call<ImportPaymentMethodResponseJson>(ana, "POST", "/payment-method/import", {
      updateIfExists,
      paymentMethods: [
        { nome: "Cartão da feira", tipoPagamento: "CARTAO CREDITO", taxaAdm: 4, parcelas: [{ numero: 1 }] },
        { nome: "Vale da casa", tipoPagamento: "VALE PRESENTE", descontoPercentual: 5 },
        { nome: "Fiado", tipoPagamento: "CADERNETA" },
      ],
    });
  const { errors, ...first } = await take();
  // One bad entry doesn't stop the others. The error names its position, counted from 1, and its
  // name; a missing count of updates is read as 0.
  expect([first.importedCount, first.updatedCount ?? 0, errors]).toEqual([
    1,
    0,
    [expect.stringContaining("Linha 3 (Fiado)")],
  ]);
  // Without updateIfExists, a method with the same name is left as it was, so the discount of 5
  // doesn't arrive.
  expect(ana.records(PaymentMethodSchema).get("voucher").descontoPercentual ?? 0).toBe(0);
  // By now both valid names exist, the first from the import above, so two are updated. The
  // voucher keeps its id and receives the discount.
  expect(await take(true)).toMatchObject({ updatedCount: 2 });
  expect(ana.records(PaymentMethodSchema).get("voucher")).toMatchObject({
    nome: "Vale da casa",
    descontoPercentual: 5,
  });
  // Importing the same entry twice must leave a single method.
  expect(ana.records(PaymentMethodSchema).count({ match: { nome: "Cartão da feira" } })).toBe(1);
});
