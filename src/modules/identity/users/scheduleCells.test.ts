/*
 * Checks the schedule's cell functions mostly by round trips: windows go into a week of half hours
 * and are read back, with or without painting in between. Expected values are windows or summaries
 * instead of raw flags; cell 16 is the half hour from 08:00.
 */
import { describe, expect, it } from "vitest";
import { cellTime, daySummary, paint, presets, rangesOf, toggleDay, toggleHour, weekOf } from "./scheduleCells";

const monday = (timeFrom: string, timeTo: string) => ({ weekday: 1, timeFrom, timeTo });

describe("windows and cells", () => {
  // In the row with odd minutes, 08:10 falls at 16.3 cells and is rounded down to 16, while 11:40
  // falls at 23.3 and is rounded up to 24, hence 12:00.
  it.each([
    ["neighbours join", [monday("08:00", "12:00"), monday("12:00", "13:30")], [monday("08:00", "13:30")]],
    ["a day ends at 24:00", [monday("22:00", "24:00")], [monday("22:00", "24:00")]],
    ["odd minutes widen to the half hour", [monday("08:10", "11:40")], [monday("08:00", "12:00")]],
    ["overlaps count once", [monday("08:00", "12:00"), monday("10:00", "11:00")], [monday("08:00", "12:00")]],
    ["a day that does not exist is left out", [{ weekday: 9, timeFrom: "08:00", timeTo: "09:00" }], []],
  ])("%s", (_what, ranges, expected) => expect(rangesOf(weekOf(ranges))).toEqual(expected));

  it("come back from every preset as they went in", () => {
    for (const { ranges } of presets)
      expect(rangesOf(weekOf(ranges))).toEqual([...ranges].sort((a, b) => a.weekday! - b.weekday!));
  });
});

const run = (from: number, to: number, isOn: boolean) => ({
  start: { weekday: 1, cell: from },
  end: { weekday: 1, cell: to },
  isOn,
});

describe("painting", () => {
  it("from the first to the second cell of an hour covers that hour, in either direction", () => {
    for (const [from, to] of [
      [16, 17],
      [17, 16],
    ]) {
      expect(rangesOf(paint(weekOf([]), run(from, to, true)))).toEqual([monday("08:00", "09:00")]);
    }
  });

  it("takes a hole out of a window", () => {
    // Cells 24 and 25 are 12:00 to 13:00, as the end cell is painted too.
    const week = paint(weekOf([monday("08:00", "18:00")]), run(24, 25, false));
    expect(rangesOf(week)).toEqual([monday("08:00", "12:00"), monday("13:00", "18:00")]);
    expect(daySummary(week[1])).toBe("8–12, 13–18");
  });

  it("by a label fills first, and empties what is full", () => {
    const full = toggleDay(weekOf([monday("08:00", "09:00")]), 1);
    expect([daySummary(full[1]), daySummary(toggleDay(full, 1)[1])]).toEqual(["Dia inteiro", "Sem acesso"]);
    // Only Monday's first half of the hour is on, so the click fills the hour on all seven days,
    // one window each; the second click finds it full and empties it.
    const hour = toggleHour(weekOf([monday("08:00", "08:30")]), 8);
    expect(rangesOf(hour)).toHaveLength(7);
    expect(rangesOf(toggleHour(hour, 8))).toEqual([]);
  });

  it("names half hours", () => expect([0, 1, 17, 48].map(cellTime)).toEqual(["00:00", "00:30", "08:30", "24:00"]));
});
