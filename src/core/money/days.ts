import type { Day } from "./dueDates.ts";

/** The day on the calendar on which a moment falls, where this runs. */
export const dayOf = (moment: Date | string): Day => {
  const date = new Date(moment);
  const two = (number: number) => String(number).padStart(2, "0");
  return `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
};

export const today = (): Day => dayOf(new Date());

/** The day's first moment, as records keep a due date. */
export const startOf = (day: Day): string => new Date(`${day.slice(0, 10)}T00:00:00`).toISOString();

/** "31/12/2026". */
export const dayText = (day: Day): string => day.slice(0, 10).split("-").reverse().join("/");
