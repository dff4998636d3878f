import { expect, it } from "vitest";
import { addDays } from "../../src/core/money/dueDates.ts";
import { usualBefore, type DaySums } from "./risen.ts";

/** Six weeks from a Monday on, without Sundays: more or less each day, and `more` in the last ones. */
const sixWeeks = (more = 0, weeks = 1): DaySums =>
  new Map(
    Array.from({ length: 42 }, (_, day) => day)
      .filter((day) => day % 7 < 6)
      .map((day) => [addDays("2027-01-04", day), (day % 3) * 100_00 + (day >= 42 - 7 * weeks ? more : 0)]),
  );
const until = addDays("2027-01-04", 41);

it.each([
  ["more each day of a week", sixWeeks(120_00), [sixWeeks()], 600_00],
  ["a little more each day of four weeks", sixWeeks(60_00, 4), [sixWeeks()], 600_00],
  ["what goes up and down as always", sixWeeks(), [sixWeeks()], undefined],
  ["what colleagues do more as well", sixWeeks(120_00), [sixWeeks(120_00)], undefined],
])("finds %s", (_, own, others, usual) => {
  expect(usualBefore(own, others, until)).toBe(usual);
});
