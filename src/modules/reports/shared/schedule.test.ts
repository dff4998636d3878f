/*
 * Checks how schedules are put into words and reckoned on the calendar. One table compares the
 * texts, including the defaults for missing fields. Another takes each plan from the same fixed
 * moment through its last send, its next send and the period covered. Dates are built and read in
 * local time.
 */
import { describe, expect, it } from "vitest";
import { closedPeriod, lastDue, nextSend, periodText, type Schedule, scheduleText } from "./schedule";

const daily: Schedule = { periodicidade: "PERIODICIDADE_DIARIA", hora: 7 };
const weekly: Schedule = { periodicidade: "PERIODICIDADE_SEMANAL" };
const monthly = (diaDoMes?: number, hora?: number): Schedule => ({
  periodicidade: "PERIODICIDADE_MENSAL",
  diaDoMes,
  hora,
});
const moment = (date: Date) => `${date.toLocaleDateString("sv-SE")} ${date.getHours()}h`;

it.each([
  [daily, "todo dia às 07h, com o dia anterior"],
  [weekly, "toda segunda-feira às 08h, com a semana anterior"],
  [{ ...weekly, diaDaSemana: 7, hora: 14 }, "todo domingo às 14h, com a semana anterior"],
  [monthly(31, 18), "no último dia do mês às 18h, com o mês anterior"],
  [monthly(), "todo dia 1 às 08h, com o mês anterior"],
  [{}, "todo dia 1 às 08h, com o mês anterior"],
])("%o: %s", (schedule, text) => expect(scheduleText(schedule)).toBe(text));

describe("on Wednesday, 23 December 2026, at nine", () => {
  // Months count from 0, so 11 is December. The plan for nine o'clock meets this moment exactly:
  // it counts as due already, and its next send is a day later.
  const now = new Date(2026, 11, 23, 9);
  it.each([
    [daily, "2026-12-23 7h", "2026-12-24 7h", "22/12/2026"],
    [{ ...daily, hora: 9 }, "2026-12-23 9h", "2026-12-24 9h", "22/12/2026"],
    [weekly, "2026-12-21 8h", "2026-12-28 8h", "14/12/2026 a 20/12/2026"],
    [{ ...weekly, diaDaSemana: 7 }, "2026-12-20 8h", "2026-12-27 8h", "14/12/2026 a 20/12/2026"],
    [monthly(31), "2026-11-30 8h", "2026-12-31 8h", "01/11/2026 a 30/11/2026"],
    [monthly(5), "2026-12-05 8h", "2027-01-05 8h", "01/11/2026 a 30/11/2026"],
  ])("%o was due %s and sends next %s, with %s", (schedule, due, next, period) => {
    // The period is reckoned from now, not from the send: Wednesday the 23rd leads back to Monday
    // the 21st, so the closed week is 14 to 20 December.
    expect([
      moment(lastDue(schedule, now)),
      moment(nextSend(schedule, now)),
      periodText(closedPeriod(schedule, now)),
    ]).toEqual([due, next, period]);
  });
  it("days 29 to 31 mean the last of a short month", () => {
    // February 2027 has 28 days, and the smaller of 28 and the wanted day is taken.
    expect([29, 30, 31].map((day) => moment(nextSend(monthly(day), new Date(2027, 1, 1))))).toEqual(
      Array(3).fill("2027-02-28 8h"),
    );
  });
});
