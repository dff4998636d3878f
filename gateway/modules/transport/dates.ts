/*
 * Turns an optional first and last day into GTE and LTE conditions on one date-time field. A bound
 * that is missing or empty adds no condition.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { invalid } from "../../core/errors.ts";
import { daySpan, namedDay } from "../../core/zone.ts";

/** Filter conditions for a period of whole days, in the company's time zone. */
export function dateConditions(fieldName: string, from?: string, to?: string): FilterConditionJson[] {
  // Tries the text as a named day first, then as a moment whose day is taken; what yields no span
  // is refused under the field's name.
  const edge = (moment: string, side: "start" | "end") => {
    const span = daySpan(namedDay(moment) ?? (Number.isNaN(Date.parse(moment)) ? "" : dayOf(moment)));
    if (!span) throw invalid(`"${moment}" não é uma data.`, fieldName);
    return new Date(span[side]).toISOString();
  };
  return [
    ...(from
      ? [{ fieldName, operator: "GTE" as const, fieldType: "DATE_TIME" as const, value: edge(from, "start") }]
      : []),
    ...(to ? [{ fieldName, operator: "LTE" as const, fieldType: "DATE_TIME" as const, value: edge(to, "end") }] : []),
  ];
}
