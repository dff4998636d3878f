import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { invalid } from "../../core/errors.ts";
import { daySpan, namedDay } from "../../core/zone.ts";

/** Bounds of a list mean whole days, in the time of the company. */
export function dateConditions(fieldName: string, from?: string, to?: string): FilterConditionJson[] {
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
