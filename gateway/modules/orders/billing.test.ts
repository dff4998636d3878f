/*
 * Drives billing plans from end to end: contracts and receivables are made in a test company,
 * plans charge them, and the results are read back from billing records, messages, mails and the
 * user's inbox. Plans are kept and simulated through the same routes a user would call, while
 * runPlan charges one plan for a given day and tickPlans does whatever the current clock asks for,
 * so tests that use it fake the date. One company serves the whole suite, and what a test leaves
 * behind is seen by the next. That is why many tests first remove the saved plans, and why they
 * work in months or years of their own.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { BillingSchema } from "#schema/billing/billing_pb.js";
import { BillingPlanSchema, type BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import type { BoletoJson } from "#schema/boleto/boleto_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { SimulaClienteSemComprarResponseJson, SimulaCobrancaResponseJson } from "#schema/pedido/tools_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { bookPayment, makeTitles, titles } from "../titles/shared/titles.ts";
import { orders } from "./shared/orders.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * Types alone are imported here, which loads nothing at run time. The functions themselves come
 * from the dynamic import in beforeAll, after the company has been made.
 */
let runPlan: typeof import("./billing.rules.ts").runPlan;
let tickPlans: typeof import("./billing.rules.ts").tickPlans;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ runPlan, tickPlans } = await import("./billing.rules.ts"));
  ana = shop.as("loja.admin");
  ana.records(ServicoSchema).create({ nome: "Limpeza", valorUnitario: 100 }, "limpeza");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  // Rita has two addresses, and just the second is marked for billing, so a test can tell which
  // rule chose the recipient. João gets no contact at all: he is the customer whom no charge can
  // reach.
  const contacts = [{ email: "rita@quieto.example" }, { email: "contas@quieto.example", receivesBilling: true }];
  ana.records(PersonSchema).create({ name: "Rita Prado", tags: [{ value: "customer" }], contacts }, "rita");
  ana.records(PersonSchema).create({ name: "João Lima", tags: [{ value: "customer" }] }, "joao");
});
afterAll(() => shop.close());

const post = <T>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
/**
 * Makes a contract worth 100, one unit of the service created in beforeAll, due on the given date.
 * The order itself carries an address for Rita alone; for others a charge has to find one among
 * the person's contacts.
 */
const contract = async (pessoa: string, dueDate: string) => {
  const pedido = {
    tipo: "TIPO_CONTRACT",
    pessoa: { id: pessoa, nome: pessoa, email: pessoa === "rita" ? "rita@quieto.example" : "" },
    servicos: [{ servicoId: "limpeza", quantidade: 1 }],
    contract: { dueDate },
  };
  return (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido;
};
/**
 * Days count from the due date: -2 is two days before it and 3 is three days after. A contract due
 * on 10 May is thus charged on 8 and 13 May, one due on 20 May on 18 and 23 May.
 */
const plan: BillingPlanJson = {
  name: "Mensalidades",
  diasDeEnvio: [-2, 3],
  destinatario: "DESTINATARIO_CONTATOS_COBRANCA",
};
/**
 * Asks whom a plan would charge on a day, without sending. Noon at -03:00 keeps the moment on the
 * same calendar day in UTC too. With proxima the answer moves on to the next day that has charges.
 */
const simulate = (billingPlan: BillingPlanJson, data: string, proxima = false) =>
  post<SimulaCobrancaResponseJson>("/pedidos/simula-cobranca", {
    billingPlan,
    data: `${data}T12:00:00-03:00`,
    proxima,
  });

it("tells whom a plan charges, and charges each document once a day", async () => {
  const [first] = [
    await contract("rita", "2031-05-10T12:00:00-03:00"),
    await contract("joao", "2031-05-20T12:00:00-03:00"),
  ];
  // 9 May lies between the days of both contracts: Rita's are 8 and 13 May, João's 18 and 23 May.
  // The empty answer has to come with its reason.
  expect(await simulate(plan, "2031-05-09")).toMatchObject({
    itens: [],
    semEnvio: "Nenhum documento tem cobrança marcada para este dia.",
  });
  // From 9 May the next charge is Rita's on the 13th, three days after her due date. The date
  // comes back as midnight at -03:00, which is 03:00 in UTC.
  expect(await simulate(plan, "2031-05-09", true)).toMatchObject({
    itens: [{ pedidoId: first.id, valor: 100 }],
    valorTotal: 100,
    semEnvio: "",
    data: "2031-05-13T03:00:00.000Z",
  });
  // João's contract is due on the 20th, so -2 gives the 18th. As he can't be reached, his 100 is
  // listed under semContato and stays out of the total.
  expect(await simulate(plan, "2031-05-18")).toMatchObject({
    itens: [],
    valorTotal: 0,
    semContato: [{ nome: "João Lima", valor: 100 }],
    semEnvio: "Os clientes estão sem contato para os canais do plano.",
  });

  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", { billingPlan: plan });
  // Once the general plan is saved, the same days set for Rita alone are closer to her and win her
  // contract from it, so no document counts as taken by another plan.
  expect(await simulate({ ...plan, pessoaId: "rita" }, "2031-05-13")).toMatchObject({
    itens: [{ pedidoId: first.id }],
    comOutroPlano: 0,
  });
  // The unsaved copy of the plan has no id, so the saved one counts as another plan and holds both
  // pending contracts, João's included, though his isn't due for a charge on this day.
  expect(await simulate(plan, "2031-05-13")).toMatchObject({
    itens: [],
    comOutroPlano: 2,
    semEnvio: "Outro plano já cobra todos os documentos pendentes.",
  });

  // By hand and by the clock at once.
  const runs = await Promise.all([1, 2, 3].map(() => runPlan(ana, billingPlan, "2031-05-13")));
  // Which of the three simultaneous runs gets to send is left open, so the results are sorted with
  // the sender first. The losers must end quietly, with nothing sent and no problem reported.
  expect(runs.toSorted((one, other) => other.sent - one.sent)).toEqual([
    { sent: 1, problems: [] },
    { sent: 0, problems: [] },
    { sent: 0, problems: [] },
  ]);
  // The order names rita@, but this plan asks for billing contacts, so the one message goes to
  // contas@ alone.
  expect(
    ana
      .records(MessageSchema)
      .list({ match: { documentId: first.id } })
      .map(({ participantIds }) => participantIds),
  ).toEqual([["contas@quieto.example"]]);
  expect(orders(ana).get(first.id!).billing?.history).toHaveLength(1);
  // Each day on which the plan charges it finds the same, and its owner reads of it once.
  for (let time = 0; time < 2; time++)
    expect(await runPlan(ana, billingPlan, "2031-05-18")).toMatchObject({
      sent: 0,
      problems: [expect.stringMatching(/^João Lima: .*sem contato/)],
    });
  // Both runs of 18 May report João as a problem, yet the inbox may hold a single notice:
  // repeating a run must not repeat the news.
  const told = inboxOf(ana, ana.user.id!).filter(({ title }) => title === "Mensalidades: 1 cobrança não saiu");
  expect(told).toHaveLength(1);
});

it("goes on charging who has left for the month that had begun, and nobody whose contract is suspended", async () => {
  // Only Date is faked. Timers stay real, so awaited calls that depend on them still finish.
  // Months count from 0 in this constructor: 4 is May.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2030, 4, 10, 10) });
  const stops = { left: "CONTRACT_STATUS_CANCELED", paused: "CONTRACT_STATUS_SUSPENDED" };
  const due = "2030-05-10T12:00:00-03:00";
  const [left, paused] = [await contract("rita", due), await contract("rita", due)];
  // The clock moves two days past the due date before the statuses change. The cancelled
  // contract's month has therefore begun and is still owed, which a cancellation before the 10th
  // would not show.
  vi.setSystemTime(new Date(2030, 4, 12, 10));
  for (const [{ id }, status] of [[left, stops.left] as const, [paused, stops.paused] as const])
    await post(`/pedidos/${id}/contract-status`, { status, reason: "Viagem" });
  // Narrowing the plan to Rita keeps the plan saved by the first test from claiming her contracts.
  // 13 May is three days after the due date, and the match demands exactly one item: the cancelled
  // contract, not the suspended one.
  expect((await simulate({ ...plan, pessoaId: "rita" }, "2030-05-13")).itens).toMatchObject([{ pedidoId: left.id }]);
  // Left in place, these contracts would turn up among Rita's documents in the tests that follow.
  for (const { id } of [left, paused]) orders(ana).remove(id!);
  vi.useRealTimers();
});

it("keeps no plan whose charges never go out, and one that charges nothing takes nobody from others", async () => {
  // Turns a refusal into its text, so that each case can check the reason given to the user and
  // not merely that saving failed.
  const keep = (billingPlan: BillingPlanJson) => outcome(post("/billing-plans", { billingPlan }));
  expect(await keep({ ...plan, diasDeEnvio: [] })).toContain("Escolha os dias");
  expect(await keep({ ...plan, diasDeEnvio: [90] })).toContain("depois de 60 dias");
  // The shared plan also sends two days before. For this kind of document the refusal says that
  // days count from its creation, and no charge can come before that.
  expect(await keep({ ...plan, tipoDocumento: "ped" })).toContain("a partir da criação");
  // Written straight into the records, since the route would refuse a plan without days. It names
  // Rita and so would be closer to her than the general plan, but a plan that charges nothing must
  // not shield her from it.
  const idle = ana.records(BillingPlanSchema).create({ name: "Vazio", pessoaId: "rita" });
  // With a date that the form shows for fixed days alone.
  const mine = {
    ...ana.records(BillingPlanSchema).first({ match: { name: "Mensalidades" } }),
    cobrarAPartirDe: "2031-12-01T12:00:00-03:00",
  };
  // The start date of December lies long after the simulated May, yet Rita is charged, because it
  // doesn't count for days around the due date. The plan keeps its saved id here and so doesn't
  // count itself as another plan.
  expect(await simulate(mine, "2031-05-08")).toMatchObject({ itens: [{ pessoaId: "rita" }], comOutroPlano: 0 });
  ana.records(BillingPlanSchema).remove(idle.id!);
});

it("charges nobody twice on a day because a closer plan was made since, or the same one anew", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2032, 4, 10, 10) });
  const order = await contract("rita", "2032-05-10T12:00:00-03:00");
  // Saves a plan and runs it at once for 10 May 2032, the contract's due date. All three plans of
  // this test charge on day 0, so each of them would have reason to send.
  const run = async (billingPlan: BillingPlanJson) => {
    const made = (await post<{ billingPlan: BillingPlanJson }>("/billing-plans", { billingPlan })).billingPlan;
    await runPlan(ana, made, "2032-05-10");
    return made;
  };
  const daily: BillingPlanJson = { name: "Do dia", diasDeEnvio: [0] };
  const first = await run(daily);
  const closer = await run({ ...daily, pessoaId: "rita" });
  // With both plans deleted, the last one is made anew under no rival. What stops it from charging
  // again must therefore be the charge already made, not another plan's claim.
  for (const { id } of [first, closer]) await shop.call(ana, "DELETE", `/billing-plans/${id}`);
  const last = await run(daily);
  await shop.call(ana, "DELETE", `/billing-plans/${last.id}`);
  vi.useRealTimers();
  // Three runs by three plans leave one message for the contract: the first run's.
  expect(ana.records(MessageSchema).count({ match: { documentId: order.id } })).toBe(1);
});

it("asks once for what two colleagues and a plan charge at the same time", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2033, 4, 10, 9, 55) });
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const { id } = await contract("rita", "2033-05-10T12:00:00-03:00");
  // Bia takes over the fields of the current user and differs in name and login. The id that
  // create returns is what lets the test act as her.
  const { id: bia = "" } = shop.system.users.create({
    ...ana.user,
    id: "",
    name: "Bia",
    username: "bia@quieto.example",
  });
  const charge = (who: Context, email: string) =>
    outcome(shop.call(who, "POST", "/pedidos/send-payment-link", { ids: [id], email, channel: "email" }));
  expect(await charge(ana, "rita@quieto.example")).toBe("done");
  // A colleague who asks for the same document at the same address is told that it was just sent.
  // The next call shows that the limit goes by address: another recipient still gets the charge.
  expect(await charge(shop.as(bia), "rita@quieto.example")).toContain("acabou de enviar esta cobrança");
  expect(await charge(shop.as(bia), "socio@quieto.example")).toBe("done");
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "No dia", diasDeEnvio: [0, 3] },
  });
  // The plan's day 0 is today, but people have already charged this contract by hand. The run
  // counts that as done and reports neither a charge nor a problem.
  expect(await runPlan(ana, billingPlan, "2033-05-10")).toEqual({ sent: 0, problems: [] });
  vi.setSystemTime(new Date(2033, 4, 13, 10));
  // Charges by hand take the place of that day's charge alone. Three days after the due date the
  // plan sends as usual.
  expect(await runPlan(ana, billingPlan, "2033-05-13")).toEqual({ sent: 1, problems: [] });
  await shop.call(ana, "DELETE", `/billing-plans/${billingPlan.id}`);
  orders(ana).remove(id!);
  vi.useRealTimers();
});

it("goes on when whoever made the plan has left, and writes to nobody at night", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2034, 4, 8, 12) });
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const { id } = await contract("rita", "2034-05-10T12:00:00-03:00");
  const { id: leo = "" } = shop.system.users.create({
    ...ana.user,
    id: "",
    name: "Léo",
    username: "leo@quieto.example",
  });
  // Léo saves the plan himself, so it belongs to a user who is deleted below. The tick in between
  // runs while he still exists; after that the plan has to work without him.
  await shop.call(shop.as(leo), "POST", "/billing-plans", { billingPlan: { name: "No dia", diasDeEnvio: [0] } });
  await tickPlans(shop.store);
  await shop.call(ana, "DELETE", `/users/${leo}`);
  const sent = [];
  for (const [day, hour] of [
    [9, 12],
    // The system was off until the evening.
    [10, 23],
    [11, 10],
  ] as const) {
    vi.setSystemTime(new Date(2034, 4, day, hour));
    await tickPlans(shop.store);
    // Counts all charges of the contract so far, not those of this tick. The expected 0, 0, 1
    // reads: nothing on the 9th, nothing on the due date because it was already 23:00, and the
    // missed charge at 10:00 on the 11th.
    sent.push(ana.records(BillingSchema).count({ match: { originId: id } }));
  }
  vi.useRealTimers();
  orders(ana).remove(id!);
  expect(sent).toEqual([0, 0, 1]);
});

it("charges on the next morning where the system is off at the plan's hour", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2035, 4, 9, 12) });
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const { id } = await contract("rita", "2035-05-10T12:00:00-03:00");
  // The plan sends at 19:00, but the clock below stands at noon on each tick. On the 10th its hour
  // hasn't come yet, so the charge of that day has to be made up later.
  await post("/billing-plans", { billingPlan: { name: "À noite", diasDeEnvio: [0], hora: 19 } });
  const sent = [];
  for (const day of [9, 10, 11, 12]) {
    vi.setSystemTime(new Date(2035, 4, day, 12));
    await tickPlans(shop.store);
    sent.push(ana.records(BillingSchema).count({ match: { originId: id } }));
  }
  vi.useRealTimers();
  orders(ana).remove(id!);
  // The list holds running totals. A last value of 1 means that the missed charge went out, and
  // that the ticks after it didn't send it again.
  expect(sent.at(-1)).toBe(1);
});

it("charges a customer's documents together on fixed days", async () => {
  const made = [
    await contract("rita", "2031-06-10T12:00:00-03:00"),
    await contract("rita", "2031-06-20T12:00:00-03:00"),
  ];
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  // The plan charges on the 25th whatever is owed, not on days around each due date. The start of
  // 1 June keeps out the May contracts that the first test left unpaid; with them the sum would
  // not be 200.
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: {
      name: "Dia 25",
      agenda: "AGENDA_DIA_DO_MES",
      diasDoMes: [25],
      cobrarAPartirDe: "2031-06-01T12:00:00-03:00",
    },
  });
  expect(await runPlan(ana, billingPlan, "2031-06-25")).toEqual({ sent: 1, problems: [] });
  const charges = ana.records(BillingSchema).list({ match: { originId: made.map(({ id }) => id!) } });
  // Each contract keeps its own billing record, while both point to the same message: two records,
  // one distinct messageId.
  expect([charges.length, new Set(charges.map(({ messageId }) => messageId)).size]).toEqual([2, 1]);
  const message = ana.records(MessageSchema).get(charges[0]!.messageId!);
  expect(message.content).toContain("200,00");
  // The id in the message's link is all that the customer's page needs. The page has to show both
  // contracts and their sum, though a billing record belongs to one document.
  const page = /ja-paguei\/loja\/([\w-]+)/.exec(message.content!)![1]!;
  expect(await shop.call(ana, "GET", `/public/billings/loja/${page}`, {})).toMatchObject({
    document: "2 documentos",
    value: 200,
    documents: made.map(({ numero }) => ({ document: `Contrato nº ${numero}`, value: 100 })),
  });
  // Of one he has paid a part since, and of neither he tells twice.
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "parte");
  // Of 200 owed, 30 is paid now, so the claim that follows must speak of the remaining 170, not of
  // the sum in the message.
  const part = { payments: [{ formaPagamentoId: "parte", valorPago: 30 }] };
  await post(`/pedidos/${made[0]!.id}/payments`, part);
  // A customer may click twice. Both billing records end up as claimed, but the inbox gets one
  // notice for the two clicks.
  for (const _click of [1, 2]) await post(`/public/billings/loja/${page}/claim`, {});
  expect(ana.records(BillingSchema).list({ match: { status: "BILLING_STATUS_PAYMENT_CLAIMED" } })).toHaveLength(2);
  expect(inboxOf(ana, ana.user.id!).filter(({ body }) => body?.includes("170,00 chegou"))).toHaveLength(1);
  // Who says that he has paid is left in peace, by other plans too.
  ana.records(BillingPlanSchema).remove(billingPlan.id!);
  // Ten days after 20 June is 30 June, so this plan would charge the second contract on that very
  // day. The customer's claim holds it back, although it was made on another plan's message.
  const { billingPlan: other = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "Dez dias depois", diasDeEnvio: [10], cobrarAPartirDe: "2031-06-01T12:00:00-03:00" },
  });
  expect(await runPlan(ana, other, "2031-06-30")).toEqual({ sent: 0, problems: [] });
});

it("makes up for days without the system, and asks again who said that he had paid", async () => {
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  // Sets the clock to noon at -03:00 of the given day. Fake timers have to be on before it is
  // called.
  const day = (date: string) => vi.setSystemTime(new Date(`${date}T15:00:00Z`));
  vi.useFakeTimers({ toFake: ["Date"] });
  day("2030-12-20");
  const { id } = await contract("rita", "2030-12-31T12:00:00-03:00");
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "No dia", diasDeEnvio: [0, 3] },
  });
  const charges = () => ana.records(BillingSchema).list({ match: { originId: id } });
  // Moves the clock, lets the plans run once, and returns how many charges the contract has had up
  // to then. Days for which it isn't called are days on which the system was off.
  const turn = async (date: string) => {
    day(date);
    await tickPlans(ana.store);
    return charges().length;
  };
  expect(await turn("2030-12-30")).toBe(0);
  // Off on 31 December.
  expect([await turn("2031-01-01"), await turn("2031-01-02")]).toEqual([1, 1]);
  await post(`/public/billings/loja/${charges()[0]!.id}/claim`, {});
  expect(inboxOf(ana, ana.user.id!).map(({ title }) => title)).toContainEqual(
    expect.stringMatching(/diz que já pagou: Contrato nº/),
  );
  // 31 December plus three days is 3 January, so a charge is due. The simulation names the
  // customer's claim as the reason why it stays back.
  expect((await simulate(billingPlan, "2031-01-03")).semEnvio).toMatch(/^Rita Prado diz que já pagou/);
  expect([await turn("2031-01-03"), await turn("2031-01-06")]).toEqual([1, 1]);
  // The claim was made on 2 January and still holds on the 6th. By the 7th the reminder goes out
  // after all, and the 8th doesn't repeat it.
  expect([await turn("2031-01-07"), await turn("2031-01-08")]).toEqual([2, 2]);
  // After three weeks off nobody hears of the same month again, and who had heard nothing of his does.
  const other = await contract("rita", "2031-01-10T12:00:00-03:00");
  await turn("2031-01-29");
  const others = ana.records(BillingSchema).count({ match: { originId: other.id } });
  // The other contract was due on 10 January, so both its days, the 10th and the 13th, were
  // missed. It still gets one charge, not two, and the first contract stays at its two.
  expect([charges().length, others]).toEqual([2, 1]);
  // Switched off on purpose, a plan has missed nothing.
  const third = await contract("rita", "2031-02-10T12:00:00-03:00");
  const plan = ana.records(BillingPlanSchema).get(billingPlan.id!);
  // The tick while the plan is inactive passes over 10 and 13 February. Writing back the copy read
  // before makes it active again on the same day, and the next tick must find nothing to make up.
  ana.records(BillingPlanSchema).update(plan.id!, { ...plan, situacao: "SITUACAO_INATIVO" });
  await turn("2031-02-20");
  ana.records(BillingPlanSchema).update(plan.id!, plan);
  await turn("2031-02-20");
  expect(ana.records(BillingSchema).count({ match: { originId: third.id } })).toBe(0);
  // Nor has one that was deleted and is brought back.
  const fourth = await contract("rita", "2031-03-10T12:00:00-03:00");
  ana.records(BillingPlanSchema).hide(plan.id!);
  await turn("2031-03-20");
  ana.records(BillingPlanSchema).restore(plan.id!);
  await turn("2031-03-20");
  expect(ana.records(BillingSchema).count({ match: { originId: fourth.id } })).toBe(0);
  vi.useRealTimers();
});

it("finds the customers who stopped buying", async () => {
  // Rita waits for what she has ordered.
  ana.records(PersonSchema).create({ name: "Nina Reis", tags: [{ value: "customer" }] }, "nina");
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: "nina", nome: "Nina" }, servicos: [{ servicoId: "limpeza", quantidade: 1 }] },
  });
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
  // Forty days back, in milliseconds. It is written over the order's closing time because that is
  // the date the rule takes as the last sale, as ultimaVenda below shows.
  const old = new Date(Date.now() - 40 * 86_400_000).toISOString();
  orders(ana).update(pedido.id!, { ...orders(ana).get(pedido.id!), dataHoraFechamento: old });
  const find = (inactivityRule: object) =>
    post<SimulaClienteSemComprarResponseJson>("/pedidos/simula-cliente-sem-comprar", { inactivityRule });
  expect(await find({ diasSemComprar: 30 })).toEqual({
    total: 1,
    clientes: [
      {
        pessoaId: "nina",
        nome: "Nina Reis",
        pedidoId: pedido.id,
        tipo: "ped",
        numero: pedido.numero,
        ultimaVenda: old,
        diasSemComprar: 40,
      },
    ],
  });
  // The limit is inclusive: a sale 40 days ago is found with 30 but no longer with 41.
  expect((await find({ diasSemComprar: 41 })).total).toBe(0);
  expect(
    (
      await find({
        diasSemComprar: 30,
        filtroCliente: { conditions: [{ fieldName: "name", operator: "CONTAINS", value: "João" }] },
      })
    ).total,
  ).toBe(0);
  // A rule without a number of days is refused with a question, rather than taken as zero, which
  // would list everybody.
  expect(await outcome(find({}))).toMatch("há quantos dias");
});

it("keeps to working days, and leaves who has paid in peace", async () => {
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const [paying, late] = [
    await contract("rita", "2027-04-10T12:00:00-03:00"),
    await contract("rita", "2027-04-10T12:00:00-03:00"),
  ];
  // Both contracts are due on 10 April 2027, a Saturday. The plan's days give Wednesday the 7th,
  // Saturday the 10th and Thursday the 15th, and the Saturday charge has to move to Monday the
  // 12th.
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: {
      name: "Lembretes",
      diasDeEnvio: [-3, 0, 5],
      pularFimDeSemana: true,
      cobrarAPartirDe: "2027-04-01T12:00:00-03:00",
      diasLimite: 30,
    },
  });
  const sent: Record<string, number> = {};
  for (let day = 1; day <= 30; day++) {
    const date = `2027-04-${String(day).padStart(2, "0")}`;
    // The payment is booked before that day's run, after two of the three reminders. The last one,
    // on the 15th, must then reach just the other contract.
    if (day === 13)
      await post(`/pedidos/${paying.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
    const run = await runPlan(ana, billingPlan, date);
    expect(run.problems).toEqual([]);
    // Days without a charge are left out, so the comparison below also proves that no other day of
    // April sent anything.
    if (run.sent) sent[date] = run.sent;
  }
  expect(sent).toEqual({ "2027-04-07": 2, "2027-04-12": 2, "2027-04-15": 1 });
  // The history tells the two apart: two reminders for who paid on the 13th, three for who didn't.
  expect([paying, late].map(({ id }) => orders(ana).get(id!).billing?.history?.length)).toEqual([2, 3]);
});

it("makes one receivable in the reseller's name of all that his customers owe", async () => {
  ana
    .records(PersonSchema)
    .create(
      { name: "Vera Vendas", tags: [{ value: "salesman" }], contacts: [{ email: "vera@quieto.example" }] },
      "vera",
    );
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const made = [
    await contract("joao", "2031-08-10T12:00:00-03:00"),
    await contract("rita", "2031-08-10T12:00:00-03:00"),
  ];
  // The seller is set on the orders directly. Grouping goes by this field, and it spares João's
  // missing contact, as Vera receives the charge in his place.
  for (const { id } of made)
    orders(ana).update(id!, { ...orders(ana).get(id!), vendedor: { id: "vera", nome: "Vera Vendas" } });
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "Revenda", tipoGrupo: "TIPO_GRUPO_VENDEDOR", diasDeEnvio: [-3, 0] },
  });
  const { billingPlan: everybody = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "Contas", tipoDocumento: "contareceber", diasDeEnvio: [-3, 0] },
  });
  // Runs the reseller's plan twice and then the plan for all receivables, one after the other.
  // Problems are spread into the result, so an unexpected one breaks the comparison.
  const run = async (day: string) =>
    [
      await runPlan(ana, billingPlan, day),
      await runPlan(ana, billingPlan, day),
      await runPlan(ana, everybody, day),
    ].map(({ sent, problems }) => [sent, ...problems]);
  // Three days before 10 August the first run makes and charges the invoice. The repeat finds it
  // done, and the general plan must not charge the new receivable a second time.
  expect(await run("2031-08-07")).toEqual([[1], [0], [0]]);
  expect(made.map(({ id }) => orders(ana).get(id!)).map(({ situacao, pessoa }) => [situacao, pessoa?.id])).toEqual([
    ["FECHADO", "joao"],
    ["FECHADO", "rita"],
  ]);
  const owed = () => titles(ana).list({ match: { tipo: "rec", situacao: "PENDENTE" } });
  const [invoice, ...others] = owed();
  // One receivable of 100 + 100 is pending, in Vera's name and with the contracts' due date. The
  // empty rest shows that the customers' own parts are no longer open beside it, which would count
  // the debt twice.
  expect([invoice!.valor, invoice!.pessoaNome, dayOf(invoice!.vencimento!), others]).toEqual([
    200,
    "Vera Vendas",
    "2031-08-10",
    [],
  ]);
  const charges = () =>
    ana
      .records(BillingSchema)
      .list({ match: { originId: invoice!.id! } })
      .map(({ value, contact }) => [value, contact?.email]);
  expect(charges()).toEqual([[200, "vera@quieto.example"]]);
  // The day itself reminds of the same invoice, until it is paid.
  expect(await run("2031-08-10")).toEqual([[1], [0], [0]]);
  expect([charges().length, owed().length]).toEqual([2, 1]);
  const [first] = made;
  // A contract's payment is tied up in the invoice and can't be cancelled by itself. The refusal
  // tells the user where it belongs.
  expect(
    await outcome(
      post(`/pedidos/${first!.id}/payments/${orders(ana).get(first!.id!).pagamentos![0]!.id}/cancel`, {
        reason: "teste",
      }),
    ),
  ).toContain("faz parte de uma fatura");
  bookPayment(ana, invoice!.id!, {});
  expect(await run("2031-08-10")).toEqual([[0], [0], [0]]);
});

it("charges a reseller anew for what an invoice had gathered that was cancelled because of one document", async () => {
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  ana.records(PersonSchema).create({ name: "Ivo Revende", contacts: [{ email: "ivo@quieto.example" }] }, "ivo");
  const made = [
    await contract("joao", "2031-08-10T12:00:00-03:00"),
    await contract("rita", "2031-08-10T12:00:00-03:00"),
  ];
  for (const { id } of made)
    orders(ana).update(id!, { ...orders(ana).get(id!), vendedor: { id: "ivo", nome: "Ivo Revende" } });
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "Revenda", tipoGrupo: "TIPO_GRUPO_VENDEDOR", agenda: "AGENDA_DIA_DO_MES", diasDoMes: [20] },
  });
  // Looks at Ivo's receivables alone, since other tests leave some open. Values come along with
  // ids, because cancelling needs the one and the checks need the other.
  const owed = () =>
    titles(ana)
      .list({ match: { tipo: "rec", situacao: "PENDENTE", pessoaId: "ivo" } })
      .map(({ id, valor }) => [id, valor] as const);
  await runPlan(ana, billingPlan, "2031-08-20");
  const [[invoice, all]] = owed() as [readonly [string, number]];
  // Cancelling the invoice has to set both contracts free again. Then João's is cancelled too, so
  // the next run may gather nothing but Rita's 100.
  await post("/contas/cancelar", { id: invoice, motivo: "O cliente João não quer mais" });
  await post(`/pedidos/${made[0]!.id}/cancel`, { reason: "Não quer mais" });
  expect((await runPlan(ana, billingPlan, "2031-09-20")).sent).toBe(1);
  expect([all, owed().map(([, valor]) => valor)]).toEqual([200, [100]]);
  expect((await runPlan(ana, billingPlan, "2031-09-20")).sent).toBe(0);
  // Nor is it charged twice when that invoice is cancelled, too.
  await post("/contas/cancelar", { id: owed()[0]![0], motivo: "Outro vencimento" });
  // The same day is run once more and does send, as its earlier invoice was cancelled. One open
  // value of 100 below shows that the new invoice replaces the old one and doesn't add to it.
  expect((await runPlan(ana, billingPlan, "2031-09-20")).sent).toBe(1);
  expect(owed().map(([, valor]) => valor)).toEqual([100]);
});

it("makes one receivable in the reseller's name of his customers' titles", async () => {
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  ana
    .records(PersonSchema)
    .create(
      { name: "Raul Revende", tags: [{ value: "salesman" }], contacts: [{ email: "raul@quieto.example" }] },
      "raul",
    );
  const line = (key: string, pessoaId: string, vendedorId: string) => ({
    key,
    descricao: `Venda ${key}`,
    valor: 70,
    vencimento: "2031-09-10T03:00:00Z",
    pessoaId,
    pessoaNome: pessoaId,
    vendedorId,
  });
  // Two titles name Raul as seller and the third names nobody. It is the control: it must stay
  // Rita's own and go uncharged by this plan.
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: "resold" }, [
    line("1", "joao", "raul"),
    line("2", "rita", "raul"),
    line("3", "rita", ""),
  ]);
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: {
      name: "Revenda",
      tipoDocumento: "contareceber",
      tipoGrupo: "TIPO_GRUPO_VENDEDOR",
      diasDeEnvio: [-3, 0],
    },
  });
  const sent = async (day: string) => [
    (await runPlan(ana, billingPlan, day)).sent,
    (await runPlan(ana, billingPlan, day)).sent,
  ];
  expect(await sent("2031-09-07")).toEqual([1, 0]);
  const open = () =>
    titles(ana)
      .list({ match: { tipo: "rec", situacao: "PENDENTE" }, orderBy: [{ fieldName: "valor" }] })
      .filter(({ vencimento }) => vencimento!.startsWith("2031-09"))
      .map(({ valor, pessoaNome }) => [valor, pessoaNome]);
  // Sorted by value, Rita's single 70 comes before Raul's 70 + 70. The two titles that went into
  // his invoice are no longer pending.
  expect(open()).toEqual([
    [70, "rita"],
    [140, "Raul Revende"],
  ]);
  expect(await sent("2031-09-10")).toEqual([1, 0]);
  expect(open()).toHaveLength(2);
});

it("sends the document and its boleto along, the same boleto each time", async () => {
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const order = await contract("rita", "2031-10-10T12:00:00-03:00");
  const [title] = makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: "x" }, [
    {
      key: "x",
      descricao: "Manutenção",
      valor: 80,
      vencimento: "2031-10-10T12:00:00-03:00",
      pessoaId: "rita",
      pessoaNome: "Rita Prado",
      pessoaCpfCnpj: "52998224725",
    },
  ]);
  const keep = async (billingPlan: BillingPlanJson) =>
    (await post<{ billingPlan: BillingPlanJson }>("/billing-plans", { billingPlan })).billingPlan;
  const contracts = await keep({
    name: "Contratos",
    diasDeEnvio: [0],
    anexos: ["PedidoA4"],
    cobrarAPartirDe: "2031-10-01T12:00:00-03:00",
  });
  const receivables = await keep({
    name: "Contas",
    tipoDocumento: "contareceber",
    diasDeEnvio: [0, 1],
    anexarBoleto: true,
    cobrarAPartirDe: "2031-10-01T12:00:00-03:00",
  });
  // Lists the files of the mail at index 0. Rita has had mails in earlier tests, so the checks
  // rest on the latest one standing first.
  const files = (to = "rita@quieto.example") =>
    mailsTo(shop.store, to)[0]!.files?.map(({ name, contentType }) => [name, contentType]);
  expect(await runPlan(ana, contracts, "2031-10-10")).toEqual({ sent: 1, problems: [] });
  expect([files()?.[0]?.[1], orders(ana).get(order.id!).billing?.history?.length]).toEqual(["application/pdf", 1]);
  // Without a wallet the charge leaves all the same, and somebody hears of it.
  expect(await runPlan(ana, receivables, "2031-10-10")).toEqual({
    sent: 1,
    problems: [expect.stringContaining("Cadastre uma carteira")],
  });
  await post("/carteiras", {
    carteira: { nome: "Principal", banco: "341", agencia: "1234", conta: "56789", numero: "109", padrao: true },
  });
  // The title's second day, one after the due date. With a wallet in place the boleto can now be
  // made and attached.
  expect(await runPlan(ana, receivables, "2031-10-11")).toEqual({ sent: 1, problems: [] });
  // A debt names no address: it goes to the contact who receives charges.
  expect(files("contas@quieto.example")).toEqual([["Boleto.pdf", "application/pdf"]]);
  // The bank knows nothing of it yet.
  expect(inboxOf(ana, ana.user.id!).map(({ title }) => title)).toContain("1 boleto espera a remessa");
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [title!.id] });
  // Asking for the title's boleto by hand gives back number 1. A second one made for the same debt
  // would carry a higher number.
  expect(boletoList.map(({ numero, valor }) => [numero, valor])).toEqual([[1, 80]]);
});

it("tells once of a customer whom the plan's charges don't reach", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2036, 4, 9, 12) });
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  // Nilo has an address, unlike João, so charges do leave for him. It is the delivery that fails,
  // which shows after the sending.
  ana.records(PersonSchema).create({ name: "Nilo", contacts: [{ email: "nilo@recusa.example" }] }, "nilo");
  const { id } = await contract("nilo", "2036-05-10T12:00:00-03:00");
  await post("/billing-plans", { billingPlan: { name: "Avisos", diasDeEnvio: [0, 2] } });
  const told = [];
  for (const day of [9, 10, 11, 12, 13]) {
    vi.setSystemTime(new Date(2036, 4, day, 12));
    await tickPlans(shop.store);
    told.push(inboxOf(ana, ana.user.id!).filter(({ title }) => title === "Avisos: 1 cobrança não chegou").length);
  }
  vi.useRealTimers();
  orders(ana).remove(id!);
  // Totals after each tick: the charge of the 10th fails and is told on the 11th. The second one
  // goes out on the 12th, two days after the due date, and its failure adds no further notice.
  expect(told).toEqual([0, 0, 1, 1, 1]);
});

it("asks with one message for all that a farmer has bought until the harvest", async () => {
  for (const { id } of ana.records(BillingPlanSchema).list()) ana.records(BillingPlanSchema).remove(id!);
  const debt = (key: string, day: string) => ({
    ...{ key, descricao: "Adubo", valor: 100, vencimento: `${day}T12:00:00-03:00` },
    ...{ pessoaId: "rita", pessoaNome: "Rita Prado" },
  });
  // Two titles fall due on 30 March and one on 25 March. Seven days before the first date and two
  // days before the second are both 23 March, so all three are due for a charge in one run.
  const bought = [debt("seed", "2032-03-30"), debt("soil", "2032-03-30"), debt("fence", "2032-03-25")];
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: "season" }, bought);
  const { billingPlan = {} } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "Safra", tipoDocumento: "contareceber", diasDeEnvio: [-7, -2] },
  });
  // Three titles make two charges: the pair with the same due date goes together as 200, and the
  // third goes by itself.
  expect(await runPlan(ana, billingPlan, "2032-03-23")).toEqual({ sent: 2, problems: [] });
  const sums = mailsTo(shop.store, "rita@quieto.example").map(({ subject }) => subject);
  // The dot stands for whatever kind of space separates the currency sign from the amount.
  expect(sums.filter((subject) => /R\$.200,00/.test(subject))).toHaveLength(1);
});
