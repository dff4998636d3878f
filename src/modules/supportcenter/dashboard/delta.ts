/** How a figure compares with that of the period before. */
import { formataNumero, quantityText } from "@/core/format/numbers";

/**
 * text may be empty while ref still names the previous value, as when a percentage has no base.
 */
export interface Delta {
  text: string;
  tone: "good" | "bad" | "neutral";
  ref: string;
}

/**
 * lowerIsBetter turns the tone round, for figures such as waiting times; neutral takes the tone
 * away but keeps arrow and difference.
 */
interface Options {
  percent?: boolean;
  lowerIsBetter?: boolean;
  format?: (value: number) => string;
  neutral?: boolean;
  /** Missing: on. */
  isComparing?: boolean;
}

/**
 * Whatever is no finite number counts as 0, so "nada", undefined and NaN never reach the
 * arithmetic.
 */
const read = (value: unknown): number => {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
};

export function compareWithPrevious(
  now: unknown,
  before: unknown,
  {
    percent = true,
    lowerIsBetter = false,
    format = (value) => quantityText(value, 1),
    neutral = false,
    isComparing = true,
  }: Options = {},
): Delta | undefined {
  const [current, previous] = [read(now), read(before)];
  // Two zeros give no Delta at all, unlike two equal figures above zero, which give "=".
  if (!isComparing || (!current && !previous)) return undefined;
  const ref = `vs. anterior (${format(previous)})`;
  const same: Delta = { text: "=", tone: "neutral", ref };
  if (current === previous) return same;
  // Nothing can be divided by a previous value of 0, so only the reference is shown.
  if (percent && !previous) return { text: "", tone: "neutral", ref };
  const distance = Math.abs(current - previous);
  const difference = percent ? `${Math.round((distance / Math.abs(previous)) * 100)}%` : format(distance);
  // A difference written without a digit from 1 to 9 has rounded away: 1000 against 999 is 0.1%,
  // becomes "0%" and is shown as "=".
  if (!/[1-9]/.test(difference)) return same;
  // Reads as (current > previous) !== lowerIsBetter: 12 against 10 is a rise, and with
  // lowerIsBetter that is bad.
  const isGood = current > previous !== lowerIsBetter;
  return {
    text: `${current > previous ? "▲" : "▼"} ${difference}`,
    tone: neutral ? "neutral" : isGood ? "good" : "bad",
    ref,
  };
}

/** "45 min", "3 h 20 min", "2 dias 4 h". */
export function minutesText(minutes: number): string {
  const whole = Math.round(minutes);
  if (whole < 60) return `${whole} min`;
  // 1440 minutes make a day. 200 gives 3 h 20 min; 3120 gives 2 days and 4 hours.
  const [days, hours, rest] = [Math.floor(whole / 1440), Math.floor((whole % 1440) / 60), whole % 60];
  // From one day on the minutes are dropped, and the hours too when they are 0.
  if (days) return `${days} ${days === 1 ? "dia" : "dias"}${hours ? ` ${hours} h` : ""}`;
  return `${hours} h${rest ? ` ${rest} min` : ""}`;
}

export const ratingText = (rating: number): string => formataNumero(rating, 1);

/** The period of the same length that ends where this one begins. */
export function periodBefore({ from, to }: { from: string; to: string }): { from: string; to: string } {
  const start = Date.parse(from);
  // Both ends belong to the period, so the one before ends a millisecond earlier and the two never
  // overlap.
  const end = start - 1;
  return { from: new Date(end - (Date.parse(to) - start)).toISOString(), to: new Date(end).toISOString() };
}

/** Every day from the first to the last one, also those on which nothing happened. */
export function daysWithin(first: string, last: string): string[] {
  // Steps from noon to noon in UTC, so the date cut from the ISO text is the one meant. A last day
  // before the first, or an unreadable date, gives an empty list, and no more than 800 days come
  // back.
  const days: string[] = [];
  for (
    let time = Date.parse(`${first}T12:00:00Z`);
    time <= Date.parse(`${last}T12:00:00Z`) && days.length < 800;
    time += 86_400_000
  )
    days.push(new Date(time).toISOString().slice(0, 10));
  return days;
}
