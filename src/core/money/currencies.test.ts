/*
 * Checks the lookup of a day's rate, the conversion between currencies and the merging of typed
 * rates, the first and last on one shared table.
 */
import { expect, it } from "vitest";
import { exchange, rateOn, withRates } from "./currencies.ts";

/**
 * The dollar rates are not in order of day, so the lookup has to sort them.
 */
const rates = [
  { moeda: "USD", dia: "2026-03-10", valor: 5.5 },
  { moeda: "USD", dia: "2026-03-02", valor: 5.25 },
  { moeda: "EUR", dia: "2026-03-04", valor: 6.1 },
];

it.each([
  ["USD", "2026-03-01", 5.25],
  ["USD", "2026-03-09", 5.25],
  ["USD", "2026-03-10", 5.5],
  ["EUR", "2026-12-31", 6.1],
  ["", "2026-03-09", 1],
  ["BRL", "2026-03-09", 1],
  ["GBP", "2026-03-09", 0],
])("knows what a unit of %s was worth on %s", (currency, day, rate) => {
  expect(rateOn(rates, currency, day)).toBe(rate);
});

it("exchanges whole cents, and back again", () => {
  expect(exchange(54_90, 1, 5.4321)).toBe(10_11);
  expect(exchange(1_453_15, 5.4321, 1)).toBe(7_893_66);
  // The way back is exact because rounding to reais is off by half a cent at most, which is under
  // a tenth of a cent after dividing by 5.4321.
  for (const cents of [1, 19_99, 20_00, 1_000_01]) expect(exchange(exchange(cents, 5.4321, 1), 1, 5.4321)).toBe(cents);
});

it("keeps one rate a day, also from a page that does not know the latest, and takes one back", () => {
  // The first replaces the 5.5 of the same day; the zero deletes the euro rate.
  const typed = [
    { moeda: "USD", dia: "2026-03-10", valor: 5.6 },
    { moeda: "EUR", dia: "2026-03-04", valor: 0 },
  ];
  expect(withRates(rates, typed).map(({ valor }) => valor)).toEqual([5.25, 5.6]);
});
