/** What somebody does clearly more than in his own weeks before: beside honest colleagues who do it as well, nothing else shows it. */
import { addCents, type Cents } from "../../src/core/money/money.ts";
import { addDays, type Day } from "../../src/core/money/dueDates.ts";

export type DaySums = ReadonlyMap<Day, Cents>;

/** So many weeks are held against all before them: a little more each day shows only after some. */
const WEEKS = [1, 2, 4];
/** So many days tell what is usual. */
const KNOWN_DAYS = 12;
/** So much more in each of these weeks, and at least in all, is worth a line, if it is so many times what chance would do. */
const [OF_WEEK, IN_ALL, BY_CHANCE] = [100_00, 200_00, 2];

export const meanOf = (all: readonly number[]): number => (all.length ? addCents(all) / all.length : 0);
/** How far all of them are from their mean, squared. */
const squaresOf = (all: readonly number[]): number => {
  const mean = meanOf(all);
  return all.reduce((sum, one) => sum + (one - mean) ** 2, 0);
};

/** The amounts of all days between two, both included. Many are closed on Sundays. */
function daysIn(sums: DaySums, from: Day, until: Day): Cents[] {
  const amounts: Cents[] = [];
  for (let day = from; day <= until; day = addDays(day, 1)) {
    const amount = sums.get(day) ?? 0;
    if (amount || new Date(day).getUTCDay()) amounts.push(amount);
  }
  return amounts;
}

/**
 * What it was in a usual week, if there is clearly more of it now. What `others` do more, each of them, is the season's. `until` is the last day.
 */
export function usualBefore(own: DaySums, others: readonly DaySums[], until: Day): Cents | undefined {
  const [first = until] = [...own.keys()].toSorted();
  for (const weeks of WEEKS) {
    const since = addDays(until, 1 - 7 * weeks);
    const parted = (sums: DaySums) => [daysIn(sums, first, addDays(since, -1)), daysIn(sums, since, until)] as const;
    const [before, now] = parted(own);
    if (before.length < KNOWN_DAYS) return undefined;
    const season = meanOf(others.map(parted).map(([then, lately]) => meanOf(lately) - meanOf(then)));
    const more = addCents(now) - now.length * (meanOf(before) + Math.max(0, season));
    const spread = (squaresOf(before) + squaresOf(now)) / (before.length + now.length);
    const doubt = Math.sqrt(spread * (now.length + now.length ** 2 / before.length));
    if (more >= Math.max(IN_ALL, OF_WEEK * weeks) && more > BY_CHANCE * doubt) return Math.round(6 * meanOf(before));
  }
  return undefined;
}
