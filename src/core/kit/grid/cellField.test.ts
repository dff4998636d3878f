/*
 * Checks how typed text becomes a cell value, where the value before decides the form of a date.
 */
import { expect, it } from "vitest";
import { readCell } from "./cellField";

// Null means emptied, undefined means invalid. 14:30 becomes 17:30Z only where local time is three
// hours behind UTC.
it.each([
  ["12,5", { type: "number" }, 1, 12.5],
  ["1,005", { type: "currency" }, 1, 1.01],
  ["abc", { type: "number" }, 1, undefined],
  [" ", { type: "currency" }, 1, null],
  ["abc", {}, "x", "abc"],
  ["31/12/24", { type: "date" }, "2024-05-10", "2024-12-31"],
  ["31/12/24", { type: "date" }, "2024-05-10T12:00:00Z", "2024-12-31T12:00:00.000Z"],
  ["31/12/24 14:30", { type: "datetime" }, "2024-05-10T12:00:00Z", "2024-12-31T17:30:00.000Z"],
  ["31/12/24", { type: "date" }, new Date(2024, 4, 10).getTime(), new Date(2024, 11, 31).getTime()],
  ["31/12/24", { type: "date", valueFormat: "YYYY-MM-DD" }, null, "2024-12-31"],
  ["hoje", { type: "date" }, "2024-05-10", undefined],
])("%o in a cell of %o after %o is %o", (text, column, before, value) =>
  expect(readCell(text, column, before)).toEqual(value),
);
