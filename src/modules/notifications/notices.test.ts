/*
 * Checks the wording of ages and the grouping by day against a frozen clock, since both functions
 * read the current time themselves.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { formatRelativeTime, groupNoticesByDay } from "./notices";

/**
 * Months count from zero, so this is 20 May 2026, 10:30 in local time.
 */
const now = new Date(2026, 4, 20, 10, 30);

beforeEach(() => vi.useFakeTimers({ now }));
afterEach(() => vi.useRealTimers());

describe("formatRelativeTime", () => {
  const hour = 3600;
  // The pairs sit around the limits: 59 s is under a minute, 61 s gives floor(61 / 60) = 1, and 50
  // h gives floor(50 / 24) = 2 days. Eight days pass the week and show the date.
  it.each([
    [-30, "agora"],
    [59, "agora"],
    [61, "há 1 min"],
    [hour - 1, "há 59 min"],
    [hour, "há 1 h"],
    [25 * hour, "ontem"],
    [48 * hour, "há 2 dias"],
    [50 * hour, "há 2 dias"],
    [8 * 24 * hour, "12/05/2026"],
  ])("%i s ago: %s", (seconds, text) => {
    expect(formatRelativeTime(new Date(now.getTime() - seconds * 1000).toISOString())).toBe(text);
  });

  it("says nothing of no date", () => {
    // The last value is text that is no date, which ends like a missing one.
    expect([null, "", "amanhã"].map((value) => formatRelativeTime(value))).toEqual(["", "", ""]);
  });
});

describe("groupNoticesByDay", () => {
  it("splits at local midnight and keeps the order", () => {
    // Built from local parts and then written in UTC, so the expected days hold in whatever time
    // zone the test runs.
    const at = (...time: [number, number, number, number, number, number]) => new Date(...time).toISOString();
    const notices = [
      { id: "future", createdAt: at(2026, 4, 21, 9, 0, 0) },
      { id: "none" },
      { id: "last second", createdAt: at(2026, 4, 19, 23, 59, 59) },
      { id: "midnight", createdAt: at(2026, 4, 20, 0, 0, 0) },
      { id: "before", createdAt: at(2026, 4, 18, 23, 59, 59) },
    ];
    const groups = groupNoticesByDay(notices).map(({ label, items }) => [label, items.map(({ id }) => id)]);
    // A date after today still counts as "Hoje", and a notice without a date goes to "
    // Anteriores", ahead of "before" as in the list.
    expect(groups).toEqual([
      ["Hoje", ["future", "midnight"]],
      ["Ontem", ["last second"]],
      ["Anteriores", ["none", "before"]],
    ]);
    expect(groupNoticesByDay([])).toEqual([]);
  });
});
