import { expect, it } from "vitest";
import { addDays } from "../../src/core/money/dueDates.ts";
import { usualBefore, type DaySums } from "./risen.ts";

/** Six weeks from a Monday on, without Sundays: more or less each day, and in the last ones `more`, or so many times as much. */
const sixWeeks = ({ more = 0, times = 1, weeks = 1, size = 1 }): DaySums =>
  new Map(
    Array.from({ length: 42 }, (_, day) => day)
      .filter((day) => day % 7 < 6)
      .map((day) => {
        const usual = size * (day % 3) * 50_00;
        return [addDays("2027-01-04", day), day >= 42 - 7 * weeks ? times * usual + more : usual];
      }),
  );
const until = addDays("2027-01-04", 41);

it.each([
  ["more each day of a week", { more: 120_00 }, {}, 300_00],
  ["a little more each day of four weeks", { more: 75_00, weeks: 4 }, {}, 300_00],
  ["what goes up and down as always", {}, {}, undefined],
  ["what colleagues do more as well", { more: 120_00 }, { more: 120_00 }, undefined],
  ["what Christmas brings to the busiest", { times: 3, size: 3 }, { times: 3 }, undefined],
  ["what comes from customers of a colleague on holiday", { times: 2 }, { times: 0 }, undefined],
])("finds %s", (_, own, other, usual) => {
  expect(usualBefore(sixWeeks(own), [sixWeeks(other)], until)).toBe(usual);
});
