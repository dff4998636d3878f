/** Expands a two-digit year to the nearest one: at most 30 years ahead, else in the past. */
function fullYear(digits: string, now: Date): number {
  if (digits.length !== 2) return Number(digits);
  const year = Math.floor(now.getFullYear() / 100) * 100 + Number(digits);
  if (year > now.getFullYear() + 30) return year - 100;
  return year <= now.getFullYear() - 70 ? year + 100 : year;
}

function dayParts(text: string): string[] | undefined {
  const iso = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(text);
  if (iso) return [iso[3]!, iso[2]!, iso[1]!];
  const parted = /^(\d{1,2})[/.\- ](\d{1,2})(?:[/.\- ](\d{4}|\d{2}))?$/.exec(text);
  if (parted) return parted.slice(1);
  const joined = /^(\d{2})(\d{2})(\d{4}|\d{2})?$/.exec(text);
  return joined?.slice(1);
}

const TIME = /[ T,]+(\d{1,2})(?:[:h]?(\d{2}))?(?::(\d{2}))?h?$/;

/** Whether typed dates are past, upcoming, or may be either. */
export type DaysTyped = "past" | "upcoming" | "either";

/**
 * The date that a person typed: "31/12/2024", "31/12/24", "311224", "31/12", with a time after a blank where
 * one is asked for; elsewhere a time that was copied along counts for nothing. Null for a text that is no date.
 * Without a year, "31/12" in January is that of the last year unless days to come are typed, and "05/01" in December that
 * of the next one unless they have gone by.
 */
export function readDate(text: string, withTime = false, now = new Date(), days: DaysTyped = "past"): Date | null {
  const typed = text.trim();
  const whole = dayParts(typed);
  const time = whole ? null : TIME.exec(typed);
  const parts = whole ?? (time ? dayParts(typed.slice(0, time.index)) : undefined);
  if (!parts) return null;
  const [day, month] = [Number(parts[0]), Number(parts[1])];
  const monthsAhead = month - 1 - now.getMonth();
  const otherYear = Number(days !== "past" && monthsAhead < -6) - Number(days !== "upcoming" && monthsAhead > 6);
  const year = parts[2] ? fullYear(parts[2], now) : now.getFullYear() + otherYear;
  const [hours, minutes, seconds] = [1, 2, 3].map((at) => Number((withTime && time?.[at]) || 0)) as [
    number,
    number,
    number,
  ];
  const date = new Date(year, month - 1, day, hours, minutes, seconds);
  const isReal =
    year >= 1000 &&
    date.getDate() === day &&
    date.getMonth() === month - 1 &&
    hours < 24 &&
    minutes < 60 &&
    seconds < 60;
  return isReal ? date : null;
}
