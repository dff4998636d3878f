/*
 * Runs contracts through their life against one in-memory-style test company: cycles are made,
 * renewed, paid, moved, suspended, cancelled, merged and settled, and the totals, dates, states,
 * accounts and messages that result are compared with fixed values. Most steps go through the same
 * routes a page would call, on behalf of an admin; the nightly work is called directly with a
 * second context that stands for the clock. A faked date decides how many days of a cycle are
 * gone, so each test sets it before it makes or changes something. Orders are removed after each
 * test, while people, products and payment methods stay, and some later tests use methods that
 * earlier ones created. The helpers return the order as the call answered it; the stored state has
 * to be read again.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { ContractDashboardResponseJson } from "#schema/pedido/contract_dashboard_pb.js";
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type {
  ChangeContractServicesResponseJson,
  SettleContractBalanceResponseJson,
} from "#schema/pedido/service_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { chargedOf, earnedOf } from "../../../src/modules/orders/shared/totals.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addMonths, type Day } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { agreedOn } from "../../../src/modules/contracts/shared/cycles.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { notesFromOrders } from "../nfse/shared/fromOrders.ts";
import { openDocuments } from "../orders/billable.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { receivePayments } from "../orders/shared/receiving.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { amountFor } from "../pos/shared/charging.ts";
import { chargeLate } from "./shared/late.ts";
import { beforeRenewing, passOverLeavers } from "./shared/renewal.ts";

/**
 * These four are filled once in the setup and shared by all tests below, which is why records
 * created under a fixed id must not clash between tests. A second product "agua" or method
 * "credit", for example, would meet the first one.
 */
let shop: TestCompanies;
let ana: Context;
let clock: Context;
let renewContracts: typeof import("./contracts.rules.ts").renewContracts;

/**
 * Fakes the date alone, so that real timers and promises go on working while requests are awaited.
 * Noon at -03:00 is 15:00 in UTC, so the moment falls on the same calendar day in both, and no
 * expected day slips by one.
 */
const at = (day: Day) => vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${day}T12:00:00-03:00`) });

// The order matters: the companies come first, then the rules are loaded, then the contexts are
// taken from the company, and only then can records be written through them.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ renewContracts } = await import("./contracts.rules.ts"));
  ana = shop.as("loja.admin");
  // Context is imported as a type and has no value here at runtime, so its class is taken from an
  // instance that exists. The result belongs to the company but is given no user, which is how the
  // nightly jobs are called below.
  clock = new (shop.system.constructor as typeof Context)(shop.store, { orgId: "loja" });
  // Most expected totals rest on this price: a cycle from 10 March to 10 April has 31 days, so 310
  // makes exactly 10 a day. Ten days more give 410, seventeen days less give 140. Changing the
  // price shifts nearly every number below.
  ana.records(ServicoSchema).create({ nome: "Manutenção", valorUnitario: 310 }, "manutencao");
  ana.records(ProdutoSchema).create({ nome: "Máquina", un: "UN", valorUnitario: 900, situacao: "ATIVO" }, "maquina");
  ana.records(PersonSchema).create({ name: "Rita" }, "rita");
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
});
// The date is made real again before the orders go, so a test that sets no date of its own works
// with the actual day.
afterEach(() => {
  vi.useRealTimers();
  // The years of the next test are not charged for these.
  for (const { id } of orders(clock).list()) shop.store.remove(PedidoSchema.typeName, "loja", id!);
});
afterAll(() => shop.close());

/**
 * Creates a contract through the route and returns it as stored. The given terms win over the
 * defaults, and the fields in the second argument win over everything, the contract included: a
 * plain sale is made further down by passing a contract of undefined. The default customer has a
 * name and no id, so tests that need a debtor or a register entry pass their own.
 */
const make = async (contract: ContractJson = {}, more: PedidoJson = {}) => {
  const terms: ContractJson = {
    type: "CONTRACT_TYPE_PRE_PAID",
    recurrenceType: "MONTHLY",
    recurrenceIncrement: 1,
    startDate: startOf("2027-03-10"),
    ...contract,
  };
  const pedido: PedidoJson = {
    tipo: "TIPO_CONTRACT",
    pessoa: { nome: "Rita" },
    servicos: [{ servicoId: "manutencao", quantidade: 1 }],
    contract: terms,
    ...more,
  };
  return (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido;
};
const post = async (order: PedidoJson, path: string, body = {}) =>
  (await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${order.id}/${path}`, body)).pedido;
/**
 * Gives the next cycle of the one passed in. When that cycle exists already the same order comes
 * back, so tests also call this to fetch it.
 */
const renew = (order: PedidoJson) => post(order, "clone");
/**
 * Pays the total of the object that was passed, not of the stored order. A test can thus pay
 * another amount by handing over a copy with a different total, and must pass a fresh read if the
 * total has changed since.
 */
const pay = (order: PedidoJson) =>
  shop.call(ana, "POST", `/pedidos/${order.id}/payments`, {
    payments: [{ formaPagamentoId: "pix", valorPago: order.valorTotal }],
  });
/**
 * Reads the stored order again by its id. Objects returned by earlier calls are snapshots and
 * don't show what later steps did to them, such as a link to the next cycle or a lowered total.
 */
const now = (order: PedidoJson) => orders(ana).get(order.id!);
/**
 * The pair by which a cycle is judged: the day it is due, and the day on which the next one is. A
 * date that is missing stays undefined instead of being turned into a day, so its absence can be
 * compared too.
 */
const days = ({ contract = {} }: PedidoJson) =>
  [contract.dueDate, contract.recurrenceDueDate].map((moment) => moment && dayOf(moment));
const serviceOf = (valorUnitario: number) => [{ servicoId: "manutencao", quantidade: 1, valorUnitario }];

it("has one next cycle, whoever renews", async () => {
  at("2027-03-10");
  const march = await make();
  // The three requests start together, one of them asking for current prices. All must end at the
  // same order, so the winner's cycle has to be found by the others rather than made again.
  const cycles = await Promise.all([renew(march), renew(march), post(march, "clone", { useCurrentPrices: true })]);
  expect(new Set(cycles.map(({ id }) => id)).size).toBe(1);
  expect([days(cycles[0]!), cycles[0]!.valorTotal, now(march).contract!.recurrenceCreatedId]).toEqual([
    ["2027-04-10", "2027-05-10"],
    310,
    cycles[0]!.id,
  ]);
});

it("on boxes goes on with boxes, also when the product is sold by the bottle by now", async () => {
  at("2027-03-10");
  const products = ana.records(ProdutoSchema);
  const water = { nome: "Água", situacao: "ATIVO" };
  products.create({ ...water, un: "CX", valorUnitario: 60 }, "agua");
  const march = await make({}, { servicos: [], produtos: [{ produtoId: "agua", quantidade: 2 }] });
  products.update("agua", { ...products.get("agua"), un: "UN", valorUnitario: 5 });
  // Two boxes at 60 give 120. Had the unit been taken from the product as it is now, the line
  // would count bottles, and current prices would make it 10.
  const april = await post(march, "clone", { useCurrentPrices: true });
  expect([april.valorTotal, april.produtos![0]!.un]).toEqual([120, "CX"]);
  // Named by a page, a box would go out for a bottle's price.
  const claimed = { produtoId: "agua", quantidade: 1, un: "CX", contractLineId: "any" };
  expect((await make({}, { servicos: [], produtos: [claimed] })).produtos![0]!.un).toBe("UN");
});

it("goes on with the customer as he is by now, and with what was typed for the contract", async () => {
  at("2027-03-10");
  const people = ana.records(PersonSchema);
  const person = (street: string, email: string) => ({
    name: "Nara",
    address: [{ id: "1", address: street, city: "Betim", state: "MG" }],
    contacts: [{ id: "1", email }],
  });
  const { id = "" } = people.create(person("Rua Velha", "nara@velho.example"));
  // Copies the register entry into the form an order keeps. The first contract holds exactly that
  // copy, the second differs from it in the address; this difference is how a typed value can be
  // told from one that merely was current.
  const pessoa = customerOf(people.get(id));
  const [usual, typed] = [
    await make({}, { pessoa }),
    await make({}, { pessoa: { ...pessoa, endEndereco: "Galpão 3" } }),
  ];
  // Both street and e-mail change in the register. The first contract follows in both; the second
  // keeps its typed address and still takes the new e-mail, so the choice is made field by field
  // and not for the customer as a whole.
  people.update(id, { id, ...person("Rua Nova", "nara@novo.example") });
  const next = [await renew(usual), await renew(typed)].map((order) => order.pessoa);
  expect(next).toMatchObject([
    { endEndereco: "Rua Nova", email: "nara@novo.example" },
    { endEndereco: "Galpão 3", email: "nara@novo.example" },
  ]);
  // The customer of the contract is corrected, also in its next cycle.
  const rita = { id: "rita", nome: "Rita" };
  // The correction is sent to the older cycle only, and the next one, found through the link that
  // it carries, must have followed.
  await shop.call(ana, "PUT", `/pedidos/${usual.id}`, { pedido: { pessoa: rita }, updateMask: { paths: ["pessoa"] } });
  expect(now({ id: now(usual).contract!.recurrenceCreatedId }).pessoa).toMatchObject(rita);
});

it("asks each month for the prescription of a controlled medicine, which was for one sale", async () => {
  at("2027-03-10");
  const receita = { numero: "B-900", tipo: 2, prescritorNome: "Ana Sá" };
  expect((await renew(await make({}, { farmacia: { receita } }))).farmacia?.receita).toBeUndefined();
});

it("hands kits over with the parts of their month, and with those that were chosen for somebody", async () => {
  at("2027-03-10");
  const products = ana.records(ProdutoSchema);
  const [malbec, merlot, brut] = ["Malbec", "Merlot", "Brut"].map(
    (nome) => products.create({ nome, un: "UN", situacao: "ATIVO", valorUnitario: 50 }).id!,
  );
  // A kit at a fixed price of 99 with two pieces of one product inside. The price doesn't depend
  // on the contents, so totals stay at 99 whatever is swapped.
  const boxOf = (itemId?: string) => ({
    ...{ nome: "Caixa do mês", situacao: "ATIVO", valorUnitario: 99, composto: true },
    composicao: [{ id: "1", itemId, tipo: "PRODUTO", quantidade: 2 }],
  });
  const { id: box = "" } = products.create(boxOf(malbec));
  const [usual, own] = [
    await make({}, { servicos: [], produtos: [{ produtoId: box, quantidade: 1 }] }),
    await make({}, { servicos: [], produtos: [{ produtoId: box, quantidade: 1 }] }),
  ];
  const [line] = own.produtos!;
  // Exchanging the part on the order itself marks this customer's kit as chosen for him. From here
  // on, changes of the product's own contents must pass his cycles by.
  const product = { ...line, composicao: [{ ...line!.composicao![0], produtoId: merlot }] };
  await shop.call(ana, "PUT", `/pedidos/${own.id}/produtos/${line!.id}`, { product });
  // Paying March fixes what was handed over in it. The open April cycles may still change their
  // contents, the paid ones may not.
  for (const order of [usual, own]) await pay(order);
  const april = [await renew(usual), await renew(own)];
  await shop.call(ana, "PUT", `/produtos/${box}`, { produto: boxOf(brut), updateMask: { paths: ["composicao"] } });
  const inside = (order: PedidoJson) => [now(order).valorTotal, now(order).produtos![0]!.composicao![0]!.produtoId];
  // The product's change reaches open cycles after the request has been answered, so the check is
  // repeated until it holds. Comparing at once would depend on how fast that work is done.
  await vi.waitFor(() => expect(april.map(inside)).toEqual([[99, brut], [99, merlot]])); // prettier-ignore
  expect([usual, own].map(inside)).toEqual([[99, malbec], [99, merlot]]); // prettier-ignore
  expect([await renew(april[0]!), await renew(april[1]!)].map(inside)).toEqual([[99, brut], [99, merlot]]); // prettier-ignore
  const stock = [malbec, merlot, brut].map((id) => products.get(id!).quantidadeEstoqueTotal);
  // Two pieces leave with each kit. Malbec went out in March only, because April's two were
  // exchanged for Brut: -2. Merlot went out in three months: -6. Brut went out in April and May:
  // -4. A swap that forgot to give the old parts back would show here.
  expect(stock).toEqual([-2, -6, -4]);
});

it("pays nobody who has left for the cycles that come, and his colleague as before", async () => {
  at("2027-03-10");
  const people = ana.records(PersonSchema);
  const [rui, bia] = ["Rui", "Bia"].map((name) => people.create({ name, vendedor: { comissao: 10 } }));
  const line = { servicoId: "manutencao", quantidade: 1 };
  // The first line names no seller and falls under the one of the order, the second names her own.
  // Both earn 10 percent of 310, so 31 each, until one of them leaves.
  const march = await make({}, { vendedor: { id: rui!.id }, servicos: [line, { ...line, vendedorId: bia!.id }] });
  people.update(rui!.id!, { ...rui, status: "PERSON_STATUS_INACTIVE" });
  const next = await renew(march);
  expect([next.vendedor?.id ?? "", next.servicos!.map(({ comissaoValor = 0 }) => comissaoValor)]).toEqual([
    "",
    [0, 31],
  ]);
  expect(now(march).servicos!.map(({ comissaoValor }) => comissaoValor)).toEqual([31, 31]);
  // His next cycle was there before he left.
  people.update(rui!.id!, { ...rui, status: "PERSON_STATUS_ACTIVE" });
  const other = await make({}, { vendedor: { id: rui!.id }, servicos: [{ ...line, tecnicoId: rui!.id }] });
  const early = await renew(other);
  people.update(rui!.id!, { ...rui, status: "PERSON_STATUS_INACTIVE" });
  // Here the next cycle was made while he was still active, so nothing at renewal could have
  // removed him. This separate pass goes over cycles that exist; the month that runs keeps its 31.
  await passOverLeavers(clock);
  expect([early, other].map((order) => now(order).servicos![0]!.comissaoValor ?? 0)).toEqual([0, 31]);
  // A reseller is charged for his customers.
  const resold = await make({}, { vendedor: { id: rui!.id } });
  // A plan for sellers that names this person makes him keep his place on new cycles although he
  // is inactive. Once the plan names a group in his stead, that reason is gone and the next
  // renewal leaves him out.
  const plan = { name: "Revenda", tipoGrupo: "TIPO_GRUPO_VENDEDOR", pessoaId: rui!.id } as const;
  const { id: planId = "" } = ana.records(BillingPlanSchema).create(plan);
  expect((await renew(resold)).vendedor?.id).toBe(rui!.id);
  ana.records(BillingPlanSchema).update(planId, { ...plan, pessoaId: "", grupoId: "revendas" });
  expect((await renew(await make({}, { vendedor: { id: rui!.id } }))).vendedor?.id ?? "").toBe("");
  ana.records(BillingPlanSchema).hide(planId);
  // Who changes over to another company of the owner stays active in the register that they share.
  const { id: usuarioId } = shop.system.users.create({ name: "Rui", orgs: { outra: { orgId: "outra" } } });
  people.update(rui!.id!, { ...rui, usuarioId });
  expect((await renew(await make({}, { vendedor: { id: rui!.id } }))).vendedor?.id ?? "").toBe("");
});

it("names the next cycle by its new number after a renumbering", async () => {
  at("2027-03-10");
  const march = await make();
  const april = await renew(march);
  // The renumbering runs over all contracts, so the previous cycle's copy of the number has to
  // move with it. It is stored as text there and as a number on the order, hence the conversion in
  // the comparison.
  await shop.call(ana, "POST", "/pedidos/renumerar", { startNumber: 5000, tipo: "TIPO_CONTRACT" });
  expect(now(april).numero).toBeGreaterThanOrEqual(5000);
  expect(now(march).contract!.recurrenceCreatedNumber).toBe(String(now(april).numero));
});

// Each row gives the terms and the pair of days expected of the first cycle and of those that
// follow. The start on the 31st is the hard case: after 28 February the contract must return to 31
// March and not stay on the 28th, so the day has to be remembered apart from the last due date.
// Paid afterwards, both days of a pair are the end of the period.
it.each<[string, ContractJson, (string | undefined)[][]]>([
  [
    "keeps its day in short months",
    { startDate: startOf("2027-01-31") },
    [
      ["2027-01-31", "2027-02-28"],
      ["2027-02-28", "2027-03-31"],
      ["2027-03-31", "2027-04-30"],
    ],
  ],
  [
    "is due at the end when it is paid afterwards",
    { startDate: startOf("2027-01-31"), type: "CONTRACT_TYPE_POST_PAID" },
    [
      ["2027-02-28", "2027-02-28"],
      ["2027-03-31", "2027-03-31"],
    ],
  ],
])("a contract %s", async (_name, terms, expected) => {
  at("2027-01-31");
  let cycle = await make(terms);
  for (const [index, wanted] of expected.entries()) {
    // The first pair belongs to the contract as it was made; only from the second on is a renewal
    // due.
    if (index) cycle = await renew(cycle);
    expect(days(cycle)).toEqual(wanted);
  }
});

it("a new due date makes an open cycle longer, and of a paid one the next", async () => {
  at("2027-03-10");
  // The cycle now runs from 10 March to 20 April, 41 days at 10 each, which gives 410. The extra
  // days lengthen this cycle, and the one after it begins where this one ends.
  const open = await post(await make(), "due-date", { dueDate: startOf("2027-03-20") });
  expect([open.valorTotal, days(open)]).toEqual([410, ["2027-03-20", "2027-04-20"]]);
  const paid = await make();
  await pay(paid);
  // A paid cycle can't grow, so the move falls to the next one: from 10 April to 20 May are 40
  // days, at 310 for a month of 30 days. 310 × 40 / 30 is 413.33, while the paid one stays at 310.
  const april = await post(paid, "due-date", { dueDate: startOf("2027-04-20") });
  expect([now(paid).valorTotal, april.valorTotal, days(april)]).toEqual([310, 413.33, ["2027-04-20", "2027-05-20"]]);
  const may = await renew(april);
  expect(may.valorTotal).toBe(310);
  // Moving back before the days that are already charged is refused. The texts are compared in
  // part, so the wording around them may change.
  expect(await outcome(post(april, "due-date", { dueDate: startOf("2027-03-01") }))).toContain("já passou");
  // A month that has its note keeps its days, and so do those before it.
  const note = { nfseId: "5", nfseNumero: "5", nfseSituacao: "AUTORIZADA" };
  changeOrder(ana, may.id!, (order) => ({ ...order, ...note }));
  expect(await outcome(post(april, "due-date", { dueDate: startOf("2027-04-25") }))).toContain("tem a NFS-e 5");
});

it("new services count from their day on; what is paid is settled with the next cycle, and may be undone", async () => {
  at("2027-03-10");
  const [open, paid, other] = [await make(), await make(), await make()];
  await pay(paid);
  await pay(other);
  at("2027-03-21");
  const change = (order: PedidoJson, services: object[], preview = false) =>
    shop.call<ChangeContractServicesResponseJson>(ana, "POST", `/pedidos/${order.id}/contract-services`, {
      services,
      preview,
    });
  // With the preview flag the amounts are worked out and nothing is stored. From 21 March to 10
  // April are 20 of 31 days, so the difference of 155 counts 100. The next cycle costs 465 and
  // this 100, together 565.
  expect((await change(paid, serviceOf(465), true)).change).toMatchObject({
    currentTotal: 310,
    nextTotal: 565,
    newTotal: 465,
    difference: 100,
  });
  expect(now(paid).contract!.servicesChange).toBeUndefined();
  // The same change has two outcomes: an open cycle takes the 100 itself and becomes 410, a paid
  // one stays at 310 and carries the difference over to the next.
  for (const order of [open, paid, other]) await change(order, serviceOf(465));
  expect([now(open).valorTotal, now(paid).valorTotal]).toEqual([410, 310]);
  const april = await renew(paid);
  expect([april.valorTotal, april.servicos![0]!.valorUnitario, (await renew(april)).valorTotal]).toEqual([
    565, 465, 465,
  ]);
  at("2027-03-26");
  // The paid cycle still lists its old services, so sending them back undoes the plan. The dearer
  // price held from the 21st to the 26th, five days at 5 each, and these 25 stay owed: 310 + 25 =
  // 335.
  await change(other, now(other).servicos!);
  expect((await renew(other)).valorTotal).toBe(335);
  // The next cycle is there already, and open.
  const third = await make({ startDate: startOf("2027-03-26") });
  await pay(third);
  const next = await renew(third);
  // Changed on the first day of a paid cycle, the whole difference of 310 counts. The next cycle
  // exists and is open, so it is rewritten in place: 620 + 310 = 930.
  await change(third, serviceOf(620));
  expect([now(third).valorTotal, now(next).valorTotal]).toEqual([310, 930]);
});

it("charges an installation once, beside other services as well", async () => {
  at("2027-03-10");
  const once = { servicoNome: "Instalação", quantidade: 1, valorUnitario: 33.34, thisCycleOnly: true };
  // The month costs 310 + 33.34 - 3.33 = 340.01. The total of a full period leaves the one-time
  // line out and keeps the discount: 306.67. That second figure is what later cycles are built on,
  // so the one-time line must not leak into it.
  const march = await make({}, { servicos: [...serviceOf(310), once], descontoValor: 3.33 });
  expect([march.valorTotal, march.contract!.fullPeriodTotal]).toEqual([340.01, 306.67]);
  // The one-time line is sent back along with the new service and has to keep its mark. The month
  // then costs 400 + 33.34 - 3.33 = 430.01, and the next one 396.67.
  await post(march, "contract-services", { services: [...serviceOf(400), march.servicos![1]] });
  expect([now(march).valorTotal, (await renew(march)).valorTotal]).toEqual([430.01, 396.67]);
});

it("pages write terms, never states, amounts or the dates of a cycle that runs", async () => {
  at("2027-03-10");
  const order = await make();
  // Writes the contract as a page does, with all of its stored fields and a few altered ones. That
  // is why the server must choose which of them it takes over.
  const write = (contract: ContractJson) =>
    shop.call(ana, "PUT", `/pedidos/${order.id}`, {
      pedido: { contract: { ...now(order).contract, ...contract } },
      updateMask: { paths: ["contract"] },
    });
  // Of these five, the due date and the fine are terms and are kept. Status, amount and link to
  // the next cycle belong to the server and are dropped without an error. Moving the due date this
  // way shifts the day of payment alone: the total stays at 310 and the next due date at 10 April.
  await write({
    status: "CONTRACT_STATUS_CANCELED",
    proporcional: -300,
    dueDate: startOf("2027-03-05"),
    recurrenceCreatedId: "x",
    multaPercentual: 2,
  });
  expect(now(order)).toMatchObject({
    valorTotal: 310,
    contract: { status: "CONTRACT_STATUS_ACTIVE", multaPercentual: 2 },
  });
  expect([now(order).contract!.recurrenceCreatedId, days(now(order))]).toEqual([
    undefined,
    ["2027-03-05", "2027-04-10"],
  ]);
  expect(await outcome(write({ dueDate: startOf("2028-01-01") }))).toContain("no máximo um ciclo");
  // While it is being made, its dates follow from what is typed.
  await write({ startDate: startOf("2027-03-15"), recurrenceType: "WEEKLY" });
  expect(days(now(order))).toEqual(["2027-03-15", "2027-03-22"]);
  // From the first renewal on the rhythm can't be typed over any more, since dates of two cycles
  // depend on it. The refusal points to the command that changes services, which settles the
  // difference.
  await renew(order);
  expect(await outcome(write({ recurrenceType: "YEARLY" }))).toContain("Alterar serviços");
});

it("makes each cycle once by itself, two weeks ahead, and those that are missing", async () => {
  at("2031-01-01");
  const first = await make(
    { startDate: startOf("2030-12-31") },
    {
      produtos: [{ produtoId: "maquina", comodato: true }],
      servicos: [{ servicoId: "manutencao", quantidade: 1, descontoValor: 20 }],
    },
  );
  const machine = () => ana.records(ProdutoSchema).get("maquina").quantidadeEstoqueTotal;
  const stock = machine();
  // All cycles of one contract carry the id of the first, which finds them however many there are.
  // Sorting by number puts them in the order in which they were made.
  const all = () =>
    orders(ana).list({
      match: { tipo: "TIPO_CONTRACT", "contract.firstId": first.id },
      orderBy: [{ fieldName: "numero" }],
    });
  // The next cycle starts on 31 January. Sixteen days before nothing is made, fifteen days before
  // it is, and the second run on that day must not make another. The day is passed in, so the
  // faked date can stay where it is.
  await renewContracts(clock, "2031-01-15");
  expect(all()).toHaveLength(1);
  await renewContracts(clock, "2031-01-16");
  await renewContracts(clock, "2031-01-16");
  expect(all()).toHaveLength(2);
  // A single run makes what is missing up to that day: the cycle of 28 February comes into being,
  // and the one of 31 March is still too far off. The total of 290 is 310 less the discount on the
  // line; the lent machine adds nothing, and its stock is not lowered again by a renewal.
  await renewContracts(clock, "2031-03-02");
  expect(machine()).toBe(stock);
  expect(
    all().map(({ valorTotal, situacao, contract: { number, renewalNumber } = {} }) => [
      valorTotal,
      situacao,
      number,
      renewalNumber,
    ]),
  ).toEqual([
    [290, "PENDENTE", String(first.numero), undefined],
    [290, "PENDENTE", String(first.numero), 1],
    [290, "PENDENTE", String(first.numero), 2],
  ]);
  // What is lent stays the same piece.
  expect(
    all()
      .slice(1)
      .map(({ produtos }) => produtos![0]!.pedidoProdutoId),
  ).toEqual([first.produtos![0]!.id, first.produtos![0]!.id]);
});

it("taken out in the portal goes on once it was paid, and else ends with its first period", async () => {
  at("2040-03-10");
  const first = await make({ startDate: startOf("2040-03-10") });
  const other = await make({ startDate: startOf("2040-03-10") });
  // The origin is written straight into the store, with the context of the clock, because it must
  // look as if the contracts came from the portal although the admin made them.
  for (const { id = "" } of [first, other]) orders(clock).update(id, { ...orders(clock).get(id), origem: "portal" });
  await pay(other);
  // On 1 April the next cycle is near enough to be made. The unpaid contract is passed over and
  // keeps waiting; only the paid one gets its next month.
  await renewContracts(clock, "2040-04-01");
  expect([
    now(first).contract!.recurrenceCreatedId ?? "",
    now(first).situacao,
    Boolean(now(other).contract!.recurrenceCreatedId),
  ]).toEqual(["", "PENDENTE", true]);
  // With the first period over and still nothing paid, the open cycle is cancelled instead of
  // being followed by another.
  await renewContracts(clock, "2040-04-10");
  expect([now(first).contract!.recurrenceCreatedId ?? "", now(first).situacao]).toEqual(["", "CANCELADO"]);
  // Nor does it begin on a later day.
  await renewContracts(clock, "2040-05-10");
  expect(now(first).contract!.recurrenceCreatedId ?? "").toBe("");
});

it("begins with the running cycle when it is older than its record", async () => {
  // No date is faked here, so the result has to hold on whatever day the tests run. The start lies
  // years back, and the check is that the next due date comes after today, within a month at most,
  // and still on the 10th.
  const { contract: made = {} } = await make({ startDate: "2020-05-10T12:00:00-03:00", autoRenewDisabled: true });
  const next = dayOf(made.recurrenceDueDate!);
  expect([next > today(), next <= addMonths(today(), 1), next.slice(8), dayOf(made.previousDueDate!)]).toEqual([
    true,
    true,
    "10",
    addMonths(next, -1),
  ]);
});

it("begins with the cycle that is due next when the running one was paid elsewhere", async () => {
  at("2031-01-04");
  const old = { startDate: startOf("2029-03-05") };
  const dueDate = startOf("2031-01-05");
  // With a due date of tomorrow the running month counts as settled elsewhere, and the first cycle
  // charged is the one from 5 January. It makes no difference whether the date is typed at once or
  // corrected afterwards. Paid at the end of the month, the cycle that closes on 5 January is the
  // one to charge, so both of its days are equal.
  const [typed, corrected, later, joined, signed] = [
    await make({ ...old, dueDate }),
    await make(old),
    await make({ ...old, type: "CONTRACT_TYPE_POST_PAID", dueDate }),
    // Who joined a few weeks ago is still in the first month, and has paid it.
    await make({ startDate: startOf("2030-12-05"), dueDate }),
    // Who joins today pays the first month, even if only at its end.
    await make({ startDate: startOf("2031-01-04"), dueDate: startOf("2031-02-04") }),
  ];
  await shop.call(ana, "PUT", `/pedidos/${corrected.id}`, {
    pedido: { contract: { ...corrected.contract, dueDate } },
    updateMask: { paths: ["contract"] },
  });
  expect([typed, now(corrected), later, joined, signed].map(days)).toEqual([
    ["2031-01-05", "2031-02-05"],
    ["2031-01-05", "2031-02-05"],
    ["2031-01-05", "2031-01-05"],
    ["2031-01-05", "2031-02-05"],
    ["2031-02-04", "2031-02-04"],
  ]);
});

it("cancelling a cycle is not cancelling the contract, which takes back what has not begun", async () => {
  at("2033-03-10");
  const state = (order: PedidoJson, status: string, reason = "Mudou de cidade") =>
    post(order, "contract-status", { status: `CONTRACT_STATUS_${status}`, reason });
  const march = await make({ startDate: startOf("2033-03-10") });
  const april = await renew(march);
  // A reason of blanks counts as none, and the refusal leaves the contract active for the next
  // call.
  expect(await outcome(state(march, "CANCELED", " "))).toContain("Informe o motivo");
  expect((await state(march, "CANCELED")).contract).toMatchObject({
    status: "CONTRACT_STATUS_CANCELED",
    statusReason: "Mudou de cidade",
  });
  // March has begun and stays owed, April has not and is cancelled with the contract. The link
  // from March to April is dropped as well, so a later renewal starts anew and is not led to the
  // cancelled month.
  expect([now(march).situacao, now(april).situacao]).toEqual(["PENDENTE", "CANCELADO"]);
  expect(await outcome(renew(march))).toContain("O contrato está cancelado");
  expect(await outcome(state(march, "SUSPENDED"))).toContain("Só um contrato ativo");
  await renewContracts(clock, "2033-06-20");
  expect(now(march).contract!.recurrenceCreatedId).toBeUndefined();
  // The contract is resumed after two months, which are not charged.
  at("2033-06-20");
  await state(march, "ACTIVE");
  const june = await renew(march);
  // The new cycle starts on the day the contract was resumed. The weeks from April to June leave
  // no cycles behind, neither made by the nightly run nor caught up afterwards.
  expect(days(june)).toEqual(["2033-06-20", "2033-07-20"]);
  // This cancels one month and not the contract, so ten days before its end the next one is made
  // as usual.
  await post(june, "cancel", { reason: "Cortesia deste mês" });
  at("2033-07-10");
  await renewContracts(clock, "2033-07-10");
  expect(days(orders(ana).get(now(june).contract!.recurrenceCreatedId!))).toEqual(["2033-07-20", "2033-08-20"]);
});

it("who has left is charged no more, also once his last month was deleted, or restored", async () => {
  at("2040-03-10");
  const march = await make({ startDate: startOf("2040-03-10") });
  await pay(march);
  const april = await renew(march);
  const payments = [{ formaPagamentoId: "pix", valorPago: 10 }];
  // A payment of 10 lies on April when the contract is cancelled. It is taken back afterwards and
  // the month deleted, so the contract's end has to be readable from March, the only cycle that is
  // left.
  await shop.call(ana, "POST", `/pedidos/${april.id}/payments`, { payments });
  await post(march, "contract-status", { status: "CONTRACT_STATUS_CANCELED", reason: "Mudou de cidade" });
  await post(april, `payments/${now(april).pagamentos![0]!.id}/cancel`, { reason: "Devolvido" });
  await shop.call(ana, "DELETE", `/pedidos/${april.id}`);
  await renewContracts(clock, "2040-06-20");
  expect([now(march).contract!.status, now(march).contract!.recurrenceCreatedId]).toEqual([
    "CONTRACT_STATUS_CANCELED",
    undefined,
  ]);
  // A restored cycle must not bring the contract back to life: the run after it still makes
  // nothing.
  orders(ana).restore(april.id!);
  await renewContracts(clock, "2040-06-20");
  expect(now(april).contract!.recurrenceCreatedId).toBeUndefined();
});

it("keeps a price that was agreed on in the first month, also when that one's payment and note are cancelled later", async () => {
  at("2038-03-10");
  // The price is written on the line here, so the contract has one of its own to be changed; the
  // helper stands further down in the file, which works because test bodies run only after the
  // whole module was read.
  const march = await make({ startDate: startOf("2038-03-10") }, { servicos: [line(310)] });
  await pay(march);
  const noted = (nfseSituacao: string) =>
    changeOrder(ana, march.id!, (order) => ({ ...order, nfseId: "38", nfseNumero: "38", nfseSituacao }));
  noted("AUTORIZADA");
  at("2038-03-20");
  await changeTo(march, line(155));
  await post(march, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Obra" });
  at("2038-05-20");
  // With payment and note gone, March looks open again. The price of 155 was agreed on while it
  // was closed and waited for the next cycle; had it been lost when the closing reasons fell away,
  // the renewal would ask for 310.
  await post(march, `payments/${now(march).pagamentos![0]!.id}/cancel`, { reason: "Engano" });
  noted("CANCELADA");
  await post(march, "contract-status", { status: "CONTRACT_STATUS_ACTIVE" });
  expect((await renew(march)).valorTotal).toBe(155);
});

it("taken up again, a contract goes on, also once its last month was deleted", async () => {
  at("2039-03-10");
  const march = await make({ startDate: startOf("2039-03-10") });
  at("2039-04-12");
  const april = await renew(march);
  // The suspension and the return are given through April, and then April is deleted. The state
  // therefore has to be known to March too, or the nightly run would find a suspended contract and
  // make nothing.
  await post(april, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Obra" });
  await pay(now(march));
  await post(april, "contract-status", { status: "CONTRACT_STATUS_ACTIVE" });
  await shop.call(ana, "DELETE", `/pedidos/${april.id}`);
  await renewContracts(clock, "2039-04-12");
  expect(now(march).contract!.recurrenceCreatedId).toBeDefined();
});

it("taken up again, a contract has each month once, also where somebody had cancelled or paid a later one", async () => {
  // The third cycle is once cancelled by hand and once paid, so in both years something stands
  // ahead that the suspension does not simply remove. Each year uses its own dates and filters by
  // the first cycle's id.
  for (const [year, end] of [
    [2041, (cycle: PedidoJson) => post(cycle, "cancel", { reason: "Férias" })],
    [2042, pay],
  ] as const) {
    at(`${year}-02-01`);
    const february = await make({ startDate: startOf(`${year}-02-01`) });
    await end(await renew(await renew(february)));
    await post(february, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Reforma" });
    at(`${year}-02-06`);
    await post(february, "contract-status", { status: "CONTRACT_STATUS_ACTIVE" });
    await renewContracts(clock, `${year}-05-20`);
    const cycles = orders(ana).list({ match: { "contract.firstId": february.id } });
    // Each renewal number from 0 to 4 occurs once: no month is made twice and none is left out.
    // Four are open, the fifth being the one that was cancelled or paid by hand.
    expect(cycles.map(({ contract }) => contract!.renewalNumber ?? 0).sort()).toEqual([0, 1, 2, 3, 4]);
    expect(cycles.filter(({ situacao }) => situacao === "PENDENTE").length).toBe(4);
  }
});

it("taken up again, a contract costs what had been agreed on, and a date that moves back leaves no cent behind", async () => {
  at("2036-03-10");
  const march = await make(
    { startDate: startOf("2036-03-10") },
    { servicos: [{ servicoId: "manutencao", quantidade: 1, valorUnitario: 173.37 }] },
  );
  // From 21 March 20 of 31 days are left, and the price rises by 76.63, which counts 49.4387,
  // rounded to 49.44. April thus costs 250 + 49.44 = 299.44.
  await pay(march);
  at("2036-03-21");
  await shop.call(ana, "POST", `/pedidos/${march.id}/contract-services`, { services: serviceOf(250) });
  const april = await renew(march);
  // The date goes five days back and returns. Working from the last rounded total would gather
  // rounding errors, so the result has to be the very 299.44 it started from.
  await post(april, "due-date", { dueDate: startOf("2036-04-05") });
  const moved = await post(april, "due-date", { dueDate: startOf("2036-04-10") });
  expect([april.valorTotal, moved.valorTotal]).toEqual([299.44, 299.44]);
  await post(april, "due-date", { dueDate: startOf("2036-04-17") });
  // Cancelling takes April back together with its moved date. After the return a new order is made
  // with another id, the regular days from 10 April, and the 49.44 that is still owed from March.
  for (const status of ["CANCELED", "ACTIVE"])
    await post(march, "contract-status", { status: `CONTRACT_STATUS_${status}`, reason: "Engano" });
  const again = await renew(march);
  expect([again.id === april.id, again.valorTotal, again.servicos![0]!.valorUnitario, days(again)]).toEqual([
    false,
    299.44,
    250,
    ["2036-04-10", "2036-05-10"],
  ]);
});

it("who lets the last cycle end without renewing is inactive, and comes back from that day on", async () => {
  at("2034-01-10");
  const order = await make({ startDate: startOf("2034-01-10"), autoRenewDisabled: true });
  await renewContracts(clock, "2034-02-10");
  expect(now(order).contract!.status).toBe("CONTRACT_STATUS_INACTIVE");
  // Renewing by hand long after the end begins on that very day, charges nothing for the gap since
  // February and makes the contract active again.
  at("2034-05-05");
  expect(days(await renew(order))).toEqual(["2034-05-05", "2034-06-05"]);
  expect(now(order).contract!.status).toBe("CONTRACT_STATUS_ACTIVE");
});

it("a customer's contracts have numbers of their own, and the list shows the cycles that matter", async () => {
  at("2035-01-10");
  const rita = { pessoa: { id: "rita", nome: "Rita" } };
  const january = await make({ number: "C-1", startDate: startOf("2035-01-10") }, rita);
  // The number is refused because the same customer has it already. The refusal must not disturb
  // the next steps, which go on with the contract that exists.
  expect(await outcome(make({ number: "C-1" }, rita))).toContain("já tem o contrato nº C-1");
  await pay(january);
  const february = await renew(january);
  const list = async (conditions: object[] = []) => {
    const filter = { conditions: [{ fieldName: "contract.number", value: "C-1" }, ...conditions] };
    return (
      await shop.call<{ pedidoList: PedidoJson[] }>(ana, "POST", "/pedidos/list", { types: ["TIPO_CONTRACT"], filter })
    ).pedidoList.map(({ id }) => id);
  };
  // Left alone, the list shows the newest cycle in place of both; asked for all, it gives two. A
  // condition on the state lifts that narrowing, or the paid January would be hidden behind
  // February.
  expect([await list(), (await list([{ fieldName: "recurrenceView", value: "all" }])).length]).toEqual([
    [february.id],
    2,
  ]);
  // Whoever looks for a cycle that lies behind finds it.
  expect(await list([{ fieldName: "situacao", value: "FECHADO" }])).toEqual([january.id]);
});

it("a cycle on credit keeps the contract's fine and interest, and is paid once its debt is", async () => {
  at("2031-03-05");
  ana.records(PersonSchema).create({ name: "Nilo" }, "nilo");
  const parcelas = [{ id: "1", numeroParcela: 1, dias: 15 }];
  // This method books a receivable fifteen days on instead of taking money. The cycle is closed
  // for the till while its debt is still open, and the following checks look at that gap.
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Boleto 15 dias", tipoPagamento: "BOLETO", lancarContasReceber: true, parcelas }, "boleto15");
  const terms = { startDate: startOf("2031-03-10"), multaPercentual: 2, jurosMesPercentual: 1 };
  const cycle = await make(terms, { pessoa: { id: "nilo", nome: "Nilo" } });
  await post(cycle, "payments", { payments: [{ formaPagamentoId: "boleto15", valorPago: cycle.valorTotal }] });
  const [debt] = debtsOfSale(ana, now(cycle));
  expect(debt).toMatchObject({ valor: 310, multaPercentual: 2, jurosMesPercentual: 1 });
  const dashboard = async () => {
    const { kpis, openCycles } = await shop.call<ContractDashboardResponseJson>(
      ana,
      "POST",
      "/pedidos/painel-contratos",
    );
    // Punctuality and open cycles are read together, because they must agree: as long as the debt
    // stands, the month is open with 310 and nothing counts as paid.
    return [kpis!.punctuality, openCycles!.map(({ key, value }) => [key, value])];
  };
  expect(await dashboard()).toEqual([{ paid: 0, onTime: 0 }, [["month", 310]]]);
  const shown = async () => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${cycle.id}`)).pedido;
  const billed = await shown();
  expect(billed.contract).toMatchObject({ aReceber: 310, aReceberAte: debt!.vencimento });
  // The page sends back what it was shown, including the amounts that were added for display. They
  // are worked out from the debt at each reading, so a stored copy would go stale; it must be left
  // out.
  await shop.call(ana, "PUT", `/pedidos/${cycle.id}`, { pedido: billed, updateMask: { paths: ["contract"] } });
  expect(now(cycle).contract!.aReceber).toBeUndefined();
  // The payment is booked on the account and not on the order. The order then shows the day of
  // receipt, which is the faked today, and drops the date until which it was waiting.
  await shop.call(ana, "POST", "/contas/add-pagamento", {
    ...{ id: debt!.id, tipo: "rec", pagamento: { formaPagamentoId: "pix", valor: 310 } },
  });
  const { aReceberAte, recebidoEm } = (await shown()).contract!;
  expect([aReceberAte, dayOf(recebidoEm!)]).toEqual([undefined, "2031-03-05"]);
});

it("another quantity for tomorrow leaves what is delivered today", async () => {
  at("2031-04-05");
  const bread = { id: "pao", servicoId: "manutencao", quantidade: 10, valorUnitario: 2 };
  const today = await make({ startDate: startOf("2031-04-05"), recurrenceType: "DAILY" }, { servicos: [bread] });
  const tomorrow = await renew(today);
  const [line] = tomorrow.servicos!;
  // Sent to tomorrow's cycle alone: 6 × 2 = 12. Today's stays at 10 × 2 = 20, so the edit of a
  // later cycle must not reach back to the one before it.
  const service = { ...line, quantidade: 6 };
  await shop.call(ana, "PUT", `/pedidos/${tomorrow.id}/servicos/${line!.id}`, { service, servico: service });
  expect([now(today), now(tomorrow)].map(({ valorTotal }) => valorTotal)).toEqual([20, 12]);
});

it("merges contracts into one that goes on alone", async () => {
  at("2030-03-10");
  ana.records(PersonSchema).create({ name: "Vera" }, "vera");
  const more = { pessoa: { id: "vera", nome: "Vera" } };
  // All contracts of this test belong to one customer of their own, who also serves to find the
  // surviving cycle at the end.
  const started = (day: Day, terms: ContractJson = {}) => make({ startDate: startOf(day), ...terms }, more);
  const merge = async (...cycles: PedidoJson[]) =>
    (
      await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", {
        tipo: "TIPO_CONTRACT",
        ids: cycles.map(({ id }) => id),
      })
    ).pedido;
  // Takes the income of active contracts and whatever is counted as inactive. It is read before
  // and after the merge: merging replaces orders but adds and loses no income, and the sources
  // must not appear as contracts that ended.
  const revenue = async () => {
    const { contractStatus = [], actions = [] } = await shop.call<ContractDashboardResponseJson>(
      ana,
      "POST",
      "/pedidos/painel-contratos",
    );
    const active = contractStatus.find(({ key }) => key === "CONTRACT_STATUS_ACTIVE")?.value ?? 0;
    return [
      active,
      contractStatus.filter(({ key }) => key === "CONTRACT_STATUS_INACTIVE"),
      actions.filter(({ key }) => key === "inactive"),
    ];
  };
  const [first, other, yearly] = [
    await started("2030-03-10"),
    await started("2030-03-01"),
    await started("2030-03-10", { recurrenceType: "YEARLY" }),
  ];
  const before = await revenue();
  // Cycles of different length can't share one due date, so they are refused. A cycle that already
  // has a successor is refused as well; the successor is the one to merge.
  expect(await outcome(merge(first, yearly))).toMatch("mesma recorrência");
  const next = await renew(other);
  expect(await outcome(merge(first, other))).toMatch("já foi renovado");

  // The first contract sets the days, up to 10 April. The second one's cycle starts on 1 April, so
  // nine of its 30 days fall in between: 310 + 310 × 9 / 30 = 403.
  const merged = await merge(first, next);
  // Of the second one, the nine days of April that the first one's cycle has.
  expect([merged.valorTotal, now(next).contract!.recurrenceCreatedNumber, await revenue()]).toEqual([
    403,
    String(merged.numero),
    before,
  ]);
  // The merged sources point to the merged order as their next cycle. Asking either of them to
  // renew therefore leads there and makes nothing new.
  expect((await renew(next)).id).toBe(merged.id);
  at("2030-04-12");
  await renewContracts(clock);
  // A cycle without a successor is the newest of its contract. One is left, with the number of the
  // first contract and the full 620 of both; the yearly one is kept out by the filter.
  const april = orders(ana).list({
    match: { "pessoa.id": "vera", "contract.recurrenceType": "MONTHLY", "contract.recurrenceCreatedId": undefined },
  });
  expect(april.map(({ valorTotal, contract }) => [valorTotal, contract!.number])).toEqual([
    [620, first.contract!.number],
  ]);
});

it("neither renews nor charges contracts that were merged before they named the merged one", async () => {
  at("2041-03-10");
  ana.records(PersonSchema).create({ name: "Nina" }, "nina");
  const more = { pessoa: { id: "nina", nome: "Nina", email: "nina@x.example" } };
  const [first, other, alone] = [
    await make({ startDate: startOf("2041-03-10") }, more),
    await make({ startDate: startOf("2041-03-10") }, more),
    await make({ startDate: startOf("2041-03-10") }, more),
  ];
  const { pedido: merged } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", {
    tipo: "TIPO_CONTRACT",
    ids: [first.id, other.id],
  });
  // One was renewed beside the merged contract since, the other is to be.
  const beside = await renew(alone);
  // Rewrites a stored order so that it names the given successor, or none, and optionally descends
  // from another order. It goes straight to the store since no route would write such links;
  // without the second argument the link to the merged contract is removed.
  const link = (order: PedidoJson, next?: PedidoJson, last?: PedidoJson) => {
    const { id = "", origemId, contract } = now(order);
    const firstId = last?.id ?? contract!.firstId;
    orders(clock).update(id, {
      ...now(order),
      origemId: last?.id ?? origemId,
      contract: {
        ...contract,
        firstId,
        recurrenceCreatedId: next?.id,
        recurrenceCreatedNumber: next && String(next.numero),
      },
    });
  };
  link(first);
  // After these four calls the two merged contracts don't mention the merged one. The first has no
  // successor at all, the other is followed by a cycle that was really made from the third, and
  // the third stands alone.
  link(other, beside);
  link(alone);
  link(beside, undefined, other);

  at("2041-05-12");
  await renewContracts(clock);
  const latest = () =>
    orders(ana)
      .list({ match: { "pessoa.id": "nina", "contract.recurrenceCreatedId": undefined } })
      .map(({ id, valorTotal }) => [id, valorTotal]);
  // Four chains are left standing. The first contract and the cycle beside have not moved on,
  // while the merged one, at 620, and the third, at 310, were renewed up to now.
  const standing = latest();
  expect(standing.map(([, total]) => total).sort()).toEqual([310, 310, 310, 620]);
  expect(standing.map(([id]) => id)).toEqual(expect.arrayContaining([first.id, beside.id]));
  // Renewing by hand finds the merged contract even though nothing in the sources links to it, so
  // neither of the two can start a second chain.
  expect([(await renew(first)).id, (await renew(beside)).id]).toEqual([merged.id, merged.id]);
  const charged = [...openDocuments(ana, {})].filter(({ pessoaId }) => pessoaId === "nina").map(({ id }) => id);
  expect([
    charged.includes(merged.id!),
    charged.includes(alone.id!),
    charged.includes(beside.id!),
    charged.includes(first.id!),
  ]).toEqual([true, true, false, false]);

  // Once the merged one has ended, what goes on beside it is owed.
  for (const { id = "", contract } of orders(clock).list({ match: { "pessoa.id": "nina", valorTotal: 620 } }))
    orders(clock).update(id, {
      ...orders(clock).get(id),
      contract: { ...contract, status: "CONTRACT_STATUS_CANCELED" },
    });
  await renewContracts(clock);
  expect([now(first).contract!.recurrenceCreatedId, Boolean(now(beside).contract!.recurrenceCreatedId)]).toEqual([
    undefined,
    true,
  ]);
});

/**
 * Sends the complete list of services the contract shall have from today on, not just the altered
 * ones: a service that is left out is dropped. These helpers are also used by tests above, which
 * is fine since test bodies run after the module was read. Several tests have a local variable
 * called line that hides the helper.
 */
const changeTo = (order: PedidoJson, ...services: object[]) =>
  shop.call<ChangeContractServicesResponseJson>(ana, "POST", `/pedidos/${order.id}/contract-services`, { services });
const line = (valorUnitario: number, quantidade = 1) => ({ servicoId: "manutencao", quantidade, valorUnitario });
/**
 * Cycles of exactly 30 days, whatever the month, so a share of days is easy to follow: 540 makes
 * 18 a day.
 */
const everyThirtyDays: ContractJson = { recurrenceType: "DAILY", recurrenceIncrement: 30 };

it("goes on after a cycle was deleted, which takes its place again when it is restored", async () => {
  at("2042-03-10");
  const drop = (order: PedidoJson) => shop.call(ana, "DELETE", `/pedidos/${order.id}`);
  const march = await make({ ...everyThirtyDays, startDate: startOf("2042-03-10") }, { servicos: [line(540)] });
  await pay(march);
  at("2042-03-22");
  // Twelve of 30 days are gone. The added 57 count for the other 18 days, which makes 34.20, and
  // April costs 597 + 34.20 = 631.20.
  await changeTo(march, line(540), line(28.5, 2));
  const april = await renew(march);
  await drop(april);
  expect(now(march).contract!.recurrenceCreatedId).toBeUndefined();
  // Deleting freed the place after March, and restoring takes it back, since nobody has filled it
  // meanwhile. The second time another cycle stands there, and restoring is refused: two
  // successors would charge the month twice.
  orders(ana).restore(april.id!);
  expect(now(march).contract!.recurrenceCreatedId).toBe(april.id);
  await drop(april);
  // What was agreed on for the deleted cycle holds for the one in its place.
  const again = await renew(march);
  expect([april.valorTotal, again.valorTotal, again.servicos!.length]).toEqual([631.2, 631.2, 2]);
  expect(() => orders(ana).restore(april.id!)).toThrow("já foi renovado");

  // Deleted when the one before was not told.
  orders(clock).update(march.id!, {
    ...now(march),
    contract: { ...now(march).contract, recurrenceCreatedId: april.id },
  });
  await drop(again);
  at("2042-04-01");
  await renewContracts(clock);
  expect(now(orders(ana).get(now(march).contract!.recurrenceCreatedId!)).valorTotal).toBe(631.2);
});

// The index picks the order on which the command is given: the paid cycle or its open successor.
// Both rows expect the same totals, so it must not matter from which page the services are
// changed.
it.each([
  ["the paid cycle", 0],
  ["the next one", 1],
])("charges each day once when services change in %s while the next one is there", async (_name, which) => {
  const begin = async () => {
    at("2043-03-10");
    const paid = await make({ ...everyThirtyDays, startDate: startOf("2043-03-10") }, { servicos: [line(540)] });
    await pay(paid);
    at("2043-03-22");
    await changeTo(paid, line(540), line(28.5, 2));
    return [paid, await renew(paid)] as const;
  };
  const [first, second, third] = [await begin(), await begin(), await begin()];
  // All three start at 540 with a service of 57 added on the twelfth day. Taken back the same day,
  // nothing remains: 540. Taken back four days later, four days at 1.90 stay owed: 547.60. Raised
  // to 85.50, the month costs 625.50 and 18 days of the addition, 51.30: 676.80.
  await changeTo(first[which]!, line(540));
  await changeTo(third[which]!, line(540), line(28.5, 3));
  at("2043-03-26");
  await changeTo(second[which]!, line(540));
  expect([first, second, third].map(([paid, next]) => [now(paid).valorTotal, now(next).valorTotal])).toEqual([
    [540, 540],
    [540, 547.6],
    [540, 676.8],
  ]);
  // Taken back with the contract, or deleted: nothing of it is lost.
  for (const status of ["CANCELED", "ACTIVE"])
    await post(third[0], "contract-status", { status: `CONTRACT_STATUS_${status}`, reason: "Engano" });
  await shop.call(ana, "DELETE", `/pedidos/${second[1].id}`);
  expect([(await renew(third[0])).valorTotal, (await renew(second[0])).valorTotal]).toEqual([676.8, 547.6]);
});

// Each row moves the date once to the front and once to the back. At 204.80 for 30 days, five days
// less give 170.67 and, less 12, 158.67; seven days more give 252.59 and, less 20, 232.59. Moved
// back, the full price less the discount must come out, so the discount may not be shortened or
// stretched with the days.
it.each([
  ["2044-04-05", 12, 158.67, 192.8],
  ["2044-04-17", 20, 232.59, 184.8],
])("a date moved to %s and back leaves the discount alone", async (day, descontoValor, moved, total) => {
  at("2044-04-01");
  const order = await make({ ...everyThirtyDays, startDate: startOf("2044-04-10") }, { servicos: [line(204.8)] });
  await post(order, "due-date", { dueDate: startOf(day) });
  await shop.call(ana, "PUT", `/pedidos/${order.id}`, {
    pedido: { descontoValor },
    updateMask: { paths: ["descontoValor"] },
  });
  expect(now(order).valorTotal).toBe(moved);
  expect((await post(order, "due-date", { dueDate: startOf("2044-04-10") })).valorTotal).toBe(total);
});

it("cancelled before it begins, a contract owes nothing, and all of it comes back with it", async () => {
  at("2045-03-10");
  // The start lies months ahead, so neither the first cycle nor its renewal has begun when the
  // customer withdraws. Both are cancelled, unlike a month that is running, which stays owed.
  const first = await make({ startDate: startOf("2045-12-31") }, { servicos: [line(87.35, 2)] });
  const second = await renew(first);
  const state = (status: string) =>
    post(first, "contract-status", { status: `CONTRACT_STATUS_${status}`, reason: "Desistiu" });
  await state("CANCELED");
  expect([now(first).situacao, now(second).situacao, now(first).divida ?? 0]).toEqual(["CANCELADO", "CANCELADO", 0]);
  await state("ACTIVE");
  expect([now(first).situacao, now(first).divida]).toEqual(["PENDENTE", 174.7]);
  expect((await renew(first)).valorTotal).toBe(174.7);
  // A cycle that was cancelled on its own stays so.
  await post(first, "cancel", { reason: "Cortesia" });
  for (const status of ["CANCELED", "ACTIVE"]) await state(status);
  expect(now(first).situacao).toBe("CANCELADO");
});

it("nobody is late with a month that was billed only after its due date", async () => {
  at("2027-03-10");
  const order = await make({ startDate: startOf("2027-03-10"), multaPercentual: 2, jurosMesPercentual: 1 });
  await pay(order);
  const state = (status: string) =>
    post(order, "contract-status", { status: `CONTRACT_STATUS_${status}`, reason: "Férias" });
  at("2027-04-05");
  await state("SUSPENDED");
  at("2027-04-20");
  await state("ACTIVE");
  // The month that began on the 10th is due on the 20th, and made in the night after it.
  at("2027-04-21");
  // Counted from 10 April the new cycle would be eleven days late at birth. Its due date is
  // therefore the day on which the contract was resumed, and it owes its bare total with no fine.
  await renewContracts(clock);
  const next = () => orders(clock).get(now(order).contract!.recurrenceCreatedId!);
  expect(next()).toMatchObject({ contract: { dueDate: startOf("2027-04-20") }, divida: next().valorTotal });
  // The 21st is a holiday.
  at("2027-04-23");
  await chargeLate(clock);
  expect(Number(next().divida)).toBeGreaterThan(Number(next().valorTotal));
  // The company gives the fine up, in this month alone.
  await shop.call(ana, "PUT", `/pedidos/${next().id}`, {
    pedido: { contract: { ...next().contract, encargosDispensados: next().contract!.encargos } },
    updateMask: { paths: ["contract"] },
  });
  expect(next().divida).toBe(next().valorTotal);
  expect(next().events!.at(-1)!.description).toMatch(/^Multa e juros dispensados: R\$/);
  expect((await renew(next())).contract!.encargosDispensados).toBeUndefined();
});

it("asks for fine and interest of a late cycle, until they are paid or were not in the charge", async () => {
  at("2027-03-10");
  const terms = { startDate: startOf("2027-03-10"), multaPercentual: 2, jurosMesPercentual: 1 };
  const servicos = [{ servicoId: "manutencao", quantidade: 1, valorUnitario: 249.9 }];
  const [atTill, fromAfar] = [await make(terms, { servicos }), await make(terms, { servicos })];
  const free = await make({ ...terms, courtesy: true }, { servicos });
  at("2027-04-03");
  // From 10 March to 3 April are 24 days. The fine of 2 percent on 249.90 is 5.00, the interest of
  // 1 percent a month for 24 of 30 days is 2.00, so 256.90 is owed. The total stays as it was, and
  // a courtesy gains no debt.
  await chargeLate(clock);
  const stored = (order: PedidoJson) => orders(clock).get(order.id!);
  expect(stored(atTill)).toMatchObject({ valorTotal: 249.9, divida: 256.9 });

  expect(stored(free).divida).toBeUndefined();
  const method = ana.records(PaymentMethodSchema).get("pix");
  // The amount for a charge is given in cents and includes the additions. Asking for the bare
  // total is refused, as it would leave 7 open without anyone noticing.
  expect(amountFor(ana, stored(atTill), method)).toBe(25690);
  expect(() => amountFor(ana, stored(atTill), method, 249.9)).toThrow("Com multa e juros");
  // The total alone doesn't close a late cycle at the till: it stays open with 7. The second call
  // pays a copy with that amount, and the cycle closes with 256.90 paid.
  await pay(atTill);
  expect(stored(atTill)).toMatchObject({ situacao: "PENDENTE", divida: 7 });
  await pay({ ...atTill, valorTotal: 7 });
  expect(stored(atTill)).toMatchObject({ situacao: "FECHADO", valorTotalPago: 256.9 });

  // The payment was requested in time, and arrived late.
  const sent = [{ formaPagamentoId: "pix", valorPago: 249.9 }];
  // The same sum that was too little at the till closes the cycle here. It comes in through the
  // receiving function, with the context of the clock, as a payment does that was asked for before
  // the fine arose.
  changeOrder(clock, fromAfar.id!, (order) => receivePayments(clock, order, sent), { right: null });
  expect(stored(fromAfar)).toMatchObject({ situacao: "FECHADO", valorTotalPago: 249.9 });
});

it("asks for the fine that the company had when the cycle was made", async () => {
  const methods = ana.records(PaymentMethodSchema);
  at("2027-03-10");
  methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", multa: 2 }, "boleto");
  const order = await make();
  at("2027-03-20");
  // The percentage is raised after the cycle was made. The cycle owes 310 with 2 percent, 316.20,
  // so the rate has to be copied when it is made and not looked up when it is late.
  methods.update("boleto", { ...methods.get("boleto"), multa: 10 });
  await chargeLate(clock);
  expect(now(order).divida).toBe(316.2);
  // Methods outlive the test, and cycles made later would take this rate over, so it is removed
  // here.
  methods.remove("boleto");
});

it("takes no change out of the till for a contract that costs less than was paid", async () => {
  at("2046-03-10");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "dinheiro");
  const cash = (order: PedidoJson, valorPago: number) =>
    shop.call(ana, "POST", `/pedidos/${order.id}/payments`, {
      payments: [{ formaPagamentoId: "dinheiro", valorPago }],
    });
  const begin = { ...everyThirtyDays, startDate: startOf("2046-03-20") };
  const [cheaper, earlier] = [
    await make(begin, { servicos: [line(300)] }),
    await make(begin, { servicos: [line(300)] }),
  ];
  // 250 of 300 are paid on one and 290 on the other. Each of the three attempts below would bring
  // the price under what was received: to 100, to 250 by moving the date five days forward, and to
  // 240 by a discount of 60. All are refused before anything is stored.
  await cash(cheaper, 250);
  await cash(earlier, 290);
  expect(await outcome(changeTo(cheaper, line(100)))).toContain("menos do que já foi pago");
  expect(await outcome(post(earlier, "due-date", { dueDate: startOf("2046-03-15") }))).toMatch(/R\$\s250,00/);
  const discount = { pedido: { descontoValor: 60 }, updateMask: { paths: ["descontoValor"] } };
  expect(await outcome(shop.call(ana, "PUT", `/pedidos/${cheaper.id}`, discount))).toContain("Cancele um pagamento");
  // Handed over for the rest, cash still has change.
  await cash(cheaper, 100);
  expect([now(cheaper).situacao, now(earlier).situacao]).toEqual(["FECHADO", "PENDENTE"]);
});

// --- What is done on top of a first change

const march = (valorUnitario = 310) => make({}, { servicos: [line(valorUnitario)] });
const suspend = (order: PedidoJson, status = "SUSPENDED") =>
  post(order, "contract-status", { status: `CONTRACT_STATUS_${status}`, reason: "Férias" });
/**
 * Cancels the first payment that is in effect. One that was cancelled before is skipped, so the
 * helper may be used again after a new payment.
 */
const takeBack = async (order: PedidoJson) => {
  const payment = now(order).pagamentos!.find(({ situacao }) => situacao === "EFETIVADO")!;
  await shop.call(ana, "POST", `/pedidos/${order.id}/payments/${payment.id}/cancel`, { reason: "Engano" });
};
const total = (order: PedidoJson) => now(order).valorTotal;

// Each row is a small story that plays on 10 March and returns the figures it ends with. The date
// is set by the shared body right before the story runs, and a story moves it on by itself.
it.each<[string, () => Promise<unknown[]>, unknown[]]>([
  [
    "goes on with a credit until it is used up",
    async () => {
      const paid = await march(620);
      await pay(paid);
      at("2027-03-24");
      // From 24 March 17 of 31 days are left, and the price falls by 570, so 312.58 is credit.
      // Every following cycle costs 50, takes that from the credit and asks for nothing: 262.58 is
      // left, then 212.58. The total stops at 0 and the rest stays in the balance.
      await changeTo(paid, line(50));
      const next = await renew(paid);
      const after = await renew(next);
      return [paid, next, after].flatMap((order) => [total(order) ?? 0, now(order).contract!.balance]);
    },
    [620, -312.58, 0, -262.58, 0, -212.58],
  ],
  [
    "charges each day once when contracts with other days become one",
    async () => {
      const begin = async () =>
        [await march(), await make({ startDate: startOf("2027-03-25") }, { servicos: [line(310)] })] as const;
      const [one, two, three] = [await begin(), await begin(), await begin()];
      await pay(three[1]);
      const totals = [];
      // The first in the list sets the days. With the one of 10 March in front, the other adds 16
      // days at 10: 470. Turned round, the cycle of 10 March counts whole and 15 days of April at
      // 310 / 30 come on top: 310 + 310 + 155 = 775. In the third case 15 paid days lie beyond 10
      // April and are taken off: 310 - 150 = 160.
      for (const cycles of [one, two.toReversed(), [three[0], await renew(three[1])]]) {
        const request = { tipo: "TIPO_CONTRACT", ids: cycles.map(({ id }) => id) };
        const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", request);
        totals.push([pedido.valorTotal, (await renew(pedido)).valorTotal]);
      }
      return totals;
    },
    [
      [470, 620],
      [775, 620],
      [160, 620],
    ],
  ],
  [
    "charges food whole when its contract becomes one with another that has other days",
    async () => {
      ana.records(ProdutoSchema).create({ nome: "Ração", un: "UN", valorUnitario: 190, situacao: "ATIVO" }, "food");
      const food = { servicos: [], produtos: [{ produtoId: "food", quantidade: 1 }] };
      // The food is charged with its full 190, though its contract starts fifteen days after the
      // first. Goods are handed over in one piece and can't be shared out by days as a service
      // can: 310 + 190 = 500, this time and the next.
      const cycles = [await march(), await make({ startDate: startOf("2027-03-25") }, food)];
      const request = { tipo: "TIPO_CONTRACT", ids: cycles.map(({ id }) => id) };
      const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", request);
      return [pedido.valorTotal, (await renew(pedido)).valorTotal];
    },
    [500, 500],
  ],
  [
    "settles with the cycle after a cancelled one",
    async () => {
      const paid = await march(620);
      await pay(paid);
      at("2027-03-24");
      await changeTo(paid, line(310));
      const next = await renew(paid);
      // The credit of 170 had lowered this cycle to 140. Since the cycle is cancelled, the credit
      // was not used, and the one after it has to cost 140 again.
      await post(next, "cancel", { reason: "Cortesia" });
      return [next.valorTotal, (await renew(next)).valorTotal];
    },
    [140, 140],
  ],
  [
    "keeps the day on which it is due by now",
    async () => {
      // The open cycle now runs from 10 March to 5 May, 56 days at 10, so 560. From then on the
      // 5th is the contract's day, and later cycles don't fall back to the 10th.
      const open = await post(await march(), "due-date", { dueDate: startOf("2027-04-05") });
      const next = await renew(open);
      return [open.valorTotal, ...days(next), ...days(await renew(next))];
    },
    [560, "2027-05-05", "2027-06-05", "2027-06-05", "2027-07-05"],
  ],
  [
    "charges no suspended day, although the next cycle was there",
    async () => {
      const paid = await march();
      await pay(paid);
      at("2027-03-26");
      const gone = await renew(paid);
      at("2027-03-28");
      // Of the paid month, 13 days at 10 are not served and become a credit of 130. The cycle that
      // was made ahead is cancelled and owes nothing. The one made on the return costs 310 - 130 =
      // 180 and starts on that day.
      await suspend(paid);
      at("2027-05-20");
      await suspend(paid, "ACTIVE");
      const next = await renew(paid);
      return [now(gone).situacao, now(gone).divida ?? 0, next.valorTotal, ...days(next)];
    },
    ["CANCELADO", 0, 180, "2027-05-20", "2027-06-20"],
  ],
  [
    "costs what it did, once a payment and then the services are taken back",
    async () => {
      const paid = await march();
      await pay(paid);
      at("2027-03-24");
      await changeTo(paid, line(620));
      const next = await renew(paid);
      // The dearer service waited for the next cycle only because March was paid. With the payment
      // taken back, the 170 move into March itself, 480, and the next one costs a plain 620.
      // Charging them in both would count those days twice.
      await takeBack(paid);
      const between = [total(paid), total(next)];
      await changeTo(paid, line(310));
      return [...between, total(paid), total(next)];
    },
    [480, 620, 310, 310],
  ],
  [
    "gives a discount for one cycle once",
    async () => {
      const first = await make({ adjustmentsThisCycleOnly: true }, { servicos: [line(310)], descontoValor: 60 });
      await pay(first);
      at("2027-03-20");
      // The new service costs as much as the old one, so there is nothing to settle. Comparing the
      // discounted 250 with 310 would wrongly see a rise in price, because the 60 were given for
      // this cycle alone.
      await changeTo(first, { servicoNome: "Outra", quantidade: 1, valorUnitario: 310 });
      return [total(first), (await renew(first)).valorTotal];
    },
    [250, 310],
  ],
  [
    "keeps the discount that it always has when one for paying early comes on top",
    async () => {
      const terms = { adjustmentsThisCycleOnly: true, descontoPermanente: 31, acrescimoPermanente: 10 };
      // The 43 include the permanent 31, and the rest is for this month. March costs 310 - 43 + 10
      // = 277; from April on the permanent amounts are left: 310 - 31 + 10 = 289.
      const first = await make(terms, { servicos: [line(310)], descontoValor: 43, acrescimoValor: 10 });
      await pay(first);
      const next = await renew(first);
      return [total(first), next.contract!.fullPeriodTotal, next.valorTotal, (await renew(next)).valorTotal];
    },
    [277, 289, 289, 289],
  ],
  [
    "costs the same by its list and by the command",
    async () => {
      const totals = [];
      // The same step is done once by adding to the order's list and once by the command. Moved
      // forward to 5 March, the cycle has 25 of 30 days, so 204.80 becomes 170.67, and with a
      // visit of 50 it is 254.80 × 25 / 30 = 212.33. Removing the visit must give back the former
      // amount to the cent.
      for (const isInList of [true, false]) {
        at("2027-03-01");
        const order = await make({ ...everyThirtyDays, dueDate: undefined }, { servicos: [line(204.8)] });
        await post(order, "due-date", { dueDate: startOf("2027-03-05") });
        const more = { servicoNome: "Visita", quantidade: 1, valorUnitario: 50 };
        if (isInList) await post(order, "servicos", { service: more });
        else await changeTo(order, ...now(order).servicos!, more);
        totals.push(total(order));
        const visit = now(order).servicos!.at(-1)!;
        if (isInList) await shop.call(ana, "DELETE", `/pedidos/${order.id}/servicos/${visit.id}`);
        else await changeTo(order, now(order).servicos![0]!);
        totals.push(total(order));
      }
      return totals;
    },
    [212.33, 170.67, 212.33, 170.67],
  ],
  [
    "is due when whoever makes it says so",
    async () => {
      // Due date and period are two different things here: the month runs from the 15th, the money
      // is due on the 5th. Nothing is added for the days between, and the next cycle keeps both
      // days.
      const first = await make({ startDate: startOf("2027-03-15"), dueDate: startOf("2027-04-05") });
      return [first.valorTotal, ...days(first), ...days(await renew(first))];
    },
    [310, "2027-04-05", "2027-04-15", "2027-05-05", "2027-05-15"],
  ],
])("%s", async (_name, play, expected) => {
  at("2027-03-10");
  expect(await play()).toEqual(expected);
});

it("pays a credit back once, and keeps it while nobody does", async () => {
  at("2027-03-10");
  const paid = await march(620);
  await pay(paid);
  at("2027-03-24");
  await changeTo(paid, line(310));
  // Turns the balance into an account of its own. The 170 move there, the contract's balance
  // becomes 0, and a second call finds nothing to settle.
  const settle = () => post(paid, "contract-balance");
  expect((await settle()).contract!.balance ?? 0).toBe(0);
  expect(await outcome(settle())).toContain("não tem saldo");
  const accounts = ana.records(ContasSchema).list({ match: { origem: "CONTRATO", origemId: paid.id } });
  expect(accounts.map(({ tipo, valor }) => [tipo, valor])).toEqual([["pag", 170]]);
  const next = await renew(paid);
  expect(next.valorTotal).toBe(310);
  const other = await make({ startDate: startOf("2027-04-10") }, { servicos: [line(100)] });
  const merged = (
    await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos/mescla", {
      tipo: "TIPO_CONTRACT",
      ids: [next.id, other.id],
    })
  ).pedido;
  // The payable is withdrawn before it was paid, so the customer would have lost his 170. They
  // return to the contract and, since its old cycles were merged, lower the cycle that is open
  // now: 410 - 170 = 240.
  ana.records(ContasSchema).hide(accounts[0]!.id!);
  expect([merged.valorTotal, total(merged)]).toEqual([410, 240]);
});

it("takes a credit off what the customer still owes, and gives nothing back of what was not paid after all", async () => {
  at("2027-03-10");
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "credit");
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Nair" }).id, nome: "Nair" };
  const settled = async (payments?: object[]) => {
    at("2027-03-10");
    const cycle = await make({}, { servicos: [line(310)], pessoa });
    // The two ways of paying differ in what is left to settle. On credit the customer owes 310 and
    // the unserved 170 are taken off that debt; paid at once, the 170 have to be paid out.
    if (payments) await shop.call(ana, "POST", `/pedidos/${cycle.id}/payments`, { payments });
    else await pay(cycle);
    at("2027-03-24");
    await suspend(cycle, "SUSPENDED");
    await post(cycle, "contract-balance");
    return cycle;
  };
  const open = () =>
    ana
      .records(ContasSchema)
      .list({ match: { situacao: "PENDENTE", pessoaId: pessoa.id } })
      .map(({ tipo, valorAberto }) => [tipo, valorAberto]);
  const owing = await settled([{ formaPagamentoId: "credit", valorPago: 310 }]);
  expect(open()).toEqual([["rec", 140]]);
  const paid = await settled();
  expect(open()).toEqual([
    ["pag", 170],
    ["rec", 140],
  ]);
  // With the cycles cancelled, both the remaining debt and the payout lose their ground, and
  // neither may stay open.
  for (const { id } of [owing, paid]) await shop.call(ana, "POST", `/pedidos/${id}/cancel`, { reason: "Engano" });
  expect(open()).toEqual([]);
});

it("what was paid of a month that becomes a courtesy is a credit", async () => {
  at("2027-03-10");
  const march = await make({}, { servicos: [line(310)] });
  await shop.call(ana, "POST", `/pedidos/${march.id}/payments`, {
    payments: [{ formaPagamentoId: "pix", valorPago: 100 }],
  });
  // The mask names a single field within the contract, so the others remain although the body
  // leaves them out. The cycle then costs nothing, and the 100 that were paid stand as credit.
  const body = { pedido: { contract: { courtesy: true } }, updateMask: { paths: ["contract.courtesy"] } };
  await shop.call(ana, "PUT", `/pedidos/${march.id}`, body);
  expect(now(march).contract!.balance).toBe(-100);
});

it("a credit stays with whoever has paid, also if the contract goes on in another name", async () => {
  at("2027-03-10");
  const contacts = [{ id: "1", email: "nara@x.example" }];
  const [nara, friend] = ["Nara", "Amiga"].map((name) => ana.records(PersonSchema).create({ name, contacts }));
  const cycle = await make({}, { servicos: [line(310)], pessoa: { id: nara!.id, nome: "Nara" } });
  await pay(cycle);
  at("2027-03-24");
  // A price lower by 210 for 17 of 31 days makes a credit of 115.16, more than the 100 that April
  // costs. Part of it is therefore still there when the contract changes hands.
  await changeTo(cycle, line(100));
  const next = await renew(cycle);
  const body = { pedido: { pessoa: { id: friend!.id } }, updateMask: { paths: ["pessoa"] } };
  await shop.call(ana, "PUT", `/pedidos/${next.id}`, body);
  expect(mailsTo(shop.store, "nara@x.example").at(-1)?.text).toMatch(/R\$\s[\d,]+ de crédito, agora está em nome/);
  // The payout goes to the one who paid, though the order bears the friend's name by now. Both ids
  // are searched, so an account in the wrong name would be found as well.
  await post(next, "contract-balance");
  const owed = ana.records(ContasSchema).list({ match: { tipo: "pag", pessoaId: [nara!.id!, friend!.id!] } });
  expect(owed.map(({ pessoaNome }) => pessoaNome)).toEqual(["Nara"]);
});

it("a credit lowers the next instalment while the contract goes on, and the last ones once it has ended", async () => {
  const settled = async (name: string, ends: boolean) => {
    at("2027-03-10");
    const pessoa = { id: ana.records(PersonSchema).create({ name }).id, nome: name };
    const cycle = await make({}, { servicos: [line(310)], pessoa });
    // Two instalments of 155, given with their own ids and dates so that their order is certain.
    // The method is the one that an earlier test has created.
    const parcelas = ["2027-03-20", "2027-04-20"].map((day, index) => ({
      ...{ id: `${cycle.id}-${index}`, numero: index + 1, valor: 155, vencimento: startOf(day) },
    }));
    const payments = [{ formaPagamentoId: "credit", valorPago: 310, numeroParcelas: 2, parcelas }];
    await shop.call(ana, "POST", `/pedidos/${cycle.id}/payments`, { payments });
    at("2027-03-15");
    if (ends) await suspend(cycle, "SUSPENDED");
    else await changeTo(cycle, line(155));
    await post(cycle, "contract-balance");
    const open = () =>
      ana
        .records(ContasSchema)
        .list({ match: { pessoaId: pessoa.id }, orderBy: [{ fieldName: "vencimento" }] })
        .map(({ valorAberto }) => valorAberto ?? 0);
    return { cycle, open };
  };
  // 26 of 31 days are left: of half the price, or of all.
  expect((await settled("Goes on", false)).open()).toEqual([25, 155]);
  const ended = await settled("Ends", true);
  expect(ended.open()).toEqual([50, 0]);
  // Taken up again within the same month, the days are served after all. The instalments return to
  // their full amounts, and no credit may stay beside them.
  await suspend(ended.cycle, "ACTIVE");
  expect([ended.open(), now(ended.cycle).contract!.balance ?? 0]).toEqual([[155, 155], 0]);
});

it("charges the month that runs as soon as a contract goes on, and no month that was paid again", async () => {
  at("2027-03-10");
  const [long, short] = [await march(), await march()];
  for (const cycle of [long, short]) await pay(cycle);
  at("2027-03-12");
  for (const cycle of [long, short]) await suspend(cycle);
  at("2027-03-14");
  await suspend(short, "ACTIVE");
  at("2027-05-20");
  await suspend(long, "ACTIVE");
  // Looks the successor up without failing when there is none. The contract that returned within
  // its paid month must have none yet; the one that returned in May has its new month at once,
  // without a nightly run in between.
  const nextOf = (order: PedidoJson) => orders(ana).find(now(order).contract!.recurrenceCreatedId ?? "");
  expect(nextOf(short)).toBeUndefined();
  expect([nextOf(long)?.situacao, ...days(nextOf(long)!)]).toEqual(["PENDENTE", "2027-05-20", "2027-06-20"]);
});

it("gives nothing back for a contract that goes on after all", async () => {
  at("2027-03-10");
  const first = await march();
  const second = await renew(first);
  for (const cycle of [first, second]) await pay(cycle);
  // The second month is paid and has not begun, so its 310 are credit and are booked as a payout.
  // When the contract is resumed the month is served, and the payout has to be cancelled, while
  // the following cycle costs its normal price.
  await suspend(first, "CANCELED");
  await post(first, "contract-balance");
  await suspend(first, "ACTIVE");
  const [account] = ana.records(ContasSchema).list({ match: { origem: "CONTRATO", origemId: first.id } });
  expect([account!.valor, account!.situacao, (await renew(second)).valorTotal]).toEqual([310, "CANCELADO", 310]);
});

it("goes on in the rhythm that was chosen before its first payment", async () => {
  at("2027-03-10");
  const first = await march();
  const services = [{ ...now(first).servicos![0], valorUnitario: 3100 }];
  // Nothing is paid yet, so the new rhythm holds for this very cycle: it now lasts until 10 March
  // 2028, and the renewal begins there.
  await post(first, "contract-services", { services, recurrenceType: "YEARLY", recurrenceIncrement: 1 });
  await pay(now(first));
  expect(days(await renew(first))).toEqual(["2028-03-10", "2029-03-10"]);
});

it("charges nothing that was planned for a rhythm which never began", async () => {
  at("2027-03-10");
  const first = await march();
  await pay(first);
  const april = await renew(first);
  await pay(april);
  const plan = (valorUnitario: number, recurrenceType: string) =>
    post(first, "contract-services", { services: serviceOf(valorUnitario), recurrenceType, recurrenceIncrement: 1 });
  // Both months are paid, so the weekly rhythm is only planned. When April's payment is cancelled,
  // the yearly plan takes effect in April itself. The 70 belong to weeks that were never served
  // and must appear in neither of the totals.
  await plan(70, "WEEKLY");
  await post(april, `payments/${now(april).pagamentos![0]!.id}/cancel`, { reason: "Engano" });
  await plan(3100, "YEARLY");
  expect([now(april).valorTotal, (await renew(april)).valorTotal]).toEqual([3100, 3100]);
});

it("goes over to years with the next cycle, and back", async () => {
  at("2027-03-10");
  const paid = await march();
  await pay(paid);
  at("2027-03-20");
  const change = (valorUnitario: number, recurrenceType: string) =>
    shop.call(ana, "POST", `/pedidos/${paid.id}/contract-services`, {
      services: [{ ...now(paid).servicos![0], valorUnitario }],
      recurrenceType,
      recurrenceIncrement: 1,
    });
  await change(3100, "YEARLY");
  // A change of rhythm is not shared out by days: the paid month ends as it is, and the year
  // starts after it at its whole price. Going back to the old terms removes the plan altogether
  // and rewrites the open cycle in place.
  expect(now(paid).contract!.servicesChange).toMatchObject({ recurrenceType: "YEARLY", newTotal: 3100 });
  const next = await renew(paid);
  expect([total(paid), next.valorTotal, ...days(next)]).toEqual([310, 3100, "2027-04-10", "2028-04-10"]);
  await change(310, "MONTHLY");
  expect([now(paid).contract!.servicesChange, total(next), ...days(now(next))]).toEqual([
    undefined,
    310,
    "2027-04-10",
    "2027-05-10",
  ]);
});

it("has a note of services over what was charged", async () => {
  at("2027-03-10");
  // Gives the amount of each line of the note in cents, as quantity times price. Rounding here
  // keeps tiny remainders of a divided price out of the comparison.
  const noted = (order: PedidoJson) =>
    notesFromOrders(ana, { ids: [order.id!] })[0].servicos!.map(({ quantidade = 0, valorUnitario = 0 }) =>
      toCents(Number(quantidade) * Number(valorUnitario)),
    );
  const longer = await post(await march(), "due-date", { dueDate: startOf("2027-03-20") });
  const paid = await make({}, { servicos: [line(310)] });
  await pay(paid);
  at("2027-03-21");
  await changeTo(paid, line(310), { servicoNome: "Visita", quantidade: 1, valorUnitario: 155 });
  const cheaper = await march(620);
  await pay(cheaper);
  await changeTo(cheaper, line(310));
  // The note has to add up to what the cycle charged. The second one comes to 465 + 100 = 565,
  // shared over its lines in proportion to their prices: 376.67 and 188.33. The third is lowered
  // by 20 days at 10, so 110 remain.
  expect([noted(longer), noted(await renew(paid)), noted(await renew(cheaper))]).toEqual([
    [41000],
    [37667, 18833],
    [11000],
  ]);
  // Nobody pays for a scholarship, so nobody owes taxes on it.
  const free = await make({ courtesy: true });
  expect(() => noted(free)).toThrow("cortesia");
});

it("who leaves or pauses owes no coming month whose boleto was issued ahead, but pays one that has begun", async () => {
  at("2027-03-10");
  const parcelas = [{ id: "1", numeroParcela: 1, dias: 5 }];
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Boleto do mês", tipoPagamento: "BOLETO", lancarContasReceber: true, parcelas }, "mensal");
  const bill = (order: PedidoJson) =>
    post(order, "payments", { payments: [{ formaPagamentoId: "mensal", valorPago: order.valorTotal }] });
  for (const status of ["CANCELED", "SUSPENDED"]) {
    const running = await make({}, { pessoa: { id: "rita", nome: "Rita" } });
    const april = await renew(running);
    // Both months get a receivable, so both count as closed at the till. The debts are collected
    // before the status changes, because afterwards they have to be looked up by their ids.
    for (const month of [running, april]) await bill(month);
    const debts = [running, april].flatMap((month) => debtsOfSale(ana, now(month)));
    await post(running, "contract-status", { status: `CONTRACT_STATUS_${status}`, reason: "Mudou de escola" });
    expect(debts.map(({ id }) => ana.records(ContasSchema).get(id!).situacao)).toEqual(["PENDENTE", "CANCELADO"]);
    expect([now(running).situacao, now(april).situacao]).toEqual(["FECHADO", "CANCELADO"]);
  }
});

it("whoever settles a contract hears whose boleto asks for days that were not served", async () => {
  at("2027-03-10");
  const running = await make({}, { pessoa: { id: "rita", nome: "Rita" } });
  // The method comes from the test before this one, which must have run. It books the month as a
  // receivable, and the boleto created below stands for a slip that was already registered with
  // the full 310.
  await post(running, "payments", { payments: [{ formaPagamentoId: "mensal", valorPago: running.valorTotal }] });
  const [{ id: contaId, pessoaId, valor, vencimento }] = debtsOfSale(ana, now(running)) as [ContasJson];
  const emissao = new Date().toISOString();
  ana.records(BoletoSchema).create({ contaId, pessoaId, valor, vencimento, emissao, situacao: "REGISTRADO" });
  at("2027-03-20");
  await post(running, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Obra" });
  // The settlement lowers the debt to the days that were served, but a registered boleto keeps its
  // amount. The warning says that it has to be issued again.
  const { avisos } = await shop.call<SettleContractBalanceResponseJson>(
    ana,
    "POST",
    `/pedidos/${running.id}/contract-balance`,
  );
  expect(avisos).toEqual([expect.stringContaining("em aberto. Gere o boleto de novo.")]);
});

it("names the notes of periods that never begin to whoever cancels the contract", async () => {
  at("2027-03-10");
  const running = await march();
  const april = await renew(running);
  // Both months have a payment and an authorised note, and only their dates tell them apart. The
  // message must name 8, of the month that never begins, and not 7, of the one that runs.
  for (const [order, nfseNumero] of [
    [running, "7"],
    [april, "8"],
  ] as const) {
    await pay(order);
    changeOrder(ana, order.id!, (stored) => ({
      ...stored,
      nfseId: nfseNumero,
      nfseNumero,
      nfseSituacao: "AUTORIZADA",
    }));
  }
  await post(running, "contract-status", { status: "CONTRACT_STATUS_CANCELED", reason: "Mudou de cidade" });
  const told = inboxOf(ana, ana.caller.user!.id!).flatMap(({ title = "", body }) =>
    title.startsWith("Contrato") ? `${title}: ${body}` : [],
  );
  expect(told).toEqual([expect.stringMatching(/^Contrato cancelado: há uma nota a cancelar: NFS-e 8 \(/)]);
});

it("who gives back what was not served hears of the note that still charges it", async () => {
  at("2027-03-10");
  const running = await march();
  await pay(running);
  const note = { nfseId: "17", nfseNumero: "17", nfseSituacao: "AUTORIZADA" };
  changeOrder(ana, running.id!, (stored) => ({ ...stored, ...note }));
  at("2027-03-20");
  await post(running, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Desistiu" });
  // Cancelling an already suspended contract must not lose the credit for the days since the 20th.
  // The message about the note comes with the payout, when the amount of the note no longer
  // matches what was kept.
  await post(running, "contract-status", { status: "CONTRACT_STATUS_CANCELED", reason: "Desistiu" });
  await post(running, "contract-balance");
  const told = inboxOf(ana, ana.caller.user!.id!).map(({ title, body }) => `${title}: ${body}`);
  expect(told).toContainEqual(expect.stringMatching(/^Saldo devolvido: há uma nota a substituir: NFS-e 17 \(/));
});

it("who collects a difference beside the cycles hears that no note bears it", async () => {
  at("2027-03-10");
  const running = await march();
  await pay(running);
  const note = { nfseId: "27", nfseNumero: "27", nfseSituacao: "AUTORIZADA" };
  changeOrder(ana, running.id!, (stored) => ({ ...stored, ...note }));
  at("2027-03-24");
  // Seventeen days at 10 more make 170. Settled by themselves they are charged outside any cycle,
  // so they would appear neither on note 27 nor on that of the next month.
  await changeTo(running, line(620));
  await post(running, "contract-balance");
  const told = inboxOf(ana, ana.caller.user!.id!).map(({ title, body }) => `${title}: ${body}`);
  expect(told).toContainEqual(
    expect.stringMatching(/^Saldo cobrado: falta a nota: R\$\s170,00 .+ não estão na NFS-e 27,/),
  );
});

it("who suspends a contract hears of the note by which a coming month is still charged", async () => {
  at("2027-03-10");
  const running = await march();
  const april = await renew(running);
  changeOrder(ana, april.id!, (stored) => ({
    ...stored,
    nfseId: "9",
    nfseNumero: "9",
    nfseSituacao: "AUTORIZADA",
  }));
  await post(running, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Reforma" });
  // A pause may end again, so the title asks to check the note, where a cancelled contract asks to
  // cancel it.
  expect(inboxOf(ana, ana.caller.user!.id!).map(({ title }) => title)).toContain(
    "Contrato suspenso: há uma nota a conferir",
  );
});

it.each([0, 50])(
  "a month that was never served costs nothing once its note is cancelled, with %d paid",
  async (paid) => {
    at("2027-03-10");
    const month = await march();
    const note = (nfseSituacao: string, valorNotas: number) =>
      changeOrder(ana, month.id!, (stored) => ({
        ...stored,
        nfseId: "31",
        nfseNumero: "31",
        nfseSituacao,
        valorNotas,
      }));
    // While the note stands, the month is owed even though the contract paused on its first day:
    // 310 - 9.30 = 300.70, less what was paid. Cancelling the note removes that ground.
    note("AUTORIZADA", -9.3);
    await post(month, "contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Reforma" });
    if (paid) await pay({ ...month, valorTotal: paid });
    expect(now(month).divida).toBe(300.7 - paid);
    note("CANCELADA", paid ? 0 : -9.3);
    const { valorTotal = 0, contract } = now(month);
    // What was received remains as the total and, with the opposite sign, as credit. The
    // subtraction from 0 matters: for nothing paid it gives 0, where a minus sign would give -0,
    // which this comparison treats as another value.
    expect([valorTotal, contract!.balance ?? 0]).toEqual([paid, 0 - paid]);
  },
);

it("keeps the services that a colleague has agreed on since the page was opened", async () => {
  at("2027-03-10");
  const { id = "" } = await march(310);
  const read = async () => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido;
  // Sends along what the page saw when it was opened. The server compares that with what is agreed
  // on now, so each call can be tried with a fresh or an outdated view.
  const change = (seen: PedidoJson, ...services: PedidoServicoJson[]) =>
    outcome(
      shop.call(ana, "POST", `/pedidos/${id}/contract-services`, {
        services,
        recurrenceType: "MONTHLY",
        recurrenceIncrement: 1,
        seen: agreedOn(seen),
      }),
    );
  const opened = await read();
  expect(await change(opened, line(310), line(90))).toBe("done");
  // The view is outdated, but the wish equals what is stored already, so a repeated click is
  // harmless. The next call wants something else from the same old view and is refused, or the
  // colleague's 90 would vanish unnoticed.
  expect(await change(opened, line(310), line(90))).toBe("done");
  expect(await change(opened, line(280))).toMatch(/^CHANGED_MEANWHILE/);
  expect((await read()).valorTotal).toBe(400);
  expect(await change(await read(), line(280))).toBe("done");
  // After the payment, changes are plans for the next cycle. A fresh reading has to include the
  // plan made a moment before, or the second of these changes would be taken for an outdated one.
  await pay(await read());
  expect(await change(await read(), line(250))).toBe("done");
  expect(await change(await read(), line(200))).toBe("done");
});

it("promises the goods of a standing order for the day on which its next cycle begins, also if that is paid before", async () => {
  at("2032-03-10");
  ana.records(ProdutoSchema).create({ nome: "Pão", un: "KG", valorUnitario: 20, situacao: "ATIVO" }, "pao");
  const first = await make({ startDate: startOf("2032-03-10") }, { produtos: [{ produtoId: "pao", quantidade: 2 }] });
  const next = await renew(first);
  expect(dayOf(next.previsaoEntrega!)).toBe("2032-04-10");
  // Made late, it is due already.
  at("2032-06-01");
  // This cycle would have begun before 1 June, and a delivery can't be promised for a day that has
  // passed, so the date is left empty.
  expect((await renew(next)).previsaoEntrega ?? "").toBe("");
});

it("a hotel's laundry costs what was weighed in the month, though its weight is typed on the last day", async () => {
  at("2032-04-01");
  ana.records(ServicoSchema).create({ nome: "Enxoval", un: "KG", valorUnitario: 7.5, situacao: "ATIVO" }, "kilos");
  const terms: ContractJson = { type: "CONTRACT_TYPE_POST_PAID", startDate: startOf("2032-04-01") };
  const april = await make(terms, { servicos: [{ servicoId: "kilos", quantidade: 137 }] });
  const may = await renew(april);
  at("2032-05-30");
  const [line] = now(may).servicos!;
  // What is sold by weight is counted whole: 90 × 7.50 = 675, though the month has two days left.
  // Sharing the difference by days, as with a monthly fee, would charge almost nothing of the
  // correction. The command for services follows the same rule: 200 × 7.50 = 1500.
  const service = { ...line, quantidade: 90 };
  await shop.call(ana, "PUT", `/pedidos/${may.id}/servicos/${line!.id}`, { service });
  expect([april, may].map((cycle) => now(cycle).valorTotal)).toEqual([1027.5, 675]);
  const services = [{ ...now(may).servicos![0], quantidade: 200 }];
  const change = { services, recurrenceType: "MONTHLY", recurrenceIncrement: 1, seen: agreedOn(now(may)) };
  await shop.call(ana, "POST", `/pedidos/${may.id}/contract-services`, change);
  expect([april, may].map((cycle) => now(cycle).valorTotal)).toEqual([1027.5, 1500]);
});

it("something extra in one month's box comes once, also where the next month is there already", async () => {
  at("2032-03-10");
  ana.records(ProdutoSchema).create({ nome: "Vela", un: "UN", valorUnitario: 30, situacao: "ATIVO" }, "vela");
  const march = await make({ startDate: startOf("2032-03-10") });
  await pay(march);
  const april = await renew(march);
  const line = { id: "extra", produtoId: "vela", quantidade: 1 };
  await shop.call(ana, "POST", `/pedidos/${april.id}/produtos`, { productId: line.id, product: line });
  // Made while the candle was still a lasting part, so May has it too and costs 340. Marking it in
  // April afterwards must take it out of May, which exists and is open, and keep it from reaching
  // June.
  const may = await renew(april);
  expect([now(april).valorTotal, may.valorTotal]).toEqual([340, 340]);
  const [extra] = now(april).produtos!;
  const product = { ...extra, thisCycleOnly: true };
  await shop.call(ana, "PUT", `/pedidos/${april.id}/produtos/${extra!.id}`, { product });
  const june = await renew(may);
  expect([april, may, june].map((cycle) => [now(cycle).valorTotal, now(cycle).produtos?.length ?? 0])).toEqual([
    [340, 1],
    [310, 0],
    [310, 0],
  ]);
});

it("what Pix gave off a month that is cancelled after it was paid lowers neither the next one nor a copy of a sale", async () => {
  at("2032-03-10");
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 10 }, "less");
  const payments = [{ formaPagamentoId: "less", valorPago: 279 }];
  const march = await make({ startDate: startOf("2032-03-10") });
  const sale = await make({}, { tipo: "ped", contract: undefined });
  for (const order of [march, sale]) {
    // The method takes off 10 percent, so 279 closes an order of 310. That reduction belongs to
    // the payment: after the cancellation a renewal and a copy both start from 310, not from the
    // lowered total.
    expect((await post(order, "payments", { payments })).situacao).toBe("FECHADO");
    await post(order, "cancel", { reason: "Viagem" });
    expect((await post(order, "clone")).valorTotal).toBe(310);
  }
});

it("gives nothing back for food that was handed over, when the customer wants none from next month on", async () => {
  at("2032-03-10");
  ana.records(ProdutoSchema).create({ nome: "Ração", un: "UN", valorUnitario: 190, situacao: "ATIVO" }, "racao");
  const first = await make({ startDate: startOf("2032-03-10") }, { produtos: [{ produtoId: "racao", quantidade: 1 }] });
  await pay(first);
  const next = await renew(first);
  at("2032-03-25");
  // The food is removed from April, the open cycle. March is paid and its food was delivered whole
  // on the first day, so the sixteen days left of it give no credit.
  await shop.call(ana, "DELETE", `/pedidos/${next.id}/produtos/${next.produtos![0]!.id}`);
  expect([first.valorTotal, now(first).contract!.balance ?? 0, now(next).valorTotal]).toEqual([500, 0, 310]);
  // Days without service make the service cheaper, and not the food.
  const fifty = { ...next, contract: { proporcional: -50 }, produtos: first.produtos };
  expect(chargedOf(fifty)).toEqual([190_00, 260_00]);
  const [line] = next.servicos!;
  // Of the service's 310, half was settled, so half of its commission of 124 is earned: 62. The
  // goods don't enter into that share.
  const paidBack = { ...fifty, contract: { acertado: 155 }, servicos: [{ ...line, comissaoValor: 124 }] };
  expect(earnedOf(paidBack).at(-1)).toBe(62_00);
});

it("tells once that a contract can't go on, of which nothing would be charged any more", async () => {
  at("2027-03-10");
  ana.records(ProdutoSchema).create({ nome: "Filtro", un: "UN", valorUnitario: 20, situacao: "ATIVO" }, "filtro");
  const { numero } = await make({}, { produtos: [{ produtoId: "filtro", quantidade: 1 }] });
  ana.records(ProdutoSchema).hide("filtro");
  at("2027-04-01");
  // Two nights pass and both fail to make the cycle, yet one message is expected. Without
  // remembering that it was told, the run would repeat it each night until someone acts.
  for (let night = 0; night < 2; night++) await renewContracts(clock);
  const told = inboxOf(ana, ana.caller.user!.id!).filter(({ title }) => title!.includes("não foi gerado"));
  expect(told.map(({ title }) => title)).toEqual([`Contrato Nº ${numero}, Rita: o próximo ciclo não foi gerado`]);
});

it("owes a cycle that is paid by boleto on its due date, unless somebody chose another day", async () => {
  at("2027-03-10");
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true }, "slip");
  const slip = { formaPagamentoId: "slip", valorPago: 310 };
  const due = async (payment = {}) => {
    const order = await make({ dueDate: startOf("2027-03-20") }, { pessoa: { id: "rita", nome: "Rita" } });
    // Without a date of its own, the instalment takes the due date of the cycle, 20 March, and
    // neither the day of payment nor the start of the period. A date that is sent with the payment
    // wins.
    await post(order, "payments", { payments: [{ ...slip, ...payment }] });
    return now(order).pagamentos![0].parcelas!.map(({ vencimento }) => dayOf(vencimento!));
  };
  expect([await due(), await due({ parcelas: [{ vencimento: startOf("2027-03-12") }] })]).toEqual([
    ["2027-03-20"],
    ["2027-03-12"],
  ]);
});

it("renews all others when one contract fails, and says so", async () => {
  at("2027-03-10");
  const [broken, whole] = [await make({}, { pessoa: { nome: "Falha" } }), await make()];
  const isBroken = { current: true };
  // The step that is added here stays registered for the tests that follow. It therefore touches
  // only the customer of this test, and the flag switches it off before the last run.
  beforeRenewing((_context, next) => {
    if (isBroken.current && next.pessoa?.nome === "Falha") throw new TypeError("no such thing");
    return next;
  });
  const logged = vi.spyOn(console, "error").mockReturnValue();
  at("2027-04-10");
  // An unexpected error is reported as a general failure and logged, not thrown out of the run.
  // The other contract has its next cycle after the same run, and the failed one gets its own on
  // the next attempt.
  expect((await renewContracts(clock)).problems).toEqual([expect.stringContaining("falha do sistema")]);
  logged.mockRestore();
  expect(now(whole).contract!.recurrenceCreatedId).toBeTruthy();
  isBroken.current = false;
  await renewContracts(clock);
  expect(now(broken).contract!.recurrenceCreatedId).toBeTruthy();
});

it("whoever enrols a pupil anew hears that his old contract goes on, but not of a firm's second machine or a sister", async () => {
  at("2027-03-10");
  const people = ana.records(PersonSchema);
  // The pupil is recorded without a tax number, the firm with one. For the firm a second contract
  // of the same service is ordinary and must raise no message.
  const [pupil, firm] = [
    people.create({ name: "Alice Lima" }),
    people.create({ name: "Padaria Sol", cpfCnpj: "11444777000161" }),
  ].map(({ id, name }) => ({ pessoa: { id, nome: name } }));
  const told = () =>
    inboxOf(ana, ana.caller.user!.id!).filter(
      ({ title }) => title!.startsWith("Alice Lima já tem") || title!.startsWith("Padaria Sol já tem"),
    );
  const named = (obs: string) => ({ ...pupil, servicos: [{ servicoId: "manutencao", quantidade: 1, obs }] });
  const old = await make({}, named("1º ano B: Alice"));
  await make({}, named("1º ano B: Bia"));
  await make({}, firm);
  await make({}, firm);
  expect(told()).toEqual([]);
  // The note on the line names the same child in another class, so this is the old contract
  // enrolled again. Bia's line differs from it in the name, which is what keeps a sister apart
  // although the customer and the service are equal.
  const anew = await make({}, named("2º ano A: Alice"));
  await pay(anew);
  expect(told().map(({ title }) => title)).toEqual([`Alice Lima já tem este serviço no Contrato Nº ${old.numero}`]);
});
