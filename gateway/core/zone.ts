/** Sets the time zone to São Paulo before anything reads the clock, so that local days are right on every machine. */
process.env.TZ = "America/Sao_Paulo";

const date = /^(\d{4})-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/;

export interface Span {
  /** First millisecond of the span. */
  start: number;
  end: number;
}

/** From the first moment of a day to its last one; nothing for a text that is no day. */
export function daySpan(day: string): Span | undefined {
  const match = date.exec(day);
  if (!match) return undefined;
  const [year, month, dayOfMonth] = match.slice(1).map(Number);
  return { start: +new Date(year, month - 1, dayOfMonth), end: +new Date(year, month - 1, dayOfMonth + 1) - 1 };
}

export function localDay(time: number): Span {
  const moment = new Date(time);
  const [year, month, day] = [moment.getFullYear(), moment.getMonth(), moment.getDate()];
  return { start: +new Date(year, month, day), end: +new Date(year, month, day + 1) - 1 };
}

/** A last day without a time includes the whole day. */
export function lastMoment(bound: string): string {
  const { start, end } = localDay(Date.parse(bound));
  return Date.parse(bound) === start ? new Date(end).toISOString() : bound;
}

/** The span of a text: a day, a second, or a millisecond. */
export function timeSpan(text: string): Span | undefined {
  const day = daySpan(text);
  if (day) return day;
  const start = Date.parse(text);
  if (Number.isNaN(start)) return undefined;
  return { start, end: /\.\d+/.test(text) ? start : start + 999 };
}

/** The day meant by a bound that is its first or last second in UTC; nothing for any other moment. */
export const namedDay = (bound: string): string | undefined =>
  /^(\d{4}-\d\d-\d\d)T(?:00:00:00|23:59:59)(?:\.\d+)?Z$/.exec(bound)?.[1];

/** The moment meant by a bound: days run from midnight to midnight in Brasília. */
export function boundMoment(bound: string): string {
  const span = daySpan(namedDay(bound) ?? "");
  return span ? new Date(bound.includes("T00:") ? span.start : span.end).toISOString() : bound;
}
