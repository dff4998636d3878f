/*
 * Checks series of due dates and the wording of amounts against fixed results.
 */
import { expect, it } from "vitest";
import { dueDates } from "./dueDates.ts";
import { amountInWords } from "./words.ts";

/**
 * Sunday is 0 and Saturday 6, so both leave no remainder. A date without a time is read as UTC,
 * hence `getUTCDay`.
 */
const isWeekday = (day: string) => new Date(day).getUTCDay() % 6 !== 0;

it("counts due dates from the first, so that short months and weekends move nothing else", () => {
  expect(dueDates("2024-01-31", 4, "month")).toEqual(["2024-01-31", "2024-02-29", "2024-03-31", "2024-04-30"]);
  expect(dueDates("2024-11-30", 3, 30)).toEqual(["2024-11-30", "2024-12-30", "2025-01-29"]);
  // 1 June is a Saturday and moves to the 3rd; the next is counted from the 1st, falls on Saturday
  // the 8th and moves to the 10th.
  expect(dueDates("2024-06-01", 3, 7, isWeekday)).toEqual(["2024-06-03", "2024-06-10", "2024-06-17"]);
  expect(dueDates("2024-06-01", 2, 0)).toEqual(["2024-06-01", "2024-06-01"]);
});

it("writes amounts in words, in whole cents", () => {
  expect(amountInWords(123456)).toBe("mil duzentos e trinta e quatro reais e cinquenta e seis centavos");
  expect(amountInWords(100_000_000)).toBe("um milhão de reais");
  expect(amountInWords(200_050, "USD")).toBe("dois mil dólares e cinquenta centavos");
});
