/*
 * Checks what the cycles of a contract cost after its terms and documents have changed. A Book
 * holds what the amounts are derived from: facts, documents and the current day. Its steps edit a
 * document or pass the facts through a function of facts.ts, then settle, which derives the cycles
 * anew and writes the totals of open ones into their documents. Steps can be chained and their
 * order counts, since a change starts on the day that was set before it. Two tables compare such
 * chains with fixed periods and totals; the last test rolls random steps and compares the sums
 * with a Diary kept day by day.
 */
import { expect, it } from "vitest";
import type { ContractFactsJson } from "#schema/pedido/contract_facts_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays, addMonths, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { cyclesFrom, type Cycle } from "../../../src/modules/contracts/shared/cyclesFrom.ts";
import { paidCents, settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { withCycle } from "./cycleDocument.ts";
import {
  changedCycle,
  linesOf,
  newFacts,
  withDueDate,
  withLines,
  withoutDueDate,
  withoutStop,
  withRhythm,
  withRise,
  withStop,
} from "./facts.ts";

/**
 * The id decides whether a later list changes a line or adds one: "a" at another price is the same
 * line with a new price, while "b" is a further line beside it.
 */
const service = (id: string, valorUnitario: number, more: PedidoServicoJson = {}): PedidoServicoJson => ({
  id,
  servicoId: id,
  servicoNome: id,
  quantidade: 1,
  valorUnitario,
  ...more,
});

/** One contract with its documents, on paper: each step changes a fact or a document, and all others follow. */
class Book {
  facts: ContractFactsJson;
  orders: PedidoJson[] = [];
  day: Day;

  /**
   * The contract is set after `more` is spread, so terms belong in the third argument; a
   * `contract` inside `more` would be overwritten.
   */
  constructor(day: Day, price: number, contract: ContractJson = {}, more: PedidoJson = {}) {
    this.day = day;
    const terms = { recurrenceType: "MONTHLY", recurrenceIncrement: 1, startDate: startOf(day), ...contract } as const;
    const order: PedidoJson = {
      id: "0",
      situacao: "PENDENTE",
      servicos: [service("a", price)],
      ...more,
      contract: terms,
    };
    // The facts are read from the first document before it is settled, so they hold the price and
    // dates as given.
    this.facts = newFacts(order);
    this.orders = [order];
    this.settle();
  }

  /**
   * Only the date moves here. Nothing is settled, so documents keep their amounts until the next
   * step that changes something.
   */
  on(day: Day): this {
    this.day = day;
    return this;
  }
  /**
   * Derived afresh on each call and never stored, so a cycle that was read before a step says
   * nothing about the state after it.
   */
  cycles(until = this.day): Cycle[] {
    return cyclesFrom(this.facts, this.orders, until);
  }
  settle(facts = this.facts): this {
    this.facts = facts;
    for (const cycle of this.cycles()) {
      const order = this.orders.find(({ id }) => id === cycle.orderId);
      // Documents of cycles that are no longer open keep their amounts. A later change of price
      // can't alter them, and the difference shows up in a following cycle instead.
      if (!order || cycle.state !== "open") continue;
      // The document is changed in place, so references to it stay valid, and a copy is needed
      // wherever the earlier state has to be kept.
      Object.assign(order, settleOrder(withCycle(order, cycle)));
      const paid = paidCents(order);
      // Without any payment a document stays pending, even if its total is 0 because a credit
      // covers it.
      if (paid && paid >= toCents(order.valorTotal)) order.situacao = "FECHADO";
    }
    return this;
  }
  /**
   * The first document carries no renewalNumber and counts as cycle 0.
   */
  at(number: number): PedidoJson {
    return this.orders.find(({ contract }) => (contract!.renewalNumber ?? 0) === number)!;
  }
  renew(): this {
    // Needs a coming cycle within the current day's view, and a document for the cycle before it,
    // from which the new one is copied.
    const next = this.cycles().find(({ state }) => state === "coming")!;
    const last = this.at(next.number - 1);
    // The flag is taken out of the copied contract, so an adjustment for one cycle is dropped once
    // and a discount set later isn't lost. In case 28 the 60 off applies to the first cycle (250)
    // and the second costs 310 again.
    const { adjustmentsThisCycleOnly: isOnce, ...contract } = last.contract!;
    this.orders.push({
      ...last,
      id: String(next.number),
      situacao: "PENDENTE",
      pagamentos: [],
      nfseId: "",
      servicos: last.servicos!.filter(({ thisCycleOnly }) => !thisCycleOnly),
      descontoValor: isOnce ? 0 : last.descontoValor,
      contract: { ...contract, renewalNumber: next.number },
    });
    return this.settle();
  }
  /**
   * The default amount is looked up at the time of the call, so it is the total as last settled.
   * Payments are added to earlier ones: 250 and then 60 would close a document of 310.
   */
  pay(number = 0, amount = this.at(number).valorTotal): this {
    const order = this.at(number);
    order.pagamentos = [...(order.pagamentos ?? []), { situacao: "EFETIVADO", valorPago: amount }];
    return this.settle();
  }
  takeBack(number = 0): this {
    // Emptying the payments isn't enough: the status has to go back as well, or the closed
    // document would not be settled anew.
    Object.assign(this.at(number), { pagamentos: [], situacao: "PENDENTE" });
    return this.settle();
  }
  cancel(number: number): this {
    this.at(number).situacao = "CANCELADO";
    return this.settle();
  }
  note(number = 0): this {
    Object.assign(this.at(number), { nfseId: "n", nfseSituacao: "AUTORIZADA" });
    return this.settle();
  }
  /**
   * `servicos` is the complete new list, so a line that isn't in it ends, goods included. By
   * default the change starts today, even if `number` names a later cycle.
   */
  lines(number: number, servicos: PedidoServicoJson[], since: { from: Day } | { cycle: number } = { from: this.day }) {
    const { lines, number: typedIn } = changedCycle(this.cycles(), number, this.day);
    return this.settle(withLines(this.facts, lines, linesOf({ servicos }), typedIn, since));
  }
  price(price: number, number = 0): this {
    return this.lines(number, [service("a", price)]);
  }
  /**
   * The cycle is passed with its present due date, because withDueDate adds the shift to earlier
   * ones. In case 4 that is 26 days forward and 26 back, which makes 0 and removes the entry.
   */
  due(due: Day, number = 0): this {
    return this.settle(
      withDueDate(
        this.facts,
        this.cycles().find((cycle) => cycle.number === number)!,
        due,
      ),
    );
  }
  stop(kind: "SUSPENDED" | "CANCELED" = "SUSPENDED"): this {
    // A document goes if it is pending, has no payment and begins after today. In case 22 the one
    // for 10/4 was made on 26/3 and disappears with the stop on 28/3.
    const isGone = (order: PedidoJson) =>
      order.situacao === "PENDENTE" &&
      !paidCents(order) &&
      dayOf(order.contract!.previousDueDate ?? order.contract!.startDate!) > this.day;
    // Has to be derived before the documents are removed, since withStop looks for the running
    // cycle among those that have one.
    const facts = withStop(this.facts, this.cycles(), { kind: `CONTRACT_STATUS_${kind}` }, this.day);
    const gone = this.orders.filter(isGone);
    this.orders = this.orders.filter((order) => !isGone(order));
    // The moved due dates of removed documents go too; otherwise a document made later under the
    // same number would inherit the shift.
    return this.settle(gone.reduce((all, { contract }) => withoutDueDate(all, contract!.renewalNumber!), facts));
  }
  resume(): this {
    return this.settle(withoutStop(this.facts, this.orders, this.day));
  }
  private first(count: number): Cycle[] {
    // Looks ahead by one period per wanted cycle, counted from the current day, and cuts off the
    // surplus. The length of a period is taken from the first document, also if the rhythm changes
    // later.
    const isYearly = this.orders[0]!.contract!.recurrenceType === "YEARLY";
    return this.cycles(addMonths(this.day, count * (isYearly ? 12 : 1))).slice(0, count);
  }
  /** Each cycle as "10/3–10/4: 310", and its due date where that is another day than the first one. */
  read(count: number): string[] {
    // The year is left out, so a yearly cycle reads "10/4–10/4", as in case 36.
    const short = (day: Day) => `${Number(day.slice(8))}/${Number(day.slice(5, 7))}`;
    return this.first(count).map(
      ({ start, end, due, total }) =>
        `${short(start)}–${short(end)}${due === start ? "" : `, due ${short(due)}`}: ${fromCents(total)}`,
    );
  }
  totals(count: number): number[] {
    return this.first(count).map(({ total }) => fromCents(total));
  }
}

/**
 * From 10/3 to 10/4 there are 31 days, so 310 makes 10 a day and most expected amounts can be
 * checked by head.
 */
const march = (price = 310) => new Book("2027-03-10", price);
const paid = (price = 310) => march(price).pay();
const thirty: ContractJson = { recurrenceType: "DAILY", recurrenceIncrement: 30 };
/**
 * The due date moves five days forward in the calendar, from 10/4 to 5/4, so the first cycle has
 * 25 of its 30 days: 204.8 × 25 / 30 = 170.67.
 */
const fromApril = (more: PedidoJson = {}) =>
  new Book("2044-04-10", 204.8, thirty, more).on("2044-04-01").due("2044-04-05");
/** Half of it is food, which each cycle hands over on its first day. */
const withFood = () =>
  new Book(
    "2027-03-10",
    155,
    {},
    {
      servicos: [service("a", 155)],
      produtos: [{ id: "r", produtoId: "racao", nome: "Ração", quantidade: 1, valorUnitario: 155 }],
    },
  );
const tenPercent = { cycle: 1, batchId: "b", percentual: 10 };

// Each row builds its own book, and the number of expected entries decides how many cycles are
// read. In case 38 the stop covers 13 days of the first paid cycle (130), the whole second one
// (310) and 10 days of the third (100). The third costs 310 − 100 − 440, which is below zero, so
// it is 0 and the remaining 230 lower the fourth to 80.
it.each<[string, () => Book, string[]]>([
  ["1 a due date moved", () => march().due("2027-03-20"), ["10/3–20/4, due 20/3: 410", "20/4–20/5: 310"]],
  [
    "2 of a paid cycle, the next one's",
    () => paid().renew().due("2027-04-20", 1),
    ["10/3–10/4: 310", "10/4–20/5, due 20/4: 413.33", "20/5–20/6: 310"],
  ],
  [
    "3 the agreed day stays",
    () => new Book("2027-01-10", 310).due("2027-02-05"),
    ["10/1–5/3, due 5/2: 540", "5/3–5/4: 310", "5/4–5/5: 310", "5/5–5/6: 310"],
  ],
  [
    "4 moved back",
    () => new Book("2027-01-10", 310).due("2027-02-05").due("2027-01-10"),
    ["10/1–10/2: 310", "10/2–10/3: 310", "10/3–10/4: 310"],
  ],
  [
    "5 a typed due date",
    () => new Book("2027-01-15", 310, { dueDate: startOf("2027-02-05") }),
    ["15/1–15/2, due 5/2: 310", "15/2–15/3, due 5/3: 310"],
  ],
  [
    "6 which is moved",
    () => new Book("2027-01-15", 310, { dueDate: startOf("2027-02-05") }).due("2027-02-10"),
    ["15/1–20/2, due 10/2: 360", "20/2–20/3, due 10/3: 310"],
  ],
  [
    "7 from the 31st",
    () => new Book("2027-01-31", 310),
    ["31/1–28/2: 310", "28/2–31/3: 310", "31/3–30/4: 310", "30/4–31/5: 310"],
  ],
  [
    "8 and its second due date moved",
    () => new Book("2027-01-31", 310).pay().renew().due("2027-03-05", 1),
    ["31/1–28/2: 310", "28/2–5/4, due 5/3: 360", "5/4–5/5: 310"],
  ],
  [
    "9 post-paid",
    () => new Book("2027-01-10", 310, { type: "CONTRACT_TYPE_POST_PAID" }).due("2027-02-20"),
    ["10/1–20/2, due 20/2: 410", "20/2–20/3, due 20/3: 310"],
  ],
  [
    "21 with food, which is eaten",
    () => withFood().pay().on("2027-03-24").stop().on("2027-05-20").resume(),
    ["10/3–10/4: 310", "20/5–20/6: 225", "20/6–20/7: 310"],
  ],
  [
    "24 with food, which isn't handed over twice within days",
    () => withFood().pay().on("2027-03-24").stop().on("2027-05-06").resume(),
    ["10/3–10/4: 310", "6/5–6/6: 225", "6/6–6/7: 310"],
  ],
  ["1 with food", () => withFood().due("2027-03-20"), ["10/3–20/4, due 20/3: 360", "20/4–20/5: 310"]],
  ["10 other services", () => march().on("2027-03-21").price(465), ["10/3–10/4: 410", "10/4–10/5: 465"]],
  [
    "13 with another due date",
    () => march().on("2027-03-21").price(465).due("2027-03-25"),
    ["10/3–25/4, due 25/3: 635", "25/4–25/5: 465"],
  ],
  [
    "13 the other way round",
    () => march().on("2027-03-21").due("2027-03-25").price(465),
    ["10/3–25/4, due 25/3: 635", "25/4–25/5: 465"],
  ],
  [
    "21 suspended for two months",
    () => paid().on("2027-03-24").stop().on("2027-05-20").resume(),
    ["10/3–10/4: 310", "20/5–20/6: 140", "20/6–20/7: 310"],
  ],
  [
    "22 after the next cycle was made",
    () => paid().on("2027-03-26").renew().on("2027-03-28").stop().on("2027-05-20").resume(),
    ["10/3–10/4: 310", "20/5–20/6: 180"],
  ],
  [
    "23 for a week",
    () => paid().on("2027-03-24").stop().on("2027-04-01").resume(),
    ["10/3–10/4: 310", "10/4–10/5: 230", "10/5–10/6: 310"],
  ],
  [
    "24 over the end",
    () => paid().on("2027-03-24").stop().on("2027-04-20").resume(),
    ["10/3–10/4: 310", "10/4–10/5, due 20/4: 36.67", "10/5–10/6: 310"],
  ],
  [
    "27 cancelled, and taken up again",
    () => paid().on("2027-03-24").stop("CANCELED").on("2027-04-20").resume(),
    ["10/3–10/4: 310", "10/4–10/5, due 20/4: 206.67"],
  ],
  ["29 a shorter cycle", () => fromApril(), ["10/4–5/5, due 5/4: 170.67", "5/5–4/6: 204.8"]],
  [
    "36 yearly from the next cycle on",
    () => {
      const book = paid().on("2027-03-20");
      // Set without settling, because the next step settles once both the rhythm and the yearly
      // price are in the facts.
      book.facts = withRhythm(book.facts, 1, { recurrenceType: "YEARLY", recurrenceIncrement: 1 });
      return book.lines(0, [service("a", 3100)], { cycle: 1 });
    },
    ["10/3–10/4: 310", "10/4–10/4: 3100"],
  ],
  [
    "38 two paid cycles",
    () => paid().renew().pay(1).on("2027-03-28").stop().on("2027-05-20").resume(),
    ["10/3–10/4: 310", "10/4–10/5: 310", "10/5–10/6, due 20/5: 0", "10/6–10/7: 80"],
  ],
])("%s", (_name, make, expected) => expect(make().read(expected.length)).toEqual(expected));

// Differences of closed cycles move on to later ones. In case 11 the price rises by 155 for the
// last 20 of 31 days, which is 100 on top of the next 465. In case 14 the credit of 312.58 uses up
// six cycles of 50 and takes 12.58 off the seventh, which leaves 37.42.
it.each<[string, () => Book, number[]]>([
  ["11 other services than were paid", () => paid().on("2027-03-21").price(465), [310, 565, 465]],
  ["12 and back", () => paid().on("2027-03-21").price(465).on("2027-03-26").price(310), [310, 335, 310]],
  ["14 a large credit", () => paid(620).on("2027-03-24").price(50), [620, 0, 0, 0, 0, 0, 0, 37.42, 50]],
  [
    "15 that is paid back",
    () => {
      const book = paid(620).on("2027-03-24").price(50);
      // The credit is 570 × 17 / 31 = 312.58. Once it is recorded as settled, the next cycle costs
      // its plain 50.
      return book.settle({ ...book.facts, settled: [{ day: "2027-03-25", value: 312.58 }] });
    },
    [620, 50],
  ],
  ["16 the next cycle cancelled", () => paid(620).on("2027-03-24").price(310).renew().cancel(1), [620, 0, 140, 310]],
  ["17 and a claim", () => paid().on("2027-03-24").price(620).renew().cancel(1), [310, 0, 790, 620]],
  ["18 the payment taken back", () => paid().on("2027-03-24").price(620).takeBack(), [480, 620]],
  ["19 and the change undone", () => paid().on("2027-03-24").price(620).takeBack().price(310), [310, 310]],
  [
    "20 after the second cycle was paid",
    () => paid().on("2027-03-24").price(620).renew().pay(1).takeBack(),
    [310, 790, 620],
  ],
  ["25 an open cycle, suspended", () => march().on("2027-03-24").stop(), [140]],
  ["25 and taken up", () => march().on("2027-03-24").stop().on("2027-04-01").resume(), [230, 310]],
  ["26 paid in part", () => march().pay(0, 250).on("2027-03-24").stop().on("2027-04-01").resume(), [250, 290]],
  [
    "28 a discount for one cycle",
    () =>
      new Book("2027-03-10", 310, { adjustmentsThisCycleOnly: true }, { descontoValor: 60 })
        .pay()
        .on("2027-03-20")
        .lines(0, [service("b", 310)]),
    [250, 310],
  ],
  ["29 a service added", () => fromApril().lines(0, [service("a", 204.8), service("b", 50)]), [212.33, 254.8]],
  ["30 a discount on it", () => fromApril({ descontoValor: 12 }), [158.67, 192.8]],
  ["30 or on its line", () => fromApril().lines(0, [service("a", 204.8, { descontoValor: 12 })]), [160.67, 192.8]],
  [
    "31 an installation",
    () =>
      new Book(
        "2027-03-10",
        310,
        {},
        {
          descontoValor: 3.33,
          servicos: [service("a", 310), service("i", 33.34, { thisCycleOnly: true })],
        },
      ),
    [340.01, 306.67],
  ],
  ...(
    [
      ["2027-03-22", 540],
      ["2027-03-26", 547.6],
      ["", 631.2],
    ] as const
  ).map(([day, next]): [string, () => Book, number[]] => [
    `32 a service taken out of the next cycle's list on ${day}`,
    () => {
      const book = new Book("2027-03-10", 540, thirty).pay().on("2027-03-22");
      // The added service costs 57 for 30 days, so 1.90 a day. It runs for the 18 days left of the
      // paid cycle, and the next one costs 540 + 57 + 34.20 = 631.20.
      book.lines(0, [service("a", 540), service("b", 57)]).renew();
      // Though the list of cycle 1 is edited, the service ends on `day` within the running cycle.
      // Taken out on 26/3 it has run for four days and leaves 7.60; on the day it was added it
      // leaves nothing.
      return day ? book.on(day).lines(1, [service("a", 540)]) : book;
    },
    [540, next],
  ]),
  [
    "33 a service beside risen prices",
    () => {
      const book = paid();
      book.settle(withRise(book.facts, tenPercent)).renew().on("2027-03-28");
      // 341 is the price after the rise, so only "b" is new: 50 plus 13 of 31 days make 411.97.
      // The cycle after that is 391, which shows that 341 doesn't rise again.
      return book.lines(1, [service("a", 341), service("b", 50)]);
    },
    [310, 411.97, 391],
  ],
  [
    "34 a price typed before they rise",
    () => {
      const book = paid();
      // 400 is too far from the agreed 341 to count as that rise, so it still rises to 440. The 17
      // days at 90 more add 49.35.
      return book.settle(withRise(book.facts, tenPercent)).on("2027-03-24").price(400);
    },
    [310, 489.35, 440],
  ],
  [
    "35 approved after the cycle was made",
    () => {
      const book = new Book("2027-03-10", 1428, { recurrenceType: "YEARLY" }).pay().on("2028-03-01").renew();
      // The second document is still open, so settling raises it as well: 1428 × 1.05 = 1499.40.
      return book.settle(withRise(book.facts, { ...tenPercent, percentual: 5 }));
    },
    [1428, 1499.4],
  ],
  ["37 a note was sent", () => march().note().on("2027-03-21").price(465), [310, 565, 465]],
  ["39 a paid cycle that never begins", () => paid().renew().pay(1).on("2027-03-28").stop("CANCELED"), [310, 310]],
  [
    "41 food of a month that was taken up for some hours",
    () => withFood().stop().on("2027-03-11").resume().stop(),
    [0],
  ],
  ["40 a price typed later", () => paid().renew().on("2027-04-21").price(465, 1), [310, 408.17, 465]],
])("%s", (_name, make, expected) => expect(make().totals(expected.length)).toEqual(expected));

it("says what is left to be settled", () => {
  // `left` is in cents and negative where the customer has credit. The second book has 13 days and
  // a whole cycle to its credit, 130 + 310; the third is cancelled with the end of the running
  // cycle, so only the second payment of 310 is left.
  expect([
    paid(620).on("2027-03-24").price(50).cycles()[0]!.left,
    paid().renew().pay(1).on("2027-03-28").stop().cycles()[1]!.left,
    paid().renew().pay(1).on("2027-03-28").stop("CANCELED").cycles()[1]!.left,
  ]).toEqual([-31258, -44000, -31000]);
});

// --- Any steps in any order

/** Numbers between 0 and 1, the same for each seed. */
function dice(seed: number) {
  let state = seed * 2654435761 + 1;
  return () => {
    // The remainder lies between 0 and 2147483647, so a roll never reaches 1 and can be multiplied
    // into an index of a list.
    state = (state * 1103515245 + 12345) % 2147483648;
    return state / 2147483648;
  };
}

/** The expected terms, written down day by day. */
class Diary {
  /**
   * Entries have to be added in order of their days. The last one that isn't after a day counts,
   * so of two prices on the same day the later wins.
   */
  private readonly prices: [Day, number][] = [];
  private readonly stops: { from: Day; until?: Day }[] = [];
  price(day: Day, cents: number) {
    this.prices.push([day, cents]);
  }
  stop(from: Day) {
    this.stops.push({ from });
  }
  resume(until: Day) {
    // Closes the latest stop, so there must be one. The day of resuming is charged again.
    this.stops.at(-1)!.until = until;
  }
  own({ start, end, state }: Cycle, months: number, moved: number): number {
    if (state === "cancelled") return 0;
    // The price buys a whole usual period, so a day costs the price divided by its length, also in
    // a cycle that was made longer or shorter.
    const full = daysBetween(start, addMonths(start, months));
    let sum = 0;
    // The end belongs to the next cycle. A stop without an end gets "9", which sorts after the
    // days used here, so it covers all that follow.
    for (let day = start; day < end; day = addDays(day, 1))
      if (!this.stops.some(({ from, until = "9" }) => from <= day && day < until))
        sum += this.prices.findLast(([since]) => since <= day)![1];
    // A cycle whose due date wasn't moved must have exactly the usual length; for a moved one both
    // sides are the same number and nothing is checked.
    expect(moved || daysBetween(start, end)).toBe(moved || full);
    // Rounded once for the whole cycle, as rounding each day would add up to other cents.
    return Math.round(sum / full);
  }
}

it("charges each day once, whatever is done in whatever order, and takes back what is undone", () => {
  for (let seed = 1; seed <= 60; seed++) {
    const roll = dice(seed);
    // Each fourth seed is yearly and each third post-paid, so the twelfth seeds are both.
    const months = seed % 4 ? 1 : 12;
    const type = seed % 3 ? "CONTRACT_TYPE_PRE_PAID" : "CONTRACT_TYPE_POST_PAID";
    const book = new Book("2027-01-10", 310, { type, recurrenceType: months > 1 ? "YEARLY" : "MONTHLY" });
    const diary = new Diary();
    diary.price("2027-01-10", 31000);
    const [done, moved]: [string[], Set<number>] = [[], new Set()];
    let isStopped = false;
    const openOne = () => book.cycles().find(({ state }) => state === "open");
    const setPrice = (price: number, number: number) => {
      book.price(price, number);
      diary.price(book.day, toCents(price));
    };
    // A step that doesn't fit the present state does nothing, so any name can be rolled at any
    // time. Steps that change prices or stops tell the diary too, or the two would drift apart.
    const steps: Record<string, () => unknown> = {
      renew: () => !isStopped && book.orders.length < 9 && book.renew(),
      pay: () => {
        const cycle = openOne();
        // A cycle with a total of 0 is skipped, since a payment of 0 wouldn't close it.
        return cycle && cycle.total > 0 && !isStopped && book.pay(cycle.number);
      },
      payHalf: () => {
        const cycle = openOne();
        const order = cycle && book.at(cycle.number);
        return (
          order &&
          cycle.total > 1000 &&
          !order.pagamentos?.length &&
          book.pay(cycle.number, fromCents(cycle.total >> 1))
        );
      },
      takeBack: () =>
        book.orders.at(-1)!.situacao === "FECHADO" && book.takeBack(book.orders.at(-1)!.contract!.renewalNumber),
      services: () => {
        // What was paid in part must not become cheaper.
        const isPaidInPart = book.orders.some((order) => order.situacao === "PENDENTE" && paidCents(order));
        if (!isStopped && !isPaidInPart) setPrice(Math.round(roll() * 90000) / 100, book.orders.length - 1);
      },
      date: () => {
        const cycle = openOne();
        if (!cycle || isStopped || paidCents(book.at(cycle.number))) return;
        const due = addDays(cycle.due, Math.floor(roll() * 20));
        // Days after the 28th are left out because shorter months would cut them back and change
        // the length of later cycles.
        if (due.slice(8) > "28" || due < book.day) return;
        book.due(due, cycle.number);
        moved.add(cycle.number);
      },
      suspend: () => {
        if (isStopped) return;
        book.stop();
        diary.stop(book.day);
        isStopped = true;
      },
      takeUp: () => {
        if (!isStopped) return;
        book.resume();
        diary.resume(book.day);
        isStopped = false;
      },
      cancel: () => {
        const order = book.orders.at(-1)!;
        if (book.orders.length > 1 && order.situacao === "PENDENTE" && !paidCents(order))
          book.cancel(order.contract!.renewalNumber!);
      },
      delete: () => {
        const order = book.orders.at(-1)!;
        if (book.orders.length < 2 || order.situacao !== "PENDENTE" || paidCents(order)) return;
        book.orders.pop();
        // The number can be used again by the next renewal, whose cycle then has its usual length.
        moved.delete(order.contract!.renewalNumber!);
        book.settle(withoutDueDate(book.facts, order.contract!.renewalNumber!));
      },
    };
    for (let step = 0; step < 14; step++) {
      // Multiplying two rolls favours short waits, from 0 to 39 days, so several steps often fall
      // on one day.
      let day = addDays(book.day, Math.floor(roll() * roll() * 40));
      if (day.slice(8) > "28") day = addDays(addMonths(`${day.slice(0, 7)}-01`, 1), 0);
      book.on(day);
      const name = Object.keys(steps)[Math.floor(roll() * Object.keys(steps).length)]!;
      steps[name]!();
      done.push(`${book.day} ${name}`);
      const cycles = book.cycles().filter(({ orderId }) => orderId);
      const own = cycles.map((cycle) => diary.own(cycle, months, Number(moved.has(cycle.number))));
      const sum = (list: number[]) => list.reduce((all, one) => all + one, 0);
      // The seed and the steps so far go into the message, which is enough to repeat a failing
      // run.
      const told = `seed ${seed}: ${done.join(", ")}`;
      // What was charged, plus what is still left after the last document, must equal the price of
      // the days. In case 14 that would be 620 − 312.58 = 307.42: 14 days at 20 and 17 days at 50
      // / 31.
      expect(sum(cycles.map(({ total }) => total)) + cycles.at(-1)!.left, told).toBe(sum(own));
      for (const { total, orderId, state } of cycles) {
        const order = book.orders.find(({ id }) => id === orderId)!;
        if (state !== "cancelled") expect([toCents(order.valorTotal), total >= 0], told).toEqual([total, true]);
      }

      // A change that is undone on the same day has no effect.
      const read = () => book.read(4);
      const before = read();
      const last = book.orders.at(-1)!;
      const price = fromCents(
        toCents(changedCycle(book.cycles(), last.contract!.renewalNumber ?? 0, book.day).lines[0]!.line.valorUnitario),
      );
      if (!isStopped && !paidCents(last)) {
        // Both changes start on the same day, so the second replaces the entry of the first.
        book.price(price + 100, last.contract!.renewalNumber).price(price, last.contract!.renewalNumber);
        expect(read(), told).toEqual(before);
      }
      // What was paid in part is paid in full once its days cost no more.
      if (!isStopped && !book.orders.some((order) => order.situacao === "PENDENTE" && paidCents(order))) {
        // Copies are needed since stopping removes documents that haven't begun, and settling
        // writes into those that stay.
        const orders = book.orders.map((order) => ({ ...order }));
        const facts = book.facts;
        // A stop that is lifted on the day it began is dropped from the facts altogether.
        book.stop().resume();
        const kept = new Set(book.orders.map(({ id }) => id));
        book.orders = [...book.orders, ...orders.filter(({ id }) => !kept.has(id))];
        // Stopping also dropped the moved due dates of the removed documents, so the earlier ones
        // are put back together with them.
        book.settle({ ...book.facts, dueDates: facts.dueDates });
        expect(read(), told).toEqual(before);
      }
    }
  }
});
