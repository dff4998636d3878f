/*
 * Checks Brazilian number texts and unit conversion, where unusable input counts as zero or gives
 * null.
 */
import { expect, it } from "vitest";
import { converteUnidade, formataDinheiro, formataNumero } from "./numbers";

// -0.001 rounds to zero, and the "negative" sign display then drops its minus.
it.each([
  [1234567.891, undefined, "R$ 1.234.567,89"],
  ["1234.5", "USD", "$ 1.234,50"],
  [-1234.5, undefined, "R$ -1.234,50"],
  [-0.001, undefined, "R$ 0,00"],
  [undefined, undefined, "R$ 0,00"],
  ["abc", undefined, "R$ 0,00"],
])("%s %s is %s", (value, currency, text) => expect(formataDinheiro(value, currency)).toBe(text));

it("writes decimals as asked, two when none are", () => {
  expect([formataNumero(1234.5678, 3), formataNumero(1.005), formataNumero(2, 0)]).toEqual([
    "1.234,568",
    "1,01",
    "2,00",
  ]);
});

// 2.5 kg become 2.5 * 1000 / 1 = 2500 g. Equal units return before the family lookup, so "abc"
// gives 0.
it.each([
  [5, "kg", " KG ", 5],
  [2.5, "kg", "g", 2500],
  [1500, "ml", "lt", 1.5],
  [3, "cx", "un", null],
  [3, "", "un", null],
  ["abc", "un", "un", 0],
  [1, "constructor", "un", null],
])("%s %s in %s", (quantity, from, to, result) => expect(converteUnidade(quantity, from, to)).toBe(result));
