import type { PermissionConditionJson } from "#schema/user_group/user_group_pb.js";

/** Whether a permission holds now. `day` lists weekdays ("1,2,5"); either end of a period may be missing. */
export function holds(
  { conditionType, day = "", timeFrom, timeTo }: PermissionConditionJson = {},
  now = new Date(),
): boolean {
  if (conditionType === "WEEKDAY") return day.split(",").includes(String(now.getDay()));
  if (conditionType !== "PERIOD") return true;
  return (!timeFrom || Date.parse(timeFrom) <= now.getTime()) && (!timeTo || now.getTime() < Date.parse(timeTo));
}
