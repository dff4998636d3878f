/** When goods expire: the last day still counts as a whole. */
import { startOfDay } from "../../../core/format/dates.ts";

type Dated = { expirationDate?: string };

const DAY_MS = 86_400_000;

/** Whole days until the last day: 0 on it, below 0 afterwards; nothing without a date. */
export function daysLeft(expirationDate: string | undefined, now = new Date()): number | undefined {
  const [last, today] = [startOfDay(expirationDate), startOfDay(now)];
  // Rounded, since a day on which the clock changes is no whole one.
  return last && today ? Math.round((last.getTime() - today.getTime()) / DAY_MS) : undefined;
}

export const hasExpired = ({ expirationDate }: Dated, now?: Date): boolean => (daysLeft(expirationDate, now) ?? 0) < 0;
