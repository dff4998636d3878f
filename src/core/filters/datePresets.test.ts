/*
 * Checks the date calculations with fixed days, so the results do not depend on when the tests
 * run. Presets and relative words take today as an argument, and calendarDay takes a moment and a
 * zone.
 */
import { describe, expect, it } from "vitest";
import { calendarDay, datePresets, resolveDatePreset, resolveRelativeDate } from "./datePresets";

describe("resolveDatePreset", () => {
  // Weeks start on Monday: Sunday 2024-06-02 still belongs to the week of 27 May. Three months
  // before 2023-05-31 would be 31 February, which runs on to 3 March, or to 2 March in the leap
  // year 2024.
  it.each([
    ["today", "2024-02-29", "2024-02-29", "2024-02-29"],
    ["yesterday", "2024-03-01", "2024-02-29", "2024-02-29"],
    ["thisweek", "2024-06-02", "2024-05-27", "2024-06-02"],
    ["thisweek", "2024-06-03", "2024-06-03", "2024-06-09"],
    ["last7days", "2024-01-03", "2023-12-27", "2024-01-03"],
    ["next30days", "2024-12-15", "2024-12-15", "2025-01-14"],
    ["overdue", "2024-01-01", "1924-01-01", "2023-12-31"],
    ["over30days", "2024-05-31", "1924-01-01", "2024-05-01"],
    ["lastmonth", "2024-01-31", "2023-12-01", "2023-12-31"],
    ["lastmonth", "2024-03-31", "2024-02-01", "2024-02-29"],
    ["currentmonth", "2023-02-10", "2023-02-01", "2023-02-28"],
    ["currentmonth", "2024-12-10", "2024-12-01", "2024-12-31"],
    ["currentyear", "2024-05-31", "2024-01-01", "2024-12-31"],
    ["last3months", "2023-05-31", "2023-03-03", "2023-05-31"],
    ["last3months", "2024-05-31", "2024-03-02", "2024-05-31"],
    ["last12months", "2024-02-29", "2023-03-01", "2024-02-29"],
    ["lastyear", "2024-07-10", "2023-07-10", "2024-07-10"],
  ])("%s on %s", (id, today, start, end) => {
    expect(resolveDatePreset(id, today)).toEqual({ start, end });
  });

  it("knows twenty ids and nothing else", () => {
    // The set would shrink if two presets shared an id, and the lookup would only ever find the
    // first.
    expect(new Set(datePresets.map((preset) => preset.id)).size).toBe(20);
    for (const text of ["", "2024-05-31", "constructor", undefined]) expect(resolveDatePreset(text)).toBeUndefined();
  });
});

it("resolves relative days and leaves other texts alone", () => {
  const resolve = (text: string) => resolveRelativeDate(text, "2024-03-01");
  // "toString" is inherited by every plain object, so only an own-key check leaves it alone.
  expect(["today", "yesterday", "tomorrow", "2024-05-31", "toString"].map(resolve)).toEqual([
    "2024-03-01",
    "2024-02-29",
    "2024-03-02",
    "2024-05-31",
    "toString",
  ]);
});

it("tells the day of a moment in a zone", () => {
  // At this moment it is still 22:30 of the day before in São Paulo.
  const moment = new Date("2024-06-01T01:30:00Z");
  expect(calendarDay(moment, "America/Sao_Paulo")).toBe("2024-05-31");
  expect(calendarDay(moment, "UTC")).toBe("2024-06-01");
});
