/*
 * Checks the money functions at the points where binary fractions, halves, signs and left-over
 * cents could cost a cent. Most tables hold the arguments followed by the expected result in
 * cents.
 */
import { expect, it } from "vitest";
import { asPercent, fromCents, lineTotal, multiply, percentOf, round, share, split, sum, toCents } from "./money.ts";

it.each([
  [1.005, 101],
  ["1.005", 101],
  [-1.005, -101],
  [0.1 + 0.2, 30],
  // Each is a half on paper, but a little below it in binary.
  [1.15 * 0.3, 35],
  [8.345, 835],
  [0.285, 29],
  [1e-7, 0],
  [999_999_999_999.99, 99_999_999_999_999],
  [null, 0],
  ["", 0],
  [Number.NaN, 0],
])("%s reais are %i cents", (amount, cents) => expect(toCents(amount)).toBe(cents));

it("gives amounts back as records hold them", () => {
  // `toEqual` tells -0 from 0, so a negative zero must come back as a plain one.
  expect([fromCents(1005), fromCents(-0), sum([0.1, 0.2, "0.3", null])]).toEqual([10.05, 0, 0.6]);
  expect([round(2.5, 0), round(-2.5, 0), round(0.123456789055, 11)]).toEqual([3, -3, 0.12345678906]);
});

it.each([
  [0.0123456789, 1234.5678, 1524],
  // 5.235, half a cent on paper
  [34.9, 0.15, 524],
  [1.1, 1.1, 121],
  ["1234567.8901234567", "9999.9999", 1234567877778],
  [-5, 0.001, -1],
])("%s × %s is %i cents", (price, quantity, cents) => expect(lineTotal(price, quantity)).toBe(cents));

it("keeps more decimals where asked", () => expect(multiply(1.23456, 1.1, 5)).toBe(1.35802));

it("turns percentages into values and back", () => {
  // 7.5% of 1990 is 149.25 and gives 149; half of 1999 is 999.5 and rounds away from zero, to 1000
  // or -1000.
  expect([percentOf(1990, 7.5), percentOf(1999, 50), percentOf(-1999, 50)]).toEqual([149, 1000, -1000]);
  expect([asPercent(149, 1990), asPercent(1, 3, 4), asPercent(5, 0)]).toEqual([7.49, 33.3333, 0]);
});

// For 7 over 0, 10 and 20, the exact shares are 0, 2.33 and 4.67. Cut to 0, 2 and 4 they leave one
// cent, which goes to the largest remainder: 0, 2, 5.
it.each([
  [1000, [1, 1, 1], [334, 333, 333]],
  [-1000, [1, 1, 1], [-334, -333, -333]],
  [100, [0.5, 99.5], [1, 99]],
  [5, [0, 0, 0], [2, 2, 1]],
  [7, [0, 10, 20], [0, 2, 5]],
  // The whole value given away: each line comes to nothing, none below it.
  [1003, [3.33, 3.33, 3.37], [333, 333, 337]],
  [0, [1, 2], [0, 0]],
])("shares %i over %j", (amount, weights, shares) => expect(share(amount, weights)).toEqual(shares));

it("always shares out everything", () => {
  // The step of 37 varies the number of lines from 1 to 13, and dividing by 7 gives weights with
  // long fractions.
  for (let amount = 1; amount < 2000; amount += 37) {
    const weights = Array.from({ length: 1 + (amount % 13) }, (_, index) => ((amount * (index + 3)) % 97) / 7);
    expect(share(amount, weights).reduce((a, b) => a + b)).toBe(amount);
  }
});

// A count is cut to a whole number and is at least 1: 2.7 gives two parts, 0 and NaN one. 10000 in
// 3 gives 3333 each, and the chosen end takes the remaining 3334.
it.each([
  [10000, 3, "last", [3333, 3333, 3334]],
  [10000, 3, "first", [3334, 3333, 3333]],
  [10000, 2.7, "last", [5000, 5000]],
  [10000, 0, "last", [10000]],
  [10000, Number.NaN, "last", [10000]],
  [1, 2, "last", [0, 1]],
] as const)("splits %i into %s parts, the rest to the %s", (amount, count, restTo, parts) =>
  expect(split(amount, count, restTo)).toEqual(parts),
);
