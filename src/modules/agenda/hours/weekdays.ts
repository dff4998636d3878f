/*
 * Pairs each day of the week, Monday first, with the schema's value for it and the Portuguese
 * label that people read.
 */
import type { DayOfWeekJson } from "#schema/agenda/common/common_pb.js";

export const weekdays: { value: DayOfWeekJson; text: string }[] = [
  { value: "DAY_OF_WEEK_MONDAY", text: "Segunda" },
  { value: "DAY_OF_WEEK_TUESDAY", text: "Terça" },
  { value: "DAY_OF_WEEK_WEDNESDAY", text: "Quarta" },
  { value: "DAY_OF_WEEK_THURSDAY", text: "Quinta" },
  { value: "DAY_OF_WEEK_FRIDAY", text: "Sexta" },
  { value: "DAY_OF_WEEK_SATURDAY", text: "Sábado" },
  { value: "DAY_OF_WEEK_SUNDAY", text: "Domingo" },
];
