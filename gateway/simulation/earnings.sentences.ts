/*
 * Checks the income statement that the server reports against the simulation's own paper. The
 * statement is read through one helper, which turns its result into cents, the unit of the paper.
 * By cash it is held against what lies in the company's own places. By accrual, what is owed is
 * added and what is not earned yet is taken off. Past months have no counterpart on paper: they
 * are held against their own first reading, which is remembered per town.
 */
import type { DreJson } from "#schema/financial/financial_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { earningFaults } from "../checkMoney.ts";
import { Context } from "../core/context.ts";
import { cardFees } from "./bank.ts";
import { TENANT } from "./rents.ts";
import { cents } from "./sales.ts";
import { stagedWorks } from "./stages.ts";
import { sentence } from "./story.ts";
import { centres, customers, NEWCOMER, ORG, perTown, staff, SUPPLIER, type Sale, type Town } from "./town.ts";

/**
 * These names must match those used in payments on paper, such as "drawer Ana".
 */
const ownPlaces = ["bank", "safe", ...Object.keys(staff).map((name) => `drawer ${name}`)];

/** The result of all months, or some, as the owner reads it: of the whole company, or one cost centre. */
async function resultOf(
  town: Town,
  regime: string,
  [from, until] = ["2026-01-01", "2030-12-31"],
  centre = "",
): Promise<number> {
  // Both ends of the period count as part of it. Anything dated outside the default years stays
  // out of the result, though the paper still has it.
  const conditions = [
    { fieldName: "periodo", operator: "GTE", value: from },
    { fieldName: "periodo", operator: "LTE", value: until },
    { fieldName: "regime", value: regime },
    { fieldName: "centroCustoId", value: centre },
  ];
  const report = { reportType: "REPORT_TYPE_DRE", filter: { conditions } };
  return cents((await town.call<{ dre: DreJson }>("Ana", "POST", "/financial/report", report)).dre.result);
}

export const resultByCash = sentence(
  "By cash the income statement says what came in and went out",
  async (town, compare) => {
    // What moves between own places cancels out: 5000 from the safe to the bank is -5000 and
    // +5000. Card money still with the acquirer is not in this sum.
    const moved = ownPlaces.reduce((sum, place) => sum + town.paper.lies(place), 0);
    compare("result by cash", moved + town.missed, await resultOf(town, "CAIXA"));
  },
);

export const allCentres = sentence(
  "The cost centres come to the result of the company, in both views",
  async (town, compare) => {
    for (const regime of ["CAIXA", "COMPETENCIA"]) {
      let sum = 0;
      // Passing undefined keeps the default period, so the parts cover the same days as the whole
      // below.
      for (const centre of centres) sum += await resultOf(town, regime, undefined, centre);
      compare(`all cost centres (${regime})`, await resultOf(town, regime), sum);
    }
  },
);

export const bothViews = sentence(
  "What was earned and what came in differ by what is open, less what customers hold in letters",
  (town, compare) => {
    // The inner context serves only to look up Ana's user, which the outer one needs. Without
    // faults the joined list is empty, as expected here.
    const context = new Context(town.store, { user: new Context(town.store).users.get(staff.Ana.id), orgId: ORG });
    compare("income statement", "", earningFaults(context).join(" "));
  },
);

export const resultByAccrual = sentence(
  "By accrual the income statement says what was earned, whether it was paid or not",
  async (town, compare) => {
    const { paper } = town;
    // Unlike the view by cash, this counts what the acquirer and the marketplace still hold.
    const sold = [...ownPlaces, "acquirer", "marketplace"].reduce((sum, place) => sum + paper.lies(place), 0);
    // An open sale without a note has earned no more than was paid of it.
    const isEarned = (sale: Sale) => town.closed.has(sale) || town.notes.has(sale) || town.receipts.has(sale);
    // Of an open sale of 5000 with 2000 paid, the places hold 2000 and the customer owes 3000.
    // Taking that 3000 off again as waiting leaves the 2000 that were paid.
    const open = town.sales.filter((sale) => !isEarned(sale) && !town.cancelled.has(sale));
    const waiting =
      open.reduce((sum, sale) => sum + paper.owes(sale.customer, sale), 0) +
      stagedWorks(town).reduce((sum, { next }) => sum + next, 0);
    // What a seller got too much is taken off her next commissions, and is no claim until then.
    const people = ["stranger", ...Object.keys(customers), TENANT, NEWCOMER, SUPPLIER];
    // Balances of customers and suppliers count with either sign, those of staff only below zero:
    // -3000 lowers the result by 3000, +3000 adds nothing.
    const owed =
      people.reduce((sum, name) => sum + paper.owes(name), 0) +
      Object.keys(staff).reduce((sum, name) => sum + Math.min(0, paper.owes(name)), 0);
    compare(
      "result by accrual",
      sold - cardFees(town) + owed - waiting + town.missed,
      await resultOf(town, "COMPETENCIA"),
    );
  },
);

/** What months that are over had come to when somebody first read them. */
const known = perTown(() => new Map<string, number>());

export const pastMonths = sentence("A month that is over does not change any more", async (town, compare) => {
  const now = dayOf(new Date());
  for (const [month, last] of [
    ["2027-01", 31],
    ["2027-02", 28],
    ["2027-03", 31],
  ] as const) {
    // Months compare as text because year and month have fixed widths. On 2027-02-10 only January
    // is read, since February still runs.
    if (month >= now.slice(0, 7)) continue;
    for (const regime of ["CAIXA", "COMPETENCIA"]) {
      const found = await resultOf(town, regime, [`${month}-01`, `${month}-${last}`]);
      const key = `${month} (${regime})`;
      // The first reading is compared with itself. It is not overwritten later, so a change keeps
      // showing at each later check.
      if (!known(town).has(key)) known(town).set(key, found);
      compare(key, known(town).get(key)!, found);
    }
  }
});
