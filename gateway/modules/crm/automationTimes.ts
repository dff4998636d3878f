/** Finds times at which an automation may send. */
import type { SendWindowJson } from "#schema/crm_automation/crm_automation_pb.js";

const MINUTE = 60_000;
const minutesOf = (time: string): number => {
  const [hours = 0, minutes = 0] = time.split(":").map(Number);
  return hours * 60 + minutes;
};

/** The next time that fits the rule's time of day and its window of days and hours; now, if that fits. */
export function nextSend(
  now: number,
  sendAtTime = "",
  { startTime = "", endTime = "", weekdays = [] }: SendWindowJson = {},
): number {
  const [from, to] = [startTime ? minutesOf(startTime) : 0, endTime ? minutesOf(endTime) : 24 * 60];
  // Treat a window that ends before it begins as the whole day, since it would never open.
  const [open, close] = to > from ? [from, to] : [0, 24 * 60];
  for (let ahead = 0; ahead <= 8; ahead++) {
    const day = new Date(now);
    day.setDate(day.getDate() + ahead);
    if (weekdays.length && !weekdays.includes(day.getDay())) continue;
    const at = (minutes: number) => new Date(day.getFullYear(), day.getMonth(), day.getDate(), 0, minutes).getTime();
    // Move a time of day outside of the window to its nearest end.
    const wanted = sendAtTime ? Math.min(Math.max(minutesOf(sendAtTime), open), close - 1) : open;
    const first = at(wanted);
    if (first >= now) return first;
    if (!sendAtTime && now < at(close)) return now;
    // Allow for the minute in which it became due.
    if (sendAtTime && now - first < MINUTE) return now;
  }
  return now;
}
