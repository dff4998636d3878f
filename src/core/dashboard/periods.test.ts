/*
 * Checks the ranges of `rangeOf` in local time, with `now` passed in for the presets so that the
 * results do not depend on the day of the run.
 */
import { expect, it } from "vitest";
import { rangeOf } from "./periods";

const iso = (...parts: [number, number, number, number?, number?, number?, number?]) =>
  new Date(...parts).toISOString();

// An unknown period counts as 30 days: 29 days before 10 March 2026 is 9 February. Months count
// from 0.
it.each([
  ["7d", new Date(2026, 2, 10, 15), iso(2026, 2, 4), iso(2026, 2, 10, 23, 59, 59, 999)],
  ["mtd", new Date(2026, 2, 1, 9), iso(2026, 2, 1), iso(2026, 2, 1, 23, 59, 59, 999)],
  ["nada", new Date(2026, 2, 10), iso(2026, 1, 9), iso(2026, 2, 10, 23, 59, 59, 999)],
])("%s runs from the first moment of its first day to the last one of today", (period, now, from, to) => {
  expect(rangeOf(period, {}, now)).toEqual({ from, to });
});

it("takes chosen days whole, also when the last one was named first", () => {
  const range = { from: iso(2026, 0, 2), to: iso(2026, 0, 5, 23, 59, 59, 999) };
  expect(rangeOf("custom", { from: "2026-01-02", to: "2026-01-05" })).toEqual(range);
  expect(rangeOf("custom", { from: "2026-01-05", to: new Date(2026, 0, 2) })).toEqual(range);
});
