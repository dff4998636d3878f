/*
 * Checks when a counter goes on from 41 and when it restarts at 0. The times lie around local
 * midnight at the end of March, when the UTC date is already 1 April, so a comparison by UTC days
 * would fail the daily and monthly restarts.
 */
import "../../core/zone.ts";
import { expect, it } from "vitest";
import { countedSoFar } from "./sequencial.rules.ts";

const lastUsedAt = "2026-03-31T23:30:00-03:00";

it.each([
  ["goes on without a restart", {}, "2027-01-01T08:00:00-03:00", 41],
  ["goes on within the day", { dailyReset: true }, "2026-03-31T23:59:00-03:00", 41],
  ["starts again each day, by the local clock", { dailyReset: true }, "2026-04-01T00:10:00-03:00", 0],
  ["starts again each month", { monthlyReset: true }, "2026-04-01T00:10:00-03:00", 0],
  ["goes on within the month", { monthlyReset: true }, "2026-03-31T23:59:00-03:00", 41],
])("%s", (_, settings, now, expected) => {
  expect(countedSoFar({ ...settings, currentSequence: 41, lastUsedAt }, new Date(now))).toBe(expected);
});
