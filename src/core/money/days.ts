import { toDayDate, toDayTimestamp } from "../format/dates.ts";
import type { Day } from "./dueDates.ts";

/** Calendar day of a moment, in the local time zone. */
export const dayOf = (moment: Date | string): Day => {
  const date = toDayDate(moment) ?? new Date(Number.NaN);
  const two = (number: number) => String(number).padStart(2, "0");
  return `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
};

export const today = (): Day => dayOf(new Date());

/** The day's first moment, as records keep a due date. */
export const startOf = (day: Day): string => toDayTimestamp(day.slice(0, 10))!;

/** "31/12/2026"; "12/2026" for a month. */
export const dayText = (day: Day): string => day.slice(0, 10).split("-").reverse().join("/");

/** "dez/26", for the month "2026-12". */
export const shortMonth = (month = ""): string =>
  new Date(`${month}-15T12:00:00`)
    .toLocaleDateString("pt-BR", { month: "short", year: "2-digit" })
    .replace(". de ", "/");
