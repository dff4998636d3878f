/*
 * Plays what happens to monthly contracts, from their signing to their end. A step draws a case
 * that the paper record allows, puts it into words, and then carries it out through the system's
 * API. After the call it writes the same event into the shared `Contract` objects, from which
 * `beginOf`, `endOf` and `owedFor` work out what later steps and the sentences expect. Those
 * records therefore have to follow each successful call, and `NotNow` leaves a step that has
 * nothing to act on.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { LoteJson, ReadjustmentPlanJson } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { dayOf, startOf } from "../../src/core/money/days.ts";
import { importLines, launchLine } from "./bank.ts";
import { readStatement } from "./bank.steps.ts";
import { beginOf, contracts, dayAfter, endOf, isStopped, monthsOf, owedFor, type Contract } from "./contracts.ts";
import { reais } from "./paper.ts";
import { cents, UNSAID, untold } from "./sales.ts";
import { codeOnPage, payCode } from "./pay.ts";
import { NotNow, step } from "./story.ts";
import { COMPANY, customers, perTown, type Customer, type Town } from "./town.ts";

/** Cents for a month. A day of it is worth whole cents, whether it has 28 or 31. */
const PRICE = 28 * 31 * 35;
/** What a rented jar costs of it. */
const RENT = 28 * 31 * 5;
/** What the food that each month brings costs of it. */
const FOOD = 28 * 31 * 10;
const nameOf = ({ customer, start }: Contract) => `${customer}'s contract of ${start}`;

/** Nobody counts it here: it comes from elsewhere. */
const food = perTown(async (town) => {
  const produto = { nome: "Ração", un: "UN", ncm: "23091000", situacao: "ATIVO", valorUnitario: FOOD / 100 };
  return (await town.call<{ produto: ProdutoJson }>("Ana", "POST", "/produtos", { produto })).produto.id;
});

/** Prices rise by 10 % each year, once somebody has agreed. */
const plan = perTown((town) =>
  town.call<{ readjustmentPlan: ReadjustmentPlanJson }>("Ana", "POST", "/readjustment-plans", {
    readjustmentPlan: { name: "Anual", tipo: "TIPO_REAJUSTE_PERCENTUAL", valor: 10, aprovacao: true, diasAviso: 20 },
  }),
);

export const beginContract = step<{
  customer: Customer;
  daysAgo: number;
  isOld: boolean;
  rent: number;
  hasFood?: boolean;
}>({
  weight: 2,
  draw: (choice) => {
    // Twenty days ago gives a contract whose first month is already well under way, so its next
    // month comes soon.
    const daysAgo = choice.one([0, 20]);
    // Not every month has a 29th.
    if (dayAfter(dayOf(new Date()), -daysAgo).slice(8) > "28") throw new NotNow();
    return {
      customer: choice.one(Object.keys(customers) as Customer[]),
      daysAgo,
      isOld: choice.one([false, true]),
      rent: choice.one([0, RENT]),
      hasFood: choice.one([false, true]),
    };
  },
  says: ({ customer, daysAgo, isOld, rent, hasFood }) =>
    `Ana enters a contract with ${customer}: care${rent ? ", a rented jar" : ""}${hasFood ? ", food each month" : ""} for ${reais(PRICE)} a month, ${daysAgo ? `since ${daysAgo} days ago` : "from today on"}${isOld ? ", and for a year before on paper" : ""}.`,
  take: async ({ customer, daysAgo, isOld, rent, hasFood }, town) => {
    // An old contract reaches the system with the same day a year earlier, such as 2026-02-01 for
    // 2027-02-01. On paper `start` stays 2027-02-01, and month 0 is counted from there.
    const start = dayAfter(dayOf(new Date()), -daysAgo);
    const { readjustmentPlan } = await plan(town);
    const foodPrice = hasFood ? FOOD : 0;
    const jar = { produtoId: "pote", quantidade: 1, valorUnitario: rent / 100, locacao: true };
    // Without food `produtoId` is false, but then the sack is left out of `produtos` below, and
    // the product is not created for it.
    const sack = { produtoId: hasFood && (await food(town)), quantidade: 1, valorUnitario: FOOD / 100 };
    // Care takes what jar and food leave over, so the parts add up to PRICE in each case: 303.80
    // less 43.40 for the jar and 86.80 for food leaves 173.60.
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { id: customers[customer].id, nome: customer },
        servicos: [{ servicoId: "care", quantidade: 1, valorUnitario: (PRICE - rent - foodPrice) / 100 }],
        produtos: [...(rent ? [jar] : []), ...(hasFood ? [sack] : [])],
        contract: {
          type: "CONTRACT_TYPE_PRE_PAID",
          recurrenceType: "MONTHLY",
          recurrenceIncrement: 1,
          startDate: startOf(isOld ? `${Number(start.slice(0, 4)) - 1}${start.slice(4)}` : start),
          readjustment: { planId: readjustmentPlan.id },
        },
      },
    });
    // The first price has to count from `start` itself: `worthOf` looks up a price for each day
    // served and takes for granted that it finds one.
    const contract: Contract = {
      id: pedido.id!,
      customer,
      start,
      prices: [{ since: start, price: PRICE, food: foodPrice }],
      paid: [],
      stops: [],
      anew: [],
      rent,
      isOld,
    };
    contracts(town).push(contract);
    // It stays with him, however many months are charged.
    if (rent) town.paper.carry("shop", customer, "pote", 1, contract);
  },
});

/** The customer pays the next month that is open. */
export const payContract = step<{ contract: Contract; isOnPage: boolean }>({
  weight: 5,
  // A contract that is over or suspended may be drawn too, since months already charged can still
  // be open.
  draw: (choice, town) => ({ contract: choice.one(contracts(town)), isOnPage: choice.one([false, true]) }),
  says: ({ contract, isOnPage }) =>
    `${contract.customer} pays the next month of ${nameOf(contract)} by Pix${isOnPage ? ", on its payment page" : ""}.`,
  take: async ({ contract, isOnPage }, town) => {
    const { customer, paid } = contract;
    // As months are paid in order and `monthsOf` sorts them by due date, the count of those paid
    // is the place of the next: after two payments it is `months[2]`.
    const month = (await monthsOf(town, contract))[paid.length];
    if (!month) throw new NotNow();
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${month.id}`);
    // `owedFor` takes in the earlier months as well, so differences from them land here. If a paid
    // 31-day month of 303.80 without food costs 347.20 from its last 10 days on, those days add
    // 1.40 each, and the next month asks for 361.20.
    const [asked, owed] = [cents(pedido.divida), owedFor(contract, paid.length + 1)];
    // Only when both are zero is there nothing to do, as for a month without service. If just one
    // is zero, the step goes on, and `ask` keeps the two different sums for the sentence that
    // compares them.
    if (!asked && !owed) throw new NotNow();
    town.paper.ask(customer, nameOf(contract), asked, owed);
    if (isOnPage) await payCode(town, (await codeOnPage(town, customer, month.id!, owed)).id);
    else
      await town.call("Ana", "POST", `/pedidos/${month.id}/payments`, {
        payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
      });
    town.tell(`${customer} pays ${reais(asked)}.`);
    // This moves the place of the next open month on by one. It keeps what was asked, not what was
    // owed, so a difference would still show in the next `owedFor`.
    paid.push(asked);
    town.paper.owe(customer, COMPANY, owed, "a month of the contract", contract);
    town.paper.pay(customer, "bank", asked, isOnPage ? "bank" : "Ana", contract);
  },
});

/** The customer sends the money for the next month, as only the statement tells. Ana agrees when she is asked whether it is that. */
export const sendForContract = step<{ contract: Contract }>({
  weight: 3,
  // The line in the bank names the customer but no contract, so whoever has more than one is
  // passed over.
  draw: (choice, town) => ({
    contract: choice.one(
      contracts(town).filter((one, _, all) => all.filter(({ customer }) => customer === one.customer).length === 1),
    ),
  }),
  says: ({ contract }) =>
    `${contract.customer} sends the money for the next month of ${nameOf(contract)} to the bank account.`,
  take: async ({ contract }, town) => {
    const { customer, paid } = contract;
    const month = (await monthsOf(town, contract))[paid.length];
    if (!month) throw new NotNow();
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${month.id}`);
    const [asked, owed] = [cents(pedido.divida), owedFor(contract, paid.length + 1)];
    // Stricter than in `payContract`: a transfer of nothing would leave no sensible line in a
    // statement, whatever the paper says is owed.
    if (!asked) throw new NotNow();
    if (untold(town).length) await readStatement.take({}, town);
    // The count of payments at the end sets this line apart from earlier ones of the same
    // customer; `launchLine` is given only the text to find it by.
    const text = `PIX ${customer} ${town.paper.money.length}`;
    await importLines(town, [{ day: dayOf(new Date()), text, cents: asked }]);
    town.paper.ask(customer, nameOf(contract), asked, owed);
    await launchLine(town, text);
    paid.push(asked);
    town.paper.owe(customer, COMPANY, owed, "a month of the contract", contract);
    town.paper.pay(customer, "bank", asked, UNSAID, contract);
    // Has to follow `pay`, so that the count takes in this payment too.
    town.toldByBank = town.paper.money.length;
  },
});

/** Another price from today on. What was paid for coming days is settled with the next month. */
export const changePrice = step<{ contract: Contract; price: number }>({
  weight: 1,
  // A contract changes its price here once at most, and not after `raisePrices`. So today's price
  // never lands behind one that starts later, which `findLast` could not cope with, and `rent`,
  // which is not raised along with the price, is still the right sum to subtract. The new price is
  // 347.20 or 260.40.
  draw: (choice, town) => ({
    contract: choice.one(contracts(town).filter(({ prices }) => prices.length === 1)),
    price: choice.one([40, 30]) * 28 * 31,
  }),
  says: ({ contract, price }) => `From today on, ${nameOf(contract)} costs ${reais(price)} a month.`,
  take: async ({ contract, price }, town) => {
    const today = dayOf(new Date());
    const months = await monthsOf(town, contract);
    // The next month may be charged already, so the last month is not always the running one. One
    // is found in any case, since month 0 begins on `start`, which is never after today.
    const running = months.findLast((_, place) => beginOf(contract, place) <= today)!;
    const { food } = contract.prices.at(-1)!;
    await town.call("Ana", "POST", `/pedidos/${running.id}/contract-services`, {
      services: [{ servicoId: "care", quantidade: 1, valorUnitario: (price - contract.rent - food) / 100 }],
    });
    // Days before today keep the old price in `worthOf`, even within the running month. Food stays
    // as it was.
    contract.prices.push({ since: today, price, food });
  },
});

/**
 * Takes the end of the status name alone: "SUSPENDED" is sent as CONTRACT_STATUS_SUSPENDED. The
 * contract is addressed by the id of its first month, whichever month runs.
 */
const setStatus = (town: Town, { id }: Contract, status: string) =>
  town.call("Ana", "POST", `/pedidos/${id}/contract-status`, { status: `CONTRACT_STATUS_${status}`, reason: "Viagem" });
const running = (town: Town) => contracts(town).filter((contract) => !isStopped(contract));

/** Nobody serves him until it is taken up again, and he pays no such day. */
export const suspendContract = step<{ contract: Contract }>({
  weight: 2,
  draw: (choice, town) => ({ contract: choice.one(running(town)) }),
  says: ({ contract }) => `Ana suspends ${nameOf(contract)}.`,
  take: async ({ contract }, town) => {
    await setStatus(town, contract, "SUSPENDED");
    // With no `until` the stop stays open: `isStopped` looks at the last one, and `isServed` reads
    // the gap as "9", which sorts after each day of this century.
    contract.stops.push({ from: dayOf(new Date()) });
  },
});

/** If a whole month has passed for which nothing was charged, the next one begins today; so does one whose food nobody has handed over. */
export const resumeContract = step<{ contract: Contract }>({
  weight: 3,
  draw: (choice, town) => ({
    contract: choice.one(contracts(town).filter((contract) => isStopped(contract) && !contract.isOver)),
  }),
  says: ({ contract }) => `Ana takes up ${nameOf(contract)} again.`,
  take: async ({ contract }, town) => {
    const today = dayOf(new Date());
    // Counted before the contract is active again: the place of the first month that had not been
    // charged while it was suspended.
    const month = (await monthsOf(town, contract)).length;
    await setStatus(town, contract, "ACTIVE");
    const stop = contract.stops.at(-1)!;
    // `until` is the first day served again, so a contract taken up on the day it was suspended
    // loses no day.
    stop.until = today;
    const begin = beginOf(contract, month);
    const hasFoodToCome =
      stop.from <= begin && begin < today && contract.prices.findLast(({ since }) => since <= begin)!.food;
    // Say the next month would run from 2027-03-01 to 04-01, and the stop began on 02-20. Taken up
    // on 03-10, it keeps its days, unless it has food: then it begins on 03-10. Taken up on 04-05,
    // it begins that day in either case. Later months follow the new day, as `dayIn` counts from
    // the last such entry.
    if (hasFoodToCome || endOf(contract, month) <= today) contract.anew.push({ month, day: today });
  },
});

/** The month that runs is still served, and owed. */
export const endContract = step<{ contract: Contract }>({
  weight: 1,
  // The first unpaid month must have begun: with one month paid, month 1 has to have started by
  // today. Whoever has paid ahead does not end his contract here.
  draw: (choice, town) => {
    const today = dayOf(new Date());
    return {
      contract: choice.one(running(town).filter((contract) => beginOf(contract, contract.paid.length) <= today)),
    };
  },
  says: ({ contract }) => `${contract.customer} ends his contract.`,
  take: async ({ contract }, town) => {
    await setStatus(town, contract, "CANCELED");
    // No stop is written, so `worthOf` still charges the days of the running month. The flag alone
    // keeps the contract from being suspended, resumed or ended again.
    contract.isOver = true;
  },
});

/** Each night the system finds contracts whose year is over. Ana reads from which day on they will cost more, and agrees. */
export const raisePrices = step<object>({
  weight: 3,
  // The contract picked is not passed on: `take` goes through whatever batches are waiting, which
  // may hold several contracts.
  draw: (choice, town) => {
    choice.one(contracts(town).filter(({ isOld }) => isOld));
    return {};
  },
  says: () => "Ana agrees that contracts whose year is over cost 10 % more.",
  take: async (_, town) => {
    const path = "/readjustment-plans/batches";
    const { lotes = [] } = await town.call<{ lotes?: LoteJson[] }>("Ana", "POST", `${path}/list`);
    const waiting = lotes.filter(({ situacao }) => situacao === "SITUACAO_PENDENTE");
    if (!waiting.length) throw new NotNow();
    for (const { id, itens = [] } of waiting) {
      await town.call("Ana", "POST", `${path}/${id}/approve`);
      for (const { firstId, reajusteEm } of itens) {
        const contract = contracts(town).find((one) => one.id === firstId)!;
        const { price, food } = contract.prices.at(-1)!;
        // 303.80 becomes 334.18, and its 86.80 for food 95.48. Both are rounded to whole cents
        // apart; care and jar are what lies between them.
        const [dearer, dearerFood] = [price, food].map((cents) => Math.round(cents * 1.1));
        // The price counts from the day that the batch names, so days before it keep the old one.
        contract.prices.push({ since: dayOf(reajusteEm!), price: dearer!, food: dearerFood! });
        contract.isOld = false;
      }
    }
  },
});
