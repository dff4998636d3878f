import type { ScheduleJson } from "#schema/ecommerce/ecommerce_pb.js";

/** `dayOfWeek` is a place in this list. */
const weekdays = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];

/** Whether the store is open at this moment, by the clock of its own time zone. */
export function isStoreOpenNow(schedule: ScheduleJson, now = new Date()): boolean {
  let parts: Intl.DateTimeFormatPart[];
  try {
    const timeZone = schedule.timezone || "America/Sao_Paulo";
    parts = new Intl.DateTimeFormat("en-US", {
      timeZone,
      weekday: "short",
      hour: "2-digit",
      minute: "2-digit",
      hourCycle: "h23",
    }).formatToParts(now);
  } catch {
    return false;
  }
  const part = (type: string) => parts.find((one) => one.type === type)?.value ?? "";
  const time = `${part("hour")}:${part("minute")}`;
  const today = schedule.days?.find(({ dayOfWeek = 0 }) => dayOfWeek === weekdays.indexOf(part("weekday")));
  return Boolean(
    today?.isOpen &&
    today.timeSlots?.some(({ openTime = "", closeTime = "" }) => openTime <= time && time <= closeTime),
  );
}
