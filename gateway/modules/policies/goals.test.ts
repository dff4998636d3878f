/*
 * Runs sales, returns and sales goals through the API of a test company and checks the progress
 * that a goal shows when it is read. The tests share one company, so their goals lie in different
 * months and the sales of one don't reach another. The clock is set before selling, because the
 * time of a sale decides whether it falls within a goal. A product costs 10,000, which makes the
 * expected values multiples of the quantities sold, less what came back.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import type {
  GoalJson,
  ReplicateGoalResponseJson,
  UpdateProgressResponseJson,
} from "#schema/salestarget/salestarget_pb.js";
import { inLaterMonth } from "../../../src/modules/policies/shared/months.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;

// The second argument of create is the id, so the tests can name people, product and payment
// method directly. Only bia and caio belong to the team; dora and eva sell outside it, and rita is
// the customer.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  for (const name of ["bia", "caio", "dora", "eva", "rita"]) ana.records(PersonSchema).create({ name }, name);
  ana.records(ProdutoSchema).create({ nome: "Móvel", un: "UN", valorUnitario: 10_000, situacao: "ATIVO" }, "movel");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  ana.records(TeamSchema).create({ name: "Balcão", members: [{ personId: "bia" }, { personId: "caio" }] }, "balcao");
});
// Without this the faked date of one test would still hold at the start of the next.
afterEach(() => void vi.useRealTimers());
afterAll(() => shop.close());

/**
 * Replaces only Date, so real timers keep running and awaited calls can finish. A text without an
 * offset is read as local time.
 */
const at = (text: string) => vi.useFakeTimers({ now: new Date(text), toFake: ["Date"] });
const post = <T>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
const read = async (id?: string) => (await shop.call<{ goal: GoalJson }>(ana, "GET", `/sales/goals/${id}`)).goal;

async function sell(
  seller: string,
  quantidade: number,
  payment: object = { formaPagamentoId: "cash" },
): Promise<string> {
  // The line has the fixed id "m", which a return later names as its vendaItemId.
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "rita" },
      vendedor: { id: seller, nome: seller },
      produtos: [{ id: "m", produtoId: "movel", quantidade }],
    },
  });
  // Pays exactly the total that the first call answered. Goals count sales that are FECHADO, by
  // the time of closing, so an order without its payment wouldn't do here.
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ ...payment, valorPago: pedido.valorTotal }] });
  return pedido.id!;
}

/**
 * The 99 in progress is sent on purpose: progress is calculated on reading, so the tests expect 80
 * or 100 from the sales instead.
 */
const october: GoalJson = {
  name: "Outubro",
  status: "GOAL_STATUS_ACTIVE",
  startDate: "2026-10-01T03:00:00Z",
  endDate: "2026-10-31T03:00:00Z",
  teamId: "balcao",
  teamConfiguration: { monthlyValueGoal: 50_000, useValueAsCriteria: true },
  progress: { achievedPercentage: 99 },
};

it("takes what came back off a goal at once, also for a letter, and counts an exchange once", async () => {
  at("2026-08-10T10:00");
  // Start and end are the same instant, yet the goal lasts the whole day, since its end is taken
  // as the end of that local day.
  const day = { startDate: "2026-08-10T03:00:00Z", endDate: "2026-08-10T03:00:00Z" };
  const { goal } = await post<{ goal: GoalJson }>("/sales/goals", {
    goal: {
      ...october,
      ...day,
      name: "Agosto",
      teamId: "",
      salespeople: [{ salespersonId: "eva", salespersonName: "eva", monthlyValueGoal: 30_000 }],
      rewards: [{ type: "REWARD_TYPE_GOLD", percentual: 100 }],
    },
  });
  const reached = async () => {
    const { salespeople: [{ progress, achievedRewards = [] }] = [{}] } = await read(goal.id);
    return [progress?.achievedValue ?? 0, achievedRewards.length];
  };
  const id = await sell("eva", 3);
  // 3 × 10,000 is 100% of eva's 30,000, which just reaches the gold reward.
  expect(await reached()).toEqual([30_000, 1]);
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "m", quantidade: 2 }],
  });
  const {
    devolucao: { cartaCreditoId },
  } = await post<{ devolucao: DevolucaoJson }>(`/devolucao/${devolucao.id}/finaliza`, { gerarCartaCredito: true });
  // Two of three came back: 30,000 − 20,000 leaves 10,000, or 33.3%. Rewards are worked out anew
  // on reading, so the gold one disappears again.
  expect([Boolean(cartaCreditoId), await reached()]).toEqual([true, [10_000, 0]]);
  ana.records(PaymentMethodSchema).create({ nome: "Carta", tipoPagamento: "CARTA CREDITO" }, "letter");
  await sell("eva", 1, { formaPagamentoId: "letter", cartaCreditoId });
  // The new sale counts in full though it was paid with the letter, because the return was already
  // taken off: 30,000 − 20,000 + 10,000.
  expect(await reached()).toEqual([20_000, 0]);
});

it("gives each seller the lines that he sold", async () => {
  at("2026-06-10T10:00");
  const day = { startDate: "2026-06-10T03:00:00Z", endDate: "2026-06-10T03:00:00Z" };
  const salespeople = ["bia", "caio"].map((salespersonId) => ({ salespersonId, monthlyValueGoal: 30_000 }));
  const { goal } = await post<{ goal: GoalJson }>("/sales/goals", {
    goal: { ...october, ...day, name: "Junho", teamId: "", salespeople },
  });
  // The first line has no seller of its own and falls to bia, the seller of the order; the second
  // names caio.
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "ped",
      vendedor: { id: "bia", nome: "bia" },
      produtos: [
        { produtoId: "movel", quantidade: 2 },
        { produtoId: "movel", quantidade: 1, vendedorId: "caio", vendedorNome: "caio" },
      ],
    },
  });
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 30_000 }] });
  const { progress, salespeople: sellers = [] } = await read(goal.id);
  // First the goal as a whole, then its sellers in their order: 20,000 for bia and 10,000 for caio
  // add up to 30,000.
  expect([progress, ...sellers.map((seller) => seller.progress)].map((own) => own?.achievedValue)).toEqual([
    30_000, 20_000, 10_000,
  ]);
});

it("counts closed sales of the team, less what came back, on the first and the last day too", async () => {
  const { goal } = await post<{ goal: GoalJson }>("/sales/goals", { goal: october });
  // One minute before the goal begins, so this sale must not count; the one at midnight must.
  at("2026-09-30T23:59");
  await sell("bia", 1);
  at("2026-10-01T00:00");
  await sell("bia", 1);
  // Dora is not in the team, so her 50,000 stay out.
  await sell("dora", 5);
  at("2026-10-19T10:00");
  await sell("caio", 3);
  // Bia's 10,000 and caio's 30,000 make 40,000 of 50,000, or 80%, in two sales. The day shows only
  // caio's.
  expect((await read(goal.id)).progress).toMatchObject({
    achievedPercentage: 80,
    dailyAchievedValue: 30_000,
    monthlyAchievedQuantity: 2,
  });
  at("2026-10-31T23:59");
  const last = await sell("bia", 1);
  // The last minute still belongs to the goal: 40,000 + 10,000 reaches 100% with the third sale.
  expect(await post("/sales/goals/" + goal.id + "/recalculate", {})).toMatchObject({
    vendasConsideradas: 3,
    goal: { progress: { achievedPercentage: 100 } },
  });
  // 0.0033 × 10,000 takes back 33, leaving 49,967 of 50,000. That is 99.934%, shown as 99.9, so
  // even a tiny return undoes the 100%. The day keeps 10,000 − 33 = 9967.
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
    pedidoId: last,
    itens: [{ vendaItemId: "m", quantidade: 0.0033 }],
  });
  await post(`/devolucao/${devolucao.id}/finaliza`, {});
  expect((await read(goal.id)).progress).toMatchObject({ achievedPercentage: 99.9, dailyAchievedValue: 9967 });
  // Later it shows its last day, and is finished by itself.
  at("2026-12-02T10:00");
  expect(await read(goal.id)).toMatchObject({
    status: "GOAL_STATUS_FINISHED",
    progress: { dailyAchievedValue: 9967, achievedPercentage: 99.9 },
  });
  const { goalList } = await post<{ goalList: GoalJson[] }>("/sales/goals/list", { filter: {}, onlyActive: true });
  expect(goalList).toEqual([]);

  // Copies October into the months up to December, each ending on the last day of its month. A
  // second call finds them there and makes none.
  const replicate = async () => (await post<ReplicateGoalResponseJson>(`/sales/goals/${goal.id}/replicate`, {})).goals;
  expect(
    (await replicate())!.map(({ startDate, endDate }) => [startDate!.slice(0, 10), endDate!.slice(0, 10)]),
  ).toEqual([
    ["2026-11-01", "2026-11-30"],
    ["2026-12-01", "2026-12-31"],
  ]);
  expect(await replicate()).toEqual([]);
  // Those of December go on through the next year.
  const december = {
    name: "Do ano novo",
    startDate: "2026-12-01T03:00:00Z",
    endDate: "2026-12-31T03:00:00Z",
    teamConfiguration: { useValueAsCriteria: true, monthlyValueGoal: 1 },
  };
  const {
    goal: { id },
  } = await post<{ goal: GoalJson }>("/sales/goals", { goal: december });
  const { goals = [] } = await post<ReplicateGoalResponseJson>(`/sales/goals/${id}/replicate`, {});
  // Keeps the copies at index 0, 1 and from 11 on. As only one remains at the end, this also
  // proves that there are exactly twelve.
  expect(goals.map(({ endDate }) => endDate!.slice(0, 10)).filter((_, index) => index < 2 || index > 10)).toEqual([
    "2027-01-31",
    "2027-02-28",
    "2027-12-31",
  ]);
  // Removes December's goal and its copies, so that the list below holds only the copies of
  // October.
  for (const made of [id, ...goals.map((copy) => copy.id)]) await shop.call(ana, "DELETE", `/sales/goals/${made}`);
  // Who follows the active goals sees this month's first.
  at("2026-11-15T10:00");
  // On 15 November October is over and drops out, while the copies for November and December are
  // still active.
  const active = await post<{ goalList: GoalJson[] }>("/sales/goals/list", { filter: {}, onlyActive: true });
  expect(active.goalList.map(({ startDate }) => startDate!.slice(0, 7))).toEqual(["2026-11", "2026-12"]);
});

it("keeps what a team has reached when its members change later", async () => {
  at("2026-02-02T10:00");
  const teams = ana.records(TeamSchema);
  const members = [{ personId: "bia" }, { personId: "caio" }];
  const { id: teamId } = teams.create({ name: "Fevereiro", members });
  const february = { startDate: "2026-02-01T03:00:00Z", endDate: "2026-02-28T03:00:00Z" };
  const { goal } = await post<{ goal: GoalJson }>("/sales/goals", {
    goal: { ...october, ...february, name: "Fevereiro", teamId },
  });
  for (const seller of ["bia", "caio", "dora"]) await sell(seller, 1);
  at("2026-03-01T08:00");
  // Dora takes the place of both members after the goal has ended. Counting by today's members
  // would give only her 10,000; the 20,000 of bia and caio must stay.
  teams.update(teamId!, { ...teams.get(teamId!), members: [{ personId: "dora" }] });
  expect((await read(goal.id)).progress?.achievedValue).toBe(20_000);
});

it("gives a seller his own progress and rewards, whatever somebody reports", async () => {
  at("2026-05-06T10:00");
  const { goal } = await post<{ goal: GoalJson }>("/sales/goals", {
    goal: {
      ...october,
      name: "Maio",
      startDate: "2026-05-01T03:00:00Z",
      endDate: "2026-05-31T03:00:00Z",
      salespeople: [{ salespersonId: "dora", weeklyValueGoal: 20_000 }, { salespersonId: "bia" }],
      rewards: [
        { type: "REWARD_TYPE_SILVER", percentual: 120 },
        { type: "REWARD_TYPE_BRONZE", percentual: 100 },
      ],
    },
  });
  // Dora's two sales make 20,000. She has only a weekly target, so her percentage is measured
  // against that and comes to 100.
  await sell("dora", 1);
  const sale = await sell("dora", 1);
  const tell = (saleId: string) =>
    post<UpdateProgressResponseJson>("/sales/goals/progress", {
      goalId: goal.id,
      salespersonId: "dora",
      saleId,
      saleValue: 999_999,
    });
  // The reported 999,999 is ignored in favour of the recorded sales. At 100% bronze is reached,
  // silver at 120 is not.
  expect(await tell(sale)).toMatchObject({
    updatedProgress: { weeklyAchievedValue: 20_000, achievedPercentage: 100 },
    newRewards: [{ type: "REWARD_TYPE_BRONZE" }],
  });
  // A report with an id that belongs to no sale brings no new reward, although dora still stands
  // at 100%.
  expect((await tell("none")).newRewards).toEqual([]);
  // The goal itself has the monthly target: 20,000 of 50,000 is 40%. Dora counts here as one of
  // its salespeople, though she is not in the team.
  expect((await read(goal.id)).progress?.achievedPercentage).toBe(40);
  expect(await post("/sales/goals/salesperson", { salespersonId: "dora" })).toMatchObject({
    salespersonGoals: [{ id: goal.id }],
  });
  expect(await outcome(post("/sales/goals/salesperson", {}))).toMatch("qual vendedor");
  expect(await outcome(post("/sales/goals", { goal: { ...october, endDate: "2026-09-01T03:00:00Z" } }))).toMatch(
    "termina antes",
  );
});

// The last day of a month moves to the last day of the next, even a longer one; a day that the
// next month lacks becomes its last, and December leads into the next year.
it.each([
  ["2026-01-31", "2026-02-28"],
  ["2026-02-28", "2026-03-31"],
  ["2026-04-30", "2026-05-31"],
  ["2026-01-30", "2026-02-28"],
  ["2026-12-15", "2027-01-15"],
])("moves %s to %s", (day, next) => {
  // Starting at noon keeps the date the same when toISOString turns local time into UTC.
  expect(
    inLaterMonth(new Date(`${day}T12:00:00`))
      .toISOString()
      .slice(0, 10),
  ).toBe(next);
});

it("counts sales in the goal's currency, by the rate of its last day once it is over", async () => {
  at("2026-07-10T10:00");
  const goal = (currencyType: GoalJson["currencyType"]) =>
    post<{ goal: GoalJson }>("/sales/goals", {
      goal: {
        ...october,
        startDate: "2026-07-01T03:00:00Z",
        endDate: "2026-07-31T03:00:00Z",
        name: `Julho ${currencyType}`,
        currencyType,
      },
    });
  // Must run before the rates are saved below: a goal in dollars is refused while there is no rate
  // for it.
  expect(await outcome(goal("CURRENCY_TYPE_USD"))).toContain("Falta a cotação do dólar");
  const cotacoes = [
    { moeda: "USD", dia: "2026-07-01", valor: 5 },
    { moeda: "USD", dia: "2026-08-01", valor: 8 },
  ];
  await post("/config", { config: { nome: "Loja", geral: { cotacoes } } });
  const { goal: made } = await goal("CURRENCY_TYPE_USD");
  await sell("bia", 1);
  const { progress } = await read(made.id);
  // 10,000 at the rate of 5 are 2000 dollars, which is 4% of 50,000.
  expect([progress?.achievedValue, progress?.achievedPercentage]).toEqual([2000, 4]);
  at("2026-08-20T10:00");
  // The rate of 8 holds from August and would give 1250. The goal ended on 31 July, so 5 still
  // applies.
  expect((await read(made.id)).progress?.achievedValue).toBe(2000);
});
