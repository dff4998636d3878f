/**
 * Date ranges that follow the calendar ("last 30 days") and the relative day words of filter definitions.
 * Days are texts like "2024-05-31". The gateway reads this file too and says which day it is in its own zone.
 */

import { dayOf } from "../money/days.ts";

interface DatePreset {
  id: string;
  caption: string;
  /** First and last day, both included. */
  range: (today: string) => [start: string, end: string];
}

interface DateRange {
  start: string;
  end: string;
}

/** The calendar day of a moment, in the machine's own zone unless another is named. */
export const calendarDay = (moment = new Date(), timeZone?: string): string =>
  timeZone
    ? new Intl.DateTimeFormat("sv-SE", { timeZone, year: "numeric", month: "2-digit", day: "2-digit" }).format(moment)
    : dayOf(moment);

interface Step {
  years?: number;
  months?: number;
  days?: number;
  /** Day of the month to start from, before `days` are added. */
  day?: number;
  /** Month to start from, 1 to 12. */
  month?: number;
}

/** Counts in UTC, where every day has 24 hours. A day that a month lacks runs on into the next one. */
function shift(from: string, { years = 0, months = 0, days = 0, day, month }: Step): string {
  const [y, m, d] = from.split("-").map(Number);
  const date = new Date(0);
  date.setUTCFullYear(y + years, (month ?? m) - 1 + months, (day ?? d) + days);
  return date.toISOString().slice(0, 10);
}

const weekday = (day: string) => (new Date(`${day}T00:00:00Z`).getUTCDay() + 6) % 7;
const longAgo = (today: string) => shift(today, { years: -100, month: 1, day: 1 });

export const datePresets: readonly DatePreset[] = [
  { id: "today", caption: "Hoje", range: (t) => [t, t] },
  { id: "yesterday", caption: "Ontem", range: (t) => [shift(t, { days: -1 }), shift(t, { days: -1 })] },
  {
    id: "thisweek",
    caption: "Esta semana",
    range: (t) => [shift(t, { days: -weekday(t) }), shift(t, { days: 6 - weekday(t) })],
  },
  { id: "last7days", caption: "Últimos 7 dias", range: (t) => [shift(t, { days: -7 }), t] },
  { id: "last30days", caption: "Últimos 30 dias", range: (t) => [shift(t, { days: -30 }), t] },
  { id: "next7days", caption: "Próximos 7 dias", range: (t) => [t, shift(t, { days: 7 })] },
  { id: "next15days", caption: "Próximos 15 dias", range: (t) => [t, shift(t, { days: 15 })] },
  { id: "next30days", caption: "Próximos 30 dias", range: (t) => [t, shift(t, { days: 30 })] },
  { id: "overdue", caption: "Vencidos", range: (t) => [longAgo(t), shift(t, { days: -1 })] },
  { id: "over30days", caption: "Há mais de 30 dias", range: (t) => [longAgo(t), shift(t, { days: -30 })] },
  {
    id: "lastmonth",
    caption: "Mês passado",
    range: (t) => [shift(t, { months: -1, day: 1 }), shift(t, { day: 0 })],
  },
  { id: "yeartodate", caption: "No ano até hoje", range: (t) => [shift(t, { month: 1, day: 1 }), t] },
  {
    id: "currentyear",
    caption: "Este ano",
    range: (t) => [shift(t, { month: 1, day: 1 }), shift(t, { month: 12, day: 31 })],
  },
  {
    id: "currentmonth",
    caption: "Este mês",
    range: (t) => [shift(t, { day: 1 }), shift(t, { months: 1, day: 0 })],
  },
  { id: "monthtodate", caption: "No mês até hoje", range: (t) => [shift(t, { day: 1 }), t] },
  { id: "last3months", caption: "Últimos 3 meses", range: (t) => [shift(t, { months: -3 }), t] },
  { id: "last6months", caption: "Últimos 6 meses", range: (t) => [shift(t, { months: -6 }), t] },
  { id: "last9months", caption: "Últimos 9 meses", range: (t) => [shift(t, { months: -9 }), t] },
  { id: "last12months", caption: "Últimos 12 meses", range: (t) => [shift(t, { years: -1 }), t] },
  { id: "lastyear", caption: "Último ano", range: (t) => [shift(t, { years: -1 }), t] },
];

/** Presets for dates in the past. */
export const pastPresets = datePresets.filter(({ id }) => !/^next|^overdue$/.test(id));

export const findDatePreset = (id: unknown) => datePresets.find((preset) => preset.id === id);

/** First and last day of a preset; nothing for an unknown one. */
export function resolveDatePreset(id: unknown, today = calendarDay()): DateRange | undefined {
  const range = findDatePreset(id)?.range(today);
  return range && { start: range[0], end: range[1] };
}

const dayWords: Record<string, number> = { yesterday: -1, today: 0, tomorrow: 1 };

/** "today", "yesterday" and "tomorrow" as a day; every other text as it is. */
export function resolveRelativeDate(text: string, today?: string): string {
  // Look the word up first: this runs for every date of every query, and working out today's date is slow.
  return Object.hasOwn(dayWords, text) ? shift(today ?? calendarDay(), { days: dayWords[text] }) : text;
}
