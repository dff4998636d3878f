/*
 * Checks the grouping of activities and the list filter against one fixed moment, 24 December 2026
 * at 15:00 local time. Most grouping cases hand in a single activity, so the ids that come back
 * name exactly the group it fell into.
 */
import { expect, it } from "vitest";
import { bucketActivities, matchesActivityFilters } from "./buckets.ts";

/**
 * Months count from zero, so 11 is December.
 */
const now = new Date(2026, 11, 24, 15);
/**
 * Days past the end of the month roll over: `at(8)` asks for 32 December and gets 1 January 2027,
 * the first day that is "later".
 */
const at = (day: number, hour = 0, minute = 0) => new Date(2026, 11, 24 + day, hour, minute).toISOString();

it.each([
  [{ dueAt: at(0) }, "today"],
  [{ dueAt: at(-1, 23, 59) }, "overdue"],
  [{ dueAt: at(1, 8) }, "tomorrow"],
  [{ dueAt: at(7, 22) }, "week"],
  [{ dueAt: at(8) }, "later"],
  [{}, "nodate"],
  [{ dueAt: at(-3), completedAt: at(0) }, "completed"],
])("puts %o into %s", (activity, id) => {
  expect(bucketActivities([activity], now).map((bucket) => bucket.id)).toEqual([id]);
});

it("sorts by time within a group", () => {
  expect(
    bucketActivities(
      [
        { title: "b", dueAt: at(0, 12) },
        { title: "a", dueAt: at(0, 9) },
      ],
      now,
    )[0]!.activities.map(({ title }) => title),
  ).toEqual(["a", "b"]);
});

it.each([
  [{ q: "padaria" }, true],
  [{ q: "bar" }, false],
  [{ type: 0 }, true],
  [{ type: 2 }, false],
  [{ dueAtGte: "2026-12-24", dueAtLte: "2026-12-24" }, true],
  [{ dueAtLte: "2026-12-23" }, false],
])("filters by %o", (filters, shown) => {
  expect(
    matchesActivityFilters({ title: "Visitar", personLabel: "PADARIA SOL", type: 1, dueAt: at(0, 9) }, filters),
  ).toBe(shown);
});

it("shows what is done when asked, and nothing without a day where a day is asked for", () => {
  expect(matchesActivityFilters({ completedAt: at(0) }, {})).toBe(false);
  expect(matchesActivityFilters({ completedAt: at(0) }, { showCompleted: true })).toBe(true);
  expect(matchesActivityFilters({}, { dueAtGte: "2026-01-01" })).toBe(false);
});
