import { type DateValue, toDate } from "@/core/format/dates";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** A moment in milliseconds, or null. Numbers below a trillion are seconds, as some services count. */
export function toEpochMillis(value: DateValue): number | null {
  const millis = typeof value === "number" && value < 1e12 ? value * 1000 : value;
  return toDate(millis)?.getTime() ?? null;
}

const count = (number: number, one: string, many: string) =>
  number === 0 ? "" : `${number} ${number === 1 ? one : many}`;

/** "1 ano e 2 meses", "12 dias"; null when either end is missing or they stand the wrong way round. */
export function formatElapsedPeriod(start: DateValue, end: DateValue): string | null {
  const [from, to] = [toEpochMillis(start), toEpochMillis(end)];
  if (from === null || to === null || to < from) return null;
  const [first, last] = [new Date(from), new Date(to)];
  const difference = (last.getFullYear() - first.getFullYear()) * 12 + last.getMonth() - first.getMonth();
  const months = last.getDate() < first.getDate() ? difference - 1 : difference;
  if (months < 1) return count(Math.floor((to - from) / DAY), "dia", "dias") || "menos de 1 dia";
  return [count(Math.floor(months / 12), "ano", "anos"), count(months % 12, "mês", "meses")]
    .filter(Boolean)
    .join(" e ");
}

const isDuration = (ms: number) => Number.isFinite(ms) && ms >= 0;
const withRest = (main: string, rest: number, unit: string) => (rest ? `${main} ${rest} ${unit}` : main);

/** Two units at most: "1 sem. 2 d", "3 h 5 min", "< 1 min". */
export function formatDurationShort(ms: number): string | null {
  if (!isDuration(ms)) return null;
  const days = Math.floor(ms / DAY);
  const hours = Math.floor((ms % DAY) / HOUR);
  const minutes = Math.floor((ms % HOUR) / MINUTE);
  if (days >= 7) return withRest(`${Math.floor(days / 7)} sem.`, days % 7, "d");
  if (days > 0) return withRest(`${days} d`, hours, "h");
  if (hours > 0) return withRest(`${hours} h`, minutes, "min");
  return minutes > 0 ? `${minutes} min` : "< 1 min";
}

const twoDigits = (number: number) => String(number).padStart(2, "0");

/** Time left, to the second below a day: "1 h 0 min 05 s". */
export function formatCountdown(ms: number): string | null {
  if (!isDuration(ms)) return null;
  const total = Math.ceil(ms / 1000);
  const days = Math.floor(total / 86_400);
  const hours = Math.floor((total % 86_400) / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const seconds = total % 60;
  if (days > 0) return `${days} d ${hours ? `${hours} h ` : ""}${twoDigits(minutes)} min`;
  if (hours > 0) return `${hours} h ${minutes} min ${twoDigits(seconds)} s`;
  return minutes > 0 ? `${minutes} min ${twoDigits(seconds)} s` : `${seconds} s`;
}
