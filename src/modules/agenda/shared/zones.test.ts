/*
 * Checks the conversion between wall clocks and moments, above all around changes of clocks.
 */
import { expect, it } from "vitest";
import { momentOf, wallOf } from "./zones.ts";

// Lisbon moves to summer time on 28 March 2027, so 14:00 is 14:00 UTC on the 22nd but 13:00 UTC on
// the 29th.
it.each([
  ["2027-03-22", "14:00", "Europe/Lisbon", "2027-03-22T14:00:00.000Z"],
  ["2027-03-29", "14:00", "Europe/Lisbon", "2027-03-29T13:00:00.000Z"],
  ["2027-03-29", "14:00", "", "2027-03-29T17:00:00.000Z"],
  ["2027-03-28", "24:00", "Europe/Lisbon", "2027-03-28T23:00:00.000Z"],
  // New York skips from 2:00 to 3:00 on this day.
  ["2027-03-14", "02:30", "America/New_York", "2027-03-14T07:30:00.000Z"],
])("knows the moment of %s %s in %s", (day, time, zone, moment) => {
  expect(new Date(momentOf(day, time, zone)).toISOString()).toBe(moment);
});

it("reads the clock of a place", () => {
  expect(wallOf("2027-03-29T13:00:00Z", "Europe/Lisbon")).toEqual({ day: "2027-03-29", time: "14:00" });
  // Without a zone São Paulo counts, three hours behind UTC, so the day changes too.
  expect(wallOf("2027-03-29T02:00:00Z")).toEqual({ day: "2027-03-28", time: "23:00" });
});
