/** What somebody does clearly more than in his own weeks before: beside honest colleagues who do it as well, nothing else shows it. */
import { addCents, type Cents } from "../../src/core/money/money.ts";
import { addDays, type Day } from "../../src/core/money/dueDates.ts";

export type DaySums = ReadonlyMap<Day, Cents>;

/** So many weeks are held against all before them: a little more each day shows only after some. */
const WEEKS = [1, 2, 4];
/** So many days tell what is usual. */
const KNOWN_DAYS = 12;
/** So much more in each of these weeks, and at least in all, is worth a line, if it is so many times what chance would do. */
const [OF_WEEK, IN_ALL, BY_CHANCE] = [100_00, 200_00, 3];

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
 * What it was in a usual week, if there is clearly more of it now than the season brings to `others`, and no less of theirs: who stands in for a
 * colleague has his customers, too. `until` is the last day.
 */
export function usualBefore(own: DaySums, others: readonly DaySums[], until: Day): Cents | undefined {
  const [first = until] = [...own.keys()].toSorted();
  const theirs = new Map<Day, Cents>();
  for (const [day, cents] of others.flatMap((sums) => [...sums])) theirs.set(day, (theirs.get(day) ?? 0) + cents);
  for (const weeks of WEEKS) {
    const since = addDays(until, 1 - 7 * weeks);
    const parted = (sums: DaySums) => [daysIn(sums, first, addDays(since, -1)), daysIn(sums, since, until)] as const;
    const [[before, now], [then, lately]] = [parted(own), parted(theirs)];
    const [usual, usualOfOthers] = [meanOf(before), meanOf(then)];
    // Whoever is alone with it is told of by how much it is.
    if (before.length < KNOWN_DAYS || !usualOfOthers) return undefined;
    const [season, fewer] = [meanOf(lately) / usualOfOthers, usualOfOthers - meanOf(lately)];
    const more = addCents(now) - now.length * (usual * Math.max(1, season) + Math.max(0, fewer));
    const doubtOf = (some: readonly Cents[], other: readonly Cents[]) => {
      const spread = (squaresOf(some) + squaresOf(other)) / (some.length + other.length);
      return spread * (other.length + other.length ** 2 / some.length);
    };
    const doubt = Math.sqrt(doubtOf(before, now) + (usual / usualOfOthers) ** 2 * doubtOf(then, lately));
    if (more >= Math.max(IN_ALL, OF_WEEK * weeks) && more > BY_CHANCE * doubt) return Math.round(6 * usual);
  }
  return undefined;
}
