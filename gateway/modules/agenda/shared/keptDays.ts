import type { ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import type { Context } from "../../../core/context.ts";
import { daysOf, ownRecord, seriesIn, timeOf, type Where, YEAR } from "./events.ts";
import { leavesOut } from "./hours.ts";

type Hours = Pick<ScheduleJson, "availability" | "exceptions" | "config">;

/** Weekdays, days off and holidays: other hours of a day close none. */
const closings = ({ availability = [], exceptions = [], config }: Hours): string => {
  const days = new Set(availability.filter(({ active }) => active).map(({ dayOfWeek }) => dayOfWeek));
  return JSON.stringify([[...days].toSorted(), exceptions, Boolean(config?.closedOnNationalHolidays)]);
};

/**
 * Gives the days of series that a closing would drop records of their own, so that they stay until somebody moves or cancels them. Those that took
 * place are kept too.
 */
export function keepDays(
  context: Context,
  where: Where,
  { before, next }: Record<"before" | "next", Hours>,
  hoursOf: (schedule: ScheduleJson) => [schedule: ScheduleJson, resources: ResourceJson[]],
): void {
  if (closings(next) === closings(before)) return;
  for (const series of seriesIn(context, where)) {
    const schedule = context.records(ScheduleSchema).find(series.scheduleId ?? "") ?? {};
    const begin = timeOf(series.startTime);
    const isDropped = leavesOut(...hoursOf(schedule), begin);
    for (const { id = "", startTime } of daysOf(context, series, begin, Date.now() + YEAR))
      if (isDropped(timeOf(startTime))) ownRecord(context, id);
  }
}
