import { expect, it } from "vitest";
import { dueDates, lateCharges } from "./dueDates.ts";
import { amountInWords } from "./words.ts";

const isWeekday = (day: string) => new Date(day).getUTCDay() % 6 !== 0;

it("counts due dates from the first, so that short months and weekends move nothing else", () => {
  expect(dueDates("2024-01-31", 4, "month")).toEqual(["2024-01-31", "2024-02-29", "2024-03-31", "2024-04-30"]);
  expect(dueDates("2024-11-30", 3, 30)).toEqual(["2024-11-30", "2024-12-30", "2025-01-29"]);
  expect(dueDates("2024-06-01", 3, 7, isWeekday)).toEqual(["2024-06-03", "2024-06-10", "2024-06-17"]);
  expect(dueDates("2024-06-01", 2, 0)).toEqual(["2024-06-01", "2024-06-01"]);
});

it.each([
  // R$ 1.000,00 due on a Saturday, 1% a month and 2% fine
  ["2024-06-01", "2024-06-01", {}, 0, 0, 0],
  ["2024-06-01", "2024-06-03", {}, 2, 0, 0],
  ["2024-06-01", "2024-06-04", {}, 3, 100, 2000],
  ["2024-06-01", "2024-07-01", {}, 30, 1000, 2000],
  ["2024-06-01", "2024-07-01", { interestAfterDays: 21, fineAfterDays: 31 }, 30, 333, 0],
  ["2024-06-10", "2024-06-20", { interestPercentMonth: 0, interestAmountDay: 0.33, fineAmount: 5 }, 10, 330, 2500],
  ["2024-06-10", "2024-06-20", { interestPercentMonth: 0, interestPercentDay: 0.033 }, 10, 330, 2000],
])("charges what is due on %s and paid on %s with %j", (dueDate, today, terms, daysLate, interest, fine) => {
  const charges = lateCharges(100_000, dueDate, today, { interestPercentMonth: 1, finePercent: 2, ...terms }, isWeekday);
  expect(charges).toEqual({ daysLate, interest, fine });
});

it("writes amounts in words, in whole cents", () => {
  expect(amountInWords(123456)).toBe("mil duzentos e trinta e quatro reais e cinquenta e seis centavos");
  expect(amountInWords(100_000_000)).toBe("um milhão de reais");
});
