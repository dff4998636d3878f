/*
 * Checks nextSend against a table of fixed moments, built in local time just as the function
 * reckons its days and hours.
 */
import { expect, it } from "vitest";
import { nextSend } from "./automationTimes.ts";

// A Thursday.
const at = (day: number, hour: number, minute = 0) => +new Date(2026, 11, day, hour, minute);
/**
 * Weekdays count as in getDay, so 1 to 5 is Monday to Friday.
 */
const office = { startTime: "08:00", endTime: "18:00", weekdays: [1, 2, 3, 4, 5] };

// The closing minute is already outside: Friday the 25th at 18:00 waits until Monday the 28th at
// 08:00.
it.each([
  ["at once without a window", at(24, 22), "", {}, at(24, 22)],
  ["at once within it", at(24, 10), "", office, at(24, 10)],
  ["in the morning", at(24, 6), "", office, at(24, 8)],
  ["the next morning", at(24, 20), "", office, at(25, 8)],
  ["after the weekend", at(25, 18), "", office, at(28, 8)],
  ["at its time today", at(24, 7), "09:30", office, at(24, 9, 30)],
  ["at its time tomorrow", at(24, 11), "09:30", office, at(25, 9, 30)],
  ["as the window opens, where its time is outside", at(24, 20), "06:00", office, at(25, 8)],
  ["on Sunday, which is 0", at(24, 9), "", { weekdays: [0] }, at(27, 0)],
])("sends %s", (_, now, time, window, next) => {
  expect(nextSend(now, time, window)).toBe(next);
});
