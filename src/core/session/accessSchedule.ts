/** When the members of a group may use the system. Weekday 0 is Sunday, times are "HH:mm", a day ends at "24:00". */
import type { AccessScheduleJson, AccessScheduleRangeJson } from "#schema/user_group/user_group_pb.js";

/** The time windows of a schedule: `ranges`, or without any the single window on each of its days. */
export function windowsOf({
  ranges = [],
  weekdays = [],
  timeFrom,
  timeTo,
}: AccessScheduleJson): AccessScheduleRangeJson[] {
  if (ranges.length > 0) return ranges;
  return weekdays.map((weekday) => ({ weekday, timeFrom: timeFrom || "00:00", timeTo: timeTo || "24:00" }));
}

export function isWithinSchedule(schedule: AccessScheduleJson | undefined, now = new Date()): boolean {
  if (!schedule?.enabled) return true;
  const time = now.toTimeString().slice(0, 5);
  return windowsOf(schedule).some(
    ({ weekday = 0, timeFrom = "", timeTo = "" }) => weekday === now.getDay() && timeFrom <= time && time < timeTo,
  );
}
