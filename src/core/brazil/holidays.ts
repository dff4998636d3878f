import { getHolidays } from "@brazilian-utils/brazilian-utils/get-holidays";
import { addDays, type Day } from "../money/dueDates.ts";

interface Holidays {
  /** Name by day. */
  national: Map<Day, string>;
  /** Further days on which banks are closed, such as carnival; other businesses follow their town. */
  banks: Set<Day>;
}
const years = new Map<number, Holidays>();

function isWeekend(day: Day): boolean {
  const weekday = new Date(`${day.slice(0, 10)}T00:00:00Z`).getUTCDay();
  return weekday === 0 || weekday === 6;
}

function holidaysOf(year: number): Holidays {
  const known = years.get(year);
  if (known) return known;
  const holidays: Holidays = { national: new Map(), banks: new Set() };
  for (const { name, date, type } of getHolidays(year)) {
    const day = `${year}-${String(date.getMonth() + 1).padStart(2, "0")}-${String(date.getDate()).padStart(2, "0")}`;
    if (type === "national") holidays.national.set(day, name);
    if (type === "optional") holidays.banks.add(day);
    if (type === "optional" && name.startsWith("Carnaval")) holidays.banks.add(addDays(day, -1));
  }
  years.set(year, holidays);
  return holidays;
}

/** The name of a national holiday, or nothing. */
export const nationalHoliday = (day: Day): string | undefined =>
  holidaysOf(Number(day.slice(0, 4))).national.get(day.slice(0, 10));

/** Whether people work: no weekend, national holiday, carnival or Corpus Christi. Towns may have further holidays. */
export function isWorkday(day: Day): boolean {
  if (isWeekend(day) || nationalHoliday(day)) return false;
  return !holidaysOf(Number(day.slice(0, 4))).banks.has(day.slice(0, 10));
}

/** Banks neither open nor clear on a year's last weekday. */
function isLastOfYear(day: Day): boolean {
  let last: Day = `${day.slice(0, 4)}-12-31`;
  while (isWeekend(last)) last = addDays(last, -1);
  return day.slice(0, 10) === last;
}

/** Whether banks work, so that one can pay. */
export const isBusinessDay = (day: Day): boolean => isWorkday(day) && !isLastOfYear(day);
