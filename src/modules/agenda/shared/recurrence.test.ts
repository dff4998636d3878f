/*
 * Checks that stored repetition rules survive reading and writing, and how they are worded in
 * Portuguese.
 */
import { expect, it } from "vitest";
import { readRecurrence, recurrenceText, writeRecurrence } from "./recurrence.ts";

it.each([
  ["", ""],
  ["FREQ=DAILY", "Todos os dias"],
  ["FREQ=WEEKLY;INTERVAL=2;COUNT=6", "A cada 2 semanas, 6 vezes"],
  ["FREQ=WEEKLY;COUNT=6;BYDAY=MO,WE", "Toda semana, 6 vezes"],
  ["FREQ=MONTHLY;UNTIL=20271231T235959Z", "Todo mês, até 31/12/2027"],
])("reads %o, and writes it as it was", (rule, text) => {
  // The comparison is of whole strings, so the order of the written parts counts too.
  expect(writeRecurrence(readRecurrence(rule))).toBe(rule);
  expect(recurrenceText(rule)).toBe(text);
});
