/** A calendar day as "2024-05-31": without a clock, it is the same day in every time zone. */
export type Day = string;

/** Whether a day is a business day; `isBusinessDay` of `core/brazil/holidays.ts` knows the national holidays. */
type IsBusinessDay = (day: Day) => boolean;

const DAY_MS = 86_400_000;
const read = (day: Day) => Date.parse(`${day.slice(0, 10)}T00:00:00Z`);
const write = (time: number): Day => new Date(time).toISOString().slice(0, 10);

export const addDays = (day: Day, days: number): Day => write(read(day) + Math.trunc(days) * DAY_MS);

export const daysBetween = (from: Day, to: Day): number => Math.round((read(to) - read(from)) / DAY_MS);

/** The same day of a later month, or that month's last: one month after 31 January comes 28 or 29 February. */
export function addMonths(day: Day, months: number): Day {
  const date = new Date(read(day));
  const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + Math.trunc(months)];
  const lastDay = new Date(Date.UTC(year, month + 1, 0)).getUTCDate();
  return write(Date.UTC(year, month, Math.min(date.getUTCDate(), lastDay)));
}

/** A day of the month in which another one lies, or that month's last: the 31st of February is the 28th or 29th. */
export function dayInMonth(month: Day, day: number): Day {
  const first = `${month.slice(0, 7)}-01`;
  const [wanted, last] = [addDays(first, Math.max(1, day) - 1), addDays(addMonths(first, 1), -1)];
  return wanted < last ? wanted : last;
}

/** The day itself if business is done on it, else the next such day. */
export function toBusinessDay(day: Day, isBusinessDay: IsBusinessDay): Day {
  let next = day.slice(0, 10);
  while (!isBusinessDay(next)) next = addDays(next, 1);
  return next;
}

/** Limit on the number of instalments: thirty years of months. */
export const MOST_INSTALMENTS = 360;

/**
 * The due dates of instalments: so many days apart, or "month" for the same day of each month. Each is counted from
 * the first, so that neither a short month nor a holiday moves those that follow.
 */
export function dueDates(first: Day, count: number, interval: number | "month", isBusinessDay?: IsBusinessDay): Day[] {
  return Array.from({ length: Math.max(1, Math.trunc(count) || 1) }, (_, index) => {
    const day = interval === "month" ? addMonths(first, index) : addDays(first, index * interval);
    return isBusinessDay ? toBusinessDay(day, isBusinessDay) : day;
  });
}
