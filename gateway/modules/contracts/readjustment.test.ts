/*
 * Tests of yearly price rises on contracts, run against one company that is set up once and shared
 * from top to bottom. The tests make a plan and contracts through the API, set the date by hand,
 * and let the nightly jobs or a clone make the next cycle. They then compare totals, mails and
 * notices. Records outlive the test that made them, so tests that count mails or notices use
 * persons of their own or clean up. Two tests call the price arithmetic directly, without the API.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  LoteSchema,
  type LoteJson,
  type ReadjustmentPlanJson,
  type SimulaResponseJson,
} from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { formatPhone } from "../../../src/core/format/text.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { risen } from "../../../src/modules/contracts/shared/rising.ts";
import type { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { followUp } from "../messages/shared/sending.ts";
import { cyclesOf } from "./shared/cycles.ts";

let shop: TestCompanies;
let ana: Context;
let clock: Context;
/**
 * The type comes from typeof import, which is erased, so the rules module is not loaded here. It
 * is loaded in beforeAll, once the companies exist.
 */
let readjustByPlan: typeof import("./readjustment.rules.ts").readjustByPlan;
let renewContracts: typeof import("./contracts.rules.ts").renewContracts;
/**
 * Just Date is faked, so real timers and promises go on working while requests are awaited. Noon
 * at -03:00 is 15:00 UTC, which is the same calendar day in both zones. A test may call this again
 * to move on to a later day.
 */
const at = (day: Day) => vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${day}T12:00:00-03:00`) });

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ readjustByPlan } = await import("./readjustment.rules.ts"));
  ({ renewContracts } = await import("./contracts.rules.ts"));
  ana = shop.as("loja.admin");
  // Context is imported as a type and cannot be constructed here, so the class is taken from the
  // running system context. This context names the company but no user, and the tests hand it to
  // the nightly jobs.
  clock = new (shop.system.constructor as typeof Context)(shop.store, { orgId: "loja" });
  // 310 is the register's price. Contracts pass their own unit price, and the test on current
  // register prices relies on this one being 310.
  ana.records(ServicoSchema).create({ nome: "Manutenção", valorUnitario: 310 }, "manutencao");
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
  // A firm has a contract for each of its machines.
  const rita = { name: "Rita", cpfCnpj: "11444777000161", contacts: [{ email: "rita@x.example" }] };
  // Rita is the customer wherever a test names no other, and her mails add up in the shared
  // outbox. The first test expects none at its start, so a test that mails her must not come
  // before it.
  ana.records(PersonSchema).create(rita, "rita");
});
// Without this, the date set by one test would still hold when the next one begins.
afterEach(() => vi.useRealTimers());
afterAll(() => shop.close());

const post = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
const makePlan = async (plan: ReadjustmentPlanJson) =>
  (await post<{ readjustmentPlan: ReadjustmentPlanJson }>("/readjustment-plans", { readjustmentPlan: plan }))
    .readjustmentPlan;
/**
 * By default a monthly contract of Rita's from 2026-03-10, so its first year is over on
 * 2027-03-10. It returns the order as the API answers it, with the ids and number that later calls
 * need.
 */
const contract = async (
  planId: string,
  valorUnitario: number,
  more: ContractJson = {},
  pessoa: PedidoJson["pessoa"] = { id: "rita", nome: "Rita" },
) => {
  // The terms passed in are spread last and replace whole fields. A caller that passes its own
  // readjustment must therefore repeat the planId, or the contract loses its plan.
  const terms: ContractJson = {
    recurrenceType: "MONTHLY",
    recurrenceIncrement: 1,
    startDate: startOf("2026-03-10"),
    readjustment: { planId },
    ...more,
  };
  const pedido: PedidoJson = {
    tipo: "TIPO_CONTRACT",
    pessoa,
    servicos: [{ servicoId: "manutencao", quantidade: 1, valorUnitario }],
    contract: terms,
  };
  return (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido;
};
/**
 * The clone follows the order it is given, so a chain of cycles needs the latest one passed in
 * each time. Prices are carried over from that order unless current prices are asked for.
 */
const renew = async ({ id }: PedidoJson, useCurrentPrices = false) =>
  (await post<{ pedido: PedidoJson }>(`/pedidos/${id}/clone`, { useCurrentPrices })).pedido;

it("raises each contract once, from the next cycle on, after somebody has agreed", async () => {
  at("2027-03-10");
  const plan = await makePlan({
    name: "Anual",
    tipo: "TIPO_REAJUSTE_PERCENTUAL",
    valor: 5,
    arredondamento: "ARREDONDAMENTO_FINAL_90",
    aprovacao: true,
    diasAviso: 40,
  });
  const order = await contract(plan.id!, 310);
  const young = await contract(plan.id!, 310, { startDate: startOf("2026-09-10") });
  const simulate = () => post<SimulaResponseJson>("/readjustment-plans/simulate", { readjustmentPlan: plan });
  // 310 plus 5% is 325.50, which the rounding to a final 90 lifts to 325.90. The contract from
  // September 2026 has run for six months, so it is counted as not yet due and adds nothing to the
  // totals.
  expect(await simulate()).toMatchObject({ quantidade: 1, valorAtual: 310, valorNovo: 325.9, naoVencidos: 1 });
  const { lote } = await post<{ lote: LoteJson }>(`/readjustment-plans/${plan.id}/batches`);
  // A contract sits in one open batch at a time. A second batch for the same plan is refused, so
  // it cannot be raised twice by two batches.
  expect(await outcome(post(`/readjustment-plans/${plan.id}/batches`))).toContain("já estão em um lote aberto");
  expect(mailsTo(shop.store, "rita@x.example")).toHaveLength(0);

  // Two colleagues agree at once.
  await Promise.all([1, 2].map(() => post(`/readjustment-plans/batches/${lote.id}/approve`)));
  // Two runs on the same day after a double approval must still leave a single mail. Approving and
  // the nightly job both have to be repeatable.
  await readjustByPlan(clock);
  await readjustByPlan(clock);
  expect(mailsTo(shop.store, "rita@x.example").map(({ subject }) => subject)).toEqual([
    `Reajuste do contrato ${order.numero}`,
  ]);
  // The first raised cycle is deleted and made again. The new one must show 325.9 with 310 as the
  // previous total: the deletion neither uses up the rise nor lets it be added on top of itself.
  await shop.call(ana, "DELETE", `/pedidos/${(await renew(order)).id}`);
  const april = await renew(order);
  expect([april.valorTotal, april.contract!.readjustmentApplied]).toMatchObject([
    325.9,
    { previousTotal: 310, newTotal: 325.9, planName: "Anual" },
  ]);
  expect(await outcome(post(`/readjustment-plans/${plan.id}/batches`))).toContain(
    "Nenhum contrato deste plano completou o intervalo",
  );
  // The cycle after the raised one stays at 325.9, and the younger contract still renews at its
  // old 310.
  expect([(await renew(april)).valorTotal, (await renew(young)).valorTotal]).toEqual([325.9, 310]);
});

it("raises every contract with the first cycle after its year, however long its cycles are", async () => {
  at("2026-01-05");
  const plan = await makePlan({ name: "Dez por cento", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10, diasAviso: 20 });
  // All four start on the same day but differ in length or in when they are paid. The half-yearly
  // and yearly ones have few cycles, so a rise tied to the wrong one would come many months late.
  const terms: ContractJson[] = [
    { recurrenceType: "MONTHLY" },
    { recurrenceType: "MONTHLY", recurrenceIncrement: 6 },
    { recurrenceType: "YEARLY" },
    { recurrenceType: "MONTHLY", type: "CONTRACT_TYPE_POST_PAID" },
  ];
  const made = [];
  for (const more of terms) made.push(await contract(plan.id!, 100, { startDate: startOf("2026-01-05"), ...more }));
  // The days lie before, around and after the turn of the year on 2027-01-05. On each, the
  // readjustment runs before the renewal, so that a batch already stands when the next cycle is
  // made.
  for (const day of ["2026-06-25", "2026-12-01", "2026-12-10", "2026-12-28", "2027-01-20", "2027-02-05"]) {
    at(day);
    await readjustByPlan(clock);
    await renewContracts(clock);
  }
  const firstRisen = made.map((first) => {
    // Cycles that no longer cost 100 are the raised ones. The first of them must begin on
    // 2027-01-05, read from its previousDueDate, and the set must hold 110 alone: a second rise
    // would add 121.
    const cycles = cyclesOf(clock, first).filter(({ valorTotal }) => valorTotal !== 100);
    return [dayOf(cycles[0]!.contract!.previousDueDate!), new Set(cycles.map(({ valorTotal }) => valorTotal))];
  });
  expect(firstRisen).toEqual(terms.map(() => ["2027-01-05", new Set([110])]));
});

it.each([
  ["BASE_CONTAGEM_CONTRATACAO", ["2027-03-25"]],
  ["BASE_CONTAGEM_ULTIMO_REAJUSTE", ["2027-03-25"]],
  ["BASE_CONTAGEM_DATA_FIXA", []],
] as const)(
  "leaves to others what was raised before contracts came here, unless somebody picks them: %s",
  async (baseContagem, expected) => {
    at("2027-03-10");
    const fixed = { diaFixo: 1, mesFixo: 1 };
    const plan = await makePlan({
      name: baseContagem,
      tipo: "TIPO_REAJUSTE_PERCENTUAL",
      valor: 5,
      baseContagem,
      ...fixed,
    });
    const made = [];
    // On 2027-03-10 the first contract's latest anniversary, 2026-11-10, is four months past,
    // while the second's, 2027-03-25, is still ahead. Only the second is therefore proposed by
    // itself.
    for (const start of ["2024-11-10", "2025-03-25"])
      made.push(await contract(plan.id!, 100, { startDate: startOf(start) }));
    // The changes go into the simulated plan alone; the stored plan stays as it was made. The
    // dates are sorted because the test does not depend on the order of the items.
    const days = async (more: ReadjustmentPlanJson = {}) => {
      const readjustmentPlan = { ...plan, ...more };
      const { itens } = await post<SimulaResponseJson>("/readjustment-plans/simulate", { readjustmentPlan });
      return itens!.map(({ reajusteEm }) => dayOf(reajusteEm!)).toSorted();
    };
    expect(await days()).toEqual(expected);
    const contratos = made.map(({ pessoa, contract: terms }) => ({ personId: pessoa!.id, number: terms!.number }));
    const picked = await days({ abrangencia: "ABRANGENCIA_MANUAL", contratos });
    // Picked by hand, the overdue contract joins in, and its rise falls on its next cycle,
    // 2027-04-10, not back in November. With the fixed date of 1 January already past, even
    // picking brings nothing.
    expect(picked).toEqual(expected.length ? ["2027-03-25", "2027-04-10"] : []);
  },
);

it("tells customers what holds for them by now, and nothing to those who have left or were taken out of the plan", async () => {
  at("2027-03-10");
  const plan = await makePlan({ name: "Com aviso", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10, diasAviso: 10 });
  const made: PedidoJson[] = [];
  for (const name of ["saiu", "reduziu", "negociou"]) {
    ana.records(PersonSchema).create({ name, contacts: [{ email: `${name}@x.example` }] }, name);
    made.push(await contract(plan.id!, 310, {}, { id: name, nome: name }));
  }
  const [left, cheaper, spared] = made as [PedidoJson, PedidoJson, PedidoJson];
  // This run collects all three contracts while they still cost 310. What happens to them
  // afterwards has to be noticed when the notice is due, not read from the batch as it was first
  // made.
  await readjustByPlan(clock);
  await post(`/pedidos/${left.id}/contract-status`, { status: "CONTRACT_STATUS_CANCELED", reason: "Mudou" });
  await post(`/pedidos/${cheaper.id}/contract-services`, {
    services: [{ ...cheaper.servicos![0], valorUnitario: 100 }],
  });
  // The mask names the whole contract, so the other terms are sent along with it. The empty
  // readjustment is what takes the contract out of the plan.
  await shop.call(ana, "PUT", `/pedidos/${spared.id}`, {
    pedido: { contract: { ...spared.contract, readjustment: {} } },
    updateMask: { paths: ["contract"] },
  });
  // Nine days before the cycle of 2027-04-10, and so within the ten days of notice.
  at("2027-04-01");
  await readjustByPlan(clock);
  const told = made.map(({ pessoa }) => mailsTo(shop.store, `${pessoa!.nome}@x.example`).map(({ text }) => text));
  // The amounts are those after the reduction, 100 to 110, not 310 to 341. \s also matches a
  // no-break space between the currency sign and the number.
  expect(told).toEqual([[], [expect.stringMatching(/de R\$\s100,00 para R\$\s110,00/)], []]);
  expect([(await renew(cheaper)).contract!.fullPeriodTotal, (await renew(spared)).valorTotal]).toEqual([110, 310]);
});

it("says once whom no notice reaches, and tells him as soon as he has an address", async () => {
  at("2027-03-10");
  const plan = await makePlan({ name: "Sem endereço", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10, diasAviso: 10 });
  ana.records(PersonSchema).create({ name: "mudo" }, "mudo");
  await contract(plan.id!, 310, {}, { id: "mudo", nome: "mudo" });
  // Three nights, two of them within the notice period, must leave one notice between them.
  for (const day of ["2027-03-20", "2027-04-01", "2027-04-02"]) {
    at(day);
    await readjustByPlan(clock);
  }
  const notices = ana.records(NotificationSchema).list();
  expect(notices.map(({ body }) => body)).toEqual([expect.stringMatching(/^mudo, contrato nº \d+: sem e-mail$/)]);
  ana.records(PersonSchema).update("mudo", { name: "mudo", contacts: [{ email: "mudo@x.example" }] });
  // With an address on record the mail goes out on the next run, and the run after that must not
  // send it again.
  for (const day of ["2027-04-03", "2027-04-04"]) {
    at(day);
    await readjustByPlan(clock);
  }
  expect(mailsTo(shop.store, "mudo@x.example")).toHaveLength(1);
  // The notices are removed because the index test below expects the company's whole list to hold
  // just its own.
  for (const { id } of notices) ana.records(NotificationSchema).remove(id!);
});

it("raises nothing any more once its plan is switched off, and keeps a plan that contracts follow", async () => {
  at("2027-03-10");
  const plan = await makePlan({ name: "Desligado", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 5 });
  // Inside this test, risen is an order and hides the imported function of the same name.
  const [risen, waiting] = [await contract(plan.id!, 100), await contract(plan.id!, 100)];
  await post(`/readjustment-plans/${plan.id}/batches`);
  // The plan asks for no approval, so the batch takes effect at once and 100 becomes 105.
  expect((await renew(risen)).valorTotal).toBe(105);
  const off: ReadjustmentPlanJson = { ...plan, situacao: "SITUACAO_INATIVO" };
  await shop.call(ana, "PUT", `/readjustment-plans/${plan.id}`, { readjustmentPlan: off });
  // This contract is in the same batch, but it renews after the plan was switched off and keeps
  // its 100.
  expect((await renew(waiting)).valorTotal).toBe(100);
  const simulated = await post<SimulaResponseJson>("/readjustment-plans/simulate", { readjustmentPlan: off });
  expect(simulated).toMatchObject({ quantidade: 0, itens: [] });
  // The plan cannot be deleted while contracts point to it, and both still do, the raised one
  // included.
  expect(await outcome(shop.call(ana, "DELETE", `/readjustment-plans/${plan.id}`))).toContain("2 contratos seguem");
});

it("approved late, raises the cycle that was made meanwhile, unless something was paid of it", async () => {
  at("2027-02-20");
  const plan = await makePlan({ name: "Tarde", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 5, aprovacao: true });
  const [open, paid] = [await contract(plan.id!, 100), await contract(plan.id!, 100)];
  const { lote } = await post<{ lote: LoteJson }>(`/readjustment-plans/${plan.id}/batches`);
  // Both cycles are made while the batch still waits for approval, so they cost the old 100.
  const [march, begun] = [await renew(open), await renew(paid)];
  const valorPago = begun.valorTotal;
  await post(`/pedidos/${begun.id}/payments`, { payments: [{ formaPagamentoId: "pix", valorPago }] });
  at("2027-03-05");
  const { lotes } = await post<{ lotes: LoteJson[] }>("/readjustment-plans/batches/list", { planId: plan.id });
  // The unpaid cycle can still be raised, so its rise stays on 2027-03-10. The payment fixes the
  // other one's price and moves its rise one cycle on, to 2027-04-10.
  expect(lotes[0]!.itens!.map(({ reajusteEm }) => dayOf(reajusteEm!)).sort()).toEqual(["2027-03-10", "2027-04-10"]);
  await post(`/readjustment-plans/batches/${lote.id}/approve`);
  // Reads the stored order again, since the answers kept from the renewals predate the approval.
  const now = ({ id = "" }: PedidoJson) => ana.records(PedidoSchema).get(id);
  expect([now(march).valorTotal, now(march).contract!.readjustmentApplied]).toMatchObject([
    105,
    { previousTotal: 100, newTotal: 105 },
  ]);
  // The paid cycle stays at 100 and the one after it costs 105, so the rise is put off, not lost.
  expect([now(begun).valorTotal, (await renew(begun)).valorTotal]).toEqual([100, 105]);
});

it("raises a contract once, also if a pause takes back the cycle that costs more before it begins", async () => {
  at("2027-03-01");
  const plan = await makePlan({ name: "Férias", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 5 });
  const order = await contract(plan.id!, 100);
  await readjustByPlan(clock);
  expect((await renew(order)).valorTotal).toBe(105);
  const become = (status: string) => post(`/pedidos/${order.id}/contract-status`, { status, reason: "Férias" });
  // Suspending takes back the raised cycle that has not begun. After the contract is active again,
  // its replacement must cost 105, and so must the one after it; a second rise would give 110.25.
  await become("CONTRACT_STATUS_SUSPENDED");
  await become("CONTRACT_STATUS_ACTIVE");
  await readjustByPlan(clock);
  const april = await renew(ana.records(PedidoSchema).get(order.id!));
  expect([april.valorTotal, (await renew(april)).valorTotal]).toEqual([105, 105]);
});

it("raises nobody again whose price somebody has raised himself since his year was over", async () => {
  at("2027-06-01");
  const byHand = await contract("", 780, { startDate: startOf("2026-07-01"), dueDate: startOf("2027-06-01") });
  at("2027-07-01");
  const next = await renew(byHand);
  const [line] = next.servicos!;
  // 826.80 is 780 plus 6%, the very rise the plan would bring. It is entered by hand on the cycle
  // from July 2027, once the first year is over, and before the contract joins the plan.
  await post(`/pedidos/${next.id}/contract-services`, { services: [{ ...line, valorUnitario: 826.8 }] });
  at("2027-09-14");
  const plan = await makePlan({ name: "Todos", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 6, intervaloMeses: 12 });
  const readjustment = { planId: plan.id };
  await shop.call(ana, "PUT", `/pedidos/${next.id}`, {
    pedido: { contract: { ...next.contract, readjustment } },
    updateMask: { paths: ["contract"] },
  });
  // The hand-made rise counts as this year's, so the contract is listed as not yet due although it
  // started more than twelve months ago.
  expect(await post("/readjustment-plans/simulate", { readjustmentPlan: plan })).toMatchObject({
    quantidade: 0,
    naoVencidos: 1,
  });
});

it("raises nobody again whose price somebody has raised himself some weeks before his year is over, in any year", async () => {
  at("2027-04-20");
  const plan = await makePlan({ name: "Anual", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10, intervaloMeses: 12 });
  const terms = { startDate: startOf("2026-06-10"), dueDate: startOf("2027-05-10") };
  const [early, other] = [await contract(plan.id!, 300, terms), await contract(plan.id!, 200, terms)];
  const due = async () => {
    const request = { readjustmentPlan: plan, todos: true };
    const { itens = [] } = await post<SimulaResponseJson>("/readjustment-plans/simulate", request);
    return itens.map(({ valorAtual, reajusteEm }) => [valorAtual, dayOf(reajusteEm!)]).toSorted();
  };
  const raise = async (order: PedidoJson, valorUnitario: number) => {
    const [line] = order.servicos!;
    await post(`/pedidos/${order.id}/contract-services`, { services: [{ ...line, valorUnitario }] });
  };
  at("2027-05-05");
  await raise(early, 330);
  // Raised on 2027-05-05, five weeks before its year ends, the first contract skips 2027-06-10 and
  // is next due a year later. The untouched one keeps its date.
  expect(await due()).toEqual([
    [200, "2027-06-10"],
    [330, "2028-06-10"],
  ]);
  await readjustByPlan(clock);
  at("2027-05-10");
  await readjustByPlan(clock);
  at("2028-05-02");
  await renewContracts(clock);
  const latest = cyclesOf(ana, other).at(-1)!;
  // By now the untouched contract has had its regular rise, 200 to 220. Raising it to 240 by hand
  // in May 2028 must then skip June 2028 in the same way, so the rule holds beyond the first year.
  expect(latest.valorTotal).toBe(220);
  await raise(latest, 240);
  expect((await due()).find(([value]) => value === 240)).toEqual([240, "2029-06-10"]);
});

it("leaves the price of a contract that was entered ahead of its new year", async () => {
  at("2027-01-20");
  const plan = await makePlan({
    name: "Mensalidades",
    tipo: "TIPO_REAJUSTE_PERCENTUAL",
    valor: 8,
    baseContagem: "BASE_CONTAGEM_DATA_FIXA",
    diaFixo: 1,
    mesFixo: 2,
  });
  const terms = { startDate: startOf("2026-02-01"), dueDate: startOf("2027-02-10") };
  await contract(plan.id!, 972, terms);
  const request = { readjustmentPlan: plan, todos: true };
  const { itens } = await post<SimulaResponseJson>("/readjustment-plans/simulate", request);
  // The contract is entered twelve days before the plan's fixed date of 1 February, with its first
  // due date after it. Its 972 is taken as the new year's price, so the first rise comes in 2028,
  // not on 2027-02-01.
  expect(itens!.map(({ reajusteEm }) => dayOf(reajusteEm!))).toEqual(["2028-02-01"]);
});

it("goes by the published months of an index, and by none that is missing", async () => {
  at("2027-03-10");
  const plan = await makePlan({ name: "Índice", tipo: "TIPO_REAJUSTE_INDICE", indice: "INDICE_IPCA", adicional: 2 });
  await contract(plan.id!, 200);
  const simulate = (more: ReadjustmentPlanJson = {}) =>
    post<SimulaResponseJson>("/readjustment-plans/simulate", { readjustmentPlan: { ...plan, ...more } });
  // The months on record end with December 2025, so the simulation answers with a warning that
  // says how far they reach.
  expect(await simulate()).toMatchObject({ aviso: expect.stringContaining("vai até 12/2025") });
  // Each night finds it missing; its keeper hears of it once.
  for (let night = 0; night < 2; night++) await readjustByPlan(clock);
  expect(
    ana
      .records(NotificationSchema)
      .list()
      .map(({ title }) => title),
  ).toEqual(["Índice: reajuste parado"]);
  // Thirteen months are entered, January 2026 to January 2027, though the rise uses twelve of
  // them.
  const months = [...Array.from({ length: 12 }, (_, index) => `2026-${String(index + 1).padStart(2, "0")}`), "2027-01"];
  for (const mes of months)
    await post("/readjustment-plans/indices", { indiceMes: { indice: "INDICE_IPCA", mes, valor: 0.4 } });
  // Twelve months of 0.4% compound to 4.91%, and the additional 2 points make 6.91%: 200 becomes
  // 213.82. Thirteen months would give more.
  expect(await simulate()).toMatchObject({ valorNovo: 213.82, aviso: "" });
  // The cap of 5 holds for index and addition together, so 200 becomes 210.
  expect((await simulate({ teto: 5 })).valorNovo).toBe(210);
});

// Each row starts from 200. The own 3% gives 206 although the item has 8% and the plan 5%; without
// it the item's 8% gives 216. In the last row 5.1% makes 210.20, which goes up to 211.
it.each<[string, ReadjustmentPlanJson, ContractJson, number]>([
  ["a fixed amount", { tipo: "TIPO_REAJUSTE_VALOR", valor: 12.5 }, {}, 212.5],
  [
    "the contract's own percentage before the item's",
    { tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 5, percentuaisItens: [{ itemId: "manutencao", percentual: 8 }] },
    { readjustment: { type: "TIPO_REAJUSTE_PERCENTUAL", value: 3 } },
    206,
  ],
  [
    "the item's percentage before the plan's",
    { tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 5, percentuaisItens: [{ itemId: "manutencao", percentual: 8 }] },
    {},
    216,
  ],
  [
    "whole reais",
    { tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 5.1, arredondamento: "ARREDONDAMENTO_REAL_ACIMA" },
    {},
    211,
  ],
])("takes %s", async (_name, plan, terms, expected) => {
  at("2027-03-10");
  const { id = "" } = await makePlan({ name: "Outro", ...plan });
  // Rows without terms of their own spread undefined, which adds no fields, so just the planId is
  // left.
  await contract(id, 200, { readjustment: { ...terms.readjustment, planId: id } });
  expect(
    (await post<SimulaResponseJson>("/readjustment-plans/simulate", { readjustmentPlan: { ...plan, id } })).valorNovo,
  ).toBe(expected);
});

it("raises what costs cents and their fractions, as a copy does, by no more than its percentage", () => {
  const copies = { servicoId: "copia", quantidade: 10_000, valorUnitario: 0.045 };
  // 0.045 plus 5% is 0.04725, kept to four decimals as 0.0473. Rounded to cents it would be 0.05,
  // a rise of about 11%.
  expect(risen(copies, { percentual: 5 }, 0).valorUnitario).toBe(0.0473);
  // A fixed 10 spread over 10,000 copies adds 0.001 to each, so 0.045 becomes 0.046.
  expect(risen(copies, { valorFixo: 10 }, 10_00).valorUnitario).toBe(0.046);
});

it("who pays a tenth less goes on doing so: his price rises by the percentage that was told", () => {
  const line = { servicoId: "curso", valorUnitario: 350, quantidade: 1, descontoValor: 35 };
  // Price and discount both rise by 6%, so the net 315 becomes 333.90, which is also 6% more. A
  // discount left at 35 would raise the net price by more than that.
  expect(risen(line, { percentual: 6 }, 0)).toMatchObject({ valorUnitario: 371, descontoValor: 37.1 });
  // With a fixed amount the discount stays as it is, so the net price goes from 315 to 325,
  // exactly the 10.
  expect(risen(line, { valorFixo: 10 }, 10_00)).toMatchObject({ valorUnitario: 360, descontoValor: 35 });
});

it.each([
  ["is agreed on", false],
  ["waits for approval", true],
])("raises nobody once more whose price somebody raises himself while the readjustment %s", async (_, aprovacao) => {
  at("2027-04-05");
  const plan = await makePlan({ name: "Dez", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10, diasAviso: 20, aprovacao });
  const terms = { startDate: startOf("2026-06-10"), dueDate: startOf("2027-04-10") };
  const email = `ugo-${aprovacao}@x.example`;
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Ugo", contacts: [{ email }] }).id };
  const order = await contract(plan.id!, 300, terms, pessoa);
  const may = await renew(order);
  at("2027-05-12");
  await readjustByPlan(clock);
  const [line] = may.servicos!;
  // The first change sets the price to 330, the second repeats it with a quantity of two. The
  // later change of quantity must not make the price count as not yet raised.
  for (const more of [{}, { quantidade: 2 }])
    await shop.call(ana, "PUT", `/pedidos/${may.id}/servicos/${line!.id}`, {
      service: { ...line, valorUnitario: 330, ...more },
    });
  // The run on 2027-05-12 has made a batch in both cases, before the price was changed. The batch
  // therefore still holds a contract that must no longer be raised.
  const lote = ana.records(LoteSchema).first({ match: { planId: plan.id } })!;
  if (aprovacao) await post(`/readjustment-plans/batches/${lote.id}/approve`);
  // 2027-05-25 lies within the twenty days of notice, and 2027-06-10 is when the rise would have
  // begun.
  for (const day of ["2027-05-25", "2027-06-10"] as const) {
    at(day);
    await readjustByPlan(clock);
    await renewContracts(clock);
  }
  // Two at 330 make 660. Another 10% on top would show here as 726.
  expect(cyclesOf(ana, order).at(-1)!.valorTotal).toBe(660);
  // Nobody is told of a price that stays.
  expect(mailsTo(shop.store, email)).toHaveLength(0);
});

it("raises contracts also where each cycle has the register's prices", async () => {
  at("2027-05-05");
  // In this mode a renewal takes the register's price, which is still 310. The rise must not be
  // lost when the next cycle is priced anew.
  const vendas = { contractSettings: { renewPricingMode: "CONTRACT_RENEW_PRICING_CURRENT" as const } };
  const config = ana.records(ConfigSchema).create({ nome: "Loja", vendas }, "loja");
  const plan = await makePlan({ name: "Dez", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10 });
  const terms = { startDate: startOf("2026-06-10"), dueDate: startOf("2027-05-10") };
  const order = await contract(plan.id!, 310, terms);
  for (const day of ["2027-05-12", "2027-06-10", "2027-07-10"] as const) {
    at(day);
    await readjustByPlan(clock);
    await renewContracts(clock);
  }
  const totals = cyclesOf(ana, order).map(({ valorTotal }) => valorTotal);
  // The first cycle keeps 310 and the later ones cost 341: none falls back to the register's
  // price, and none is raised twice.
  expect([totals[0], new Set(totals.slice(1))]).toEqual([310, new Set([341])]);
  // The setting belongs to the whole company and would change how renewals are priced in the tests
  // that follow.
  ana.records(ConfigSchema).remove(config.id!);
});

it("tells nobody by WhatsApp of a rise that was cancelled while his message waited for its turn", async () => {
  at("2027-03-10");
  const zap = { name: "zap", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" } as const;
  ana.records(IntegrationSchema).create(zap, "zap");
  const terms = { tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 90, diasAviso: 40, aprovacao: true } as const;
  const plan = await makePlan({ name: "Errado", ...terms, canais: ["CANAL_WHATSAPP"] });
  const phones = ["31988887771", "31988887772", "31988887773"];
  for (const phone of phones) {
    ana.records(PersonSchema).create({ name: phone, contacts: [{ phone }] }, phone);
    await contract(plan.id!, 310, {}, { id: phone, nome: phone });
  }
  const { lote } = await post<{ lote: LoteJson }>(`/readjustment-plans/${plan.id}/batches`);
  await post(`/readjustment-plans/batches/${lote.id}/approve`);
  // Messages are looked up by the formatted phone number, the form in which the outbox holds the
  // recipient.
  const told = () => phones.flatMap((phone) => mailsTo(shop.store, formatPhone(phone))).length;
  // Approval sends to one of the three customers right away; the other two messages wait for their
  // turn.
  expect(told()).toBe(1);
  await post(`/readjustment-plans/batches/${lote.id}/cancel`);
  at("2027-03-11");
  // A day later the waiting messages would be due. Whether a message still holds has to be checked
  // when its turn comes, so the count stays at one after the cancellation.
  followUp(ana);
  expect(told()).toBe(1);
});
