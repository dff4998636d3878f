/** Which of some amounts come to another one. */
import { addCents, type Cents } from "../../../../src/core/money/money.ts";

/** Among so many, some rarely come to an amount by chance: each one more doubles their sums. */
const mostFor = (amount: Cents): number => Math.min(15, Math.max(4, Math.floor(Math.log2(amount / 50))));

/** As many of the first ones as come to an amount. */
function firstTo<One>(amount: Cents, all: readonly One[], amountOf: (one: One) => Cents): readonly One[] | undefined {
  let left = amount;
  const last = all.findIndex((one) => (left -= amountOf(one)) <= 0);
  return left ? undefined : all.slice(0, last + 1);
}

/** All but one of them, if these come to an amount. */
function allButOne<One>(amount: Cents, all: readonly One[], amountOf: (one: One) => Cents): readonly One[] | undefined {
  const left = addCents(all.map(amountOf)) - amount;
  const other = left > 0 && all.findLast((one) => amountOf(one) === left);
  return other ? all.filter((one) => one !== other) : undefined;
}

/**
 * The first of these that come to an amount, or else the one that does so alone, however many are before it. Those without a gap, such as all that
 * two children have bought in a month, are no chance, however many they are, nor are all but one, such as a commission that came up meanwhile.
 */
export function comingTo<One>(
  amount: Cents,
  all: readonly One[],
  amountOf: (one: One) => Cents,
  most = mostFor(amount),
): readonly One[] | undefined {
  if (!amount) return [];
  for (const [place, one] of all.slice(0, most).entries()) {
    const left = amount - amountOf(one);
    const others = left >= 0 && comingTo(left, all.slice(place + 1, most), amountOf, most);
    if (others) return [one, ...others];
  }
  const alone = all.find((one) => amountOf(one) === amount);
  return alone ? [alone] : (firstTo(amount, all, amountOf) ?? allButOne(amount, all, amountOf));
}

function someTo<One>(
  amount: Cents,
  all: readonly One[],
  amountOf: (one: One) => Cents,
  size: number,
): One[] | undefined {
  if (!size) return amount ? undefined : [];
  for (const [place, one] of all.entries()) {
    const left = amount - amountOf(one);
    const others = left >= 0 && someTo(left, all.slice(place + 1), amountOf, size - 1);
    if (others) return [one, ...others];
  }
  return undefined;
}

/** As few as possible that come to an amount. Two come to it by chance less often than more of them, so they are sought among more. */
export function fewestTo<One>(amount: Cents, all: readonly One[], amountOf: (one: One) => Cents): readonly One[] {
  const sums = 2 ** mostFor(amount);
  for (let size = 1; size <= all.length; size++) {
    let [among, count] = [size, 1];
    while (among < all.length && count <= sums) count = (count * ++among) / (among - size);
    const found = someTo(amount, all.slice(0, among), amountOf, size);
    if (found) return found;
  }
  return [];
}

/** The lines of a day that come to an amount together, if that is most of what went on it, such as everybody's wages. */
export function mostOf<One>(amount: Cents, day: readonly One[], amountOf: (one: One) => Cents): readonly One[] {
  const more = addCents(day.map(amountOf)) - amount;
  if (more < 0 || more > amount) return [];
  const smaller = day.filter((one) => amountOf(one) <= more);
  const others = comingTo(more, smaller, amountOf);
  return others ? day.filter((one) => !others.includes(one)) : [];
}
