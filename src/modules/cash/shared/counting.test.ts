/*
 * Checks how a closing count is turned into missing money. Expected sums are in cents and counted
 * ones in reais, so 100_00 matches 100.
 */
import { expect, it } from "vitest";
import { compareCounted, missingMoney } from "./counting";

it.each([
  ["a slip of credit that nobody counted is still owed", { dinheiro: 100 }, 0],
  ["cash is missing", { dinheiro: 90 }, 10],
  ["what was rung up as cash came by Pix", { dinheiro: 90, pix: 10 }, 0],
])("%s", (_, counted, missing) => {
  const found = new Map([
    ["DINHEIRO", 100_00],
    ["CREDIARIO", 40_00],
  ]);
  expect(missingMoney(compareCounted(found, counted))).toBe(missing);
});
