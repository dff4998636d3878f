/*
 * Short forms become "HH:mm", an empty text stays empty, and impossible times or words give
 * undefined.
 */
import { expect, it } from "vitest";
import { readTime } from "./timeText.ts";

it.each([
  ["8", "08:00"],
  ["830", "08:30"],
  ["8h30", "08:30"],
  ["14:05", "14:05"],
  ["", ""],
  ["25", undefined],
  ["8:75", undefined],
  ["cedo", undefined],
])("reads %o as %o", (text, time) => {
  expect(readTime(text)).toBe(time);
});
