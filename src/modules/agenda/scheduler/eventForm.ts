/** What the dialog edits: days and times as the chosen clock shows them, and the event that is stored. */
import type { PersonJson } from "#schema/person/person_pb.js";
import { changedMembers } from "@/core/services/records";
import { messagePhone } from "@/modules/people/shared/billedAddress";
import type { Evento } from "../shared/EventoService";
import { readRecurrence } from "../shared/recurrence";
import { addDay, momentOf, wallOf } from "../shared/zones";

export interface EventTimes {
  day: string;
  start: string;
  /** Later than `day` for events that last longer. */
  endDay: string;
  end: string;
}

export function timesOf({ startTime, endTime, allDay }: Evento, zone: string): EventTimes {
  const first = startTime ? wallOf(startTime, zone) : { day: "", time: "" };
  const last = endTime ? wallOf(endTime, zone) : first;
  // All-day events end at the midnight after their last day.
  if (allDay && endTime) return { day: first.day, start: "", endDay: addDay(last.day, -1), end: "" };
  return { day: first.day, start: first.time, endDay: last.day, end: last.time };
}

export function withTimes(event: Evento, { day, start, endDay, end }: EventTimes, zone: string): Evento {
  const stamp = (moment: number) => new Date(moment).toISOString();
  if (event.allDay)
    return {
      ...event,
      startTime: stamp(momentOf(day, "00:00", zone)),
      endTime: stamp(momentOf(addDay(endDay || day), "00:00", zone)),
    };
  const from = momentOf(day, start, zone);
  let to = end ? momentOf(endDay || day, end, zone) : undefined;
  // From 23:00 to 1:00 ends on the next day.
  if (to !== undefined && to <= from && (!endDay || endDay === day)) to = momentOf(addDay(day), end, zone);
  return { ...event, startTime: stamp(from), endTime: to === undefined ? undefined : stamp(to) };
}

/** Name, e-mail and phone of a person, as an event keeps them. */
export const customerOf = ({ id = "", name = "", contacts = [] }: PersonJson = {}) => ({
  customerId: id,
  customerName: name,
  customerEmail: contacts[0]?.email ?? "",
  customerPhone: messagePhone(contacts),
});

/** The title for a narrow column, where only its beginning can be read: first who comes, then for what. */
export function shortTitle({ title = "", customerName = "" }: Evento): string {
  const parts = title.split(" · ");
  const who = parts.at(-1)!;
  return parts.length > 1 && who && customerName.startsWith(who) ? [who, ...parts.slice(0, -1)].join(" · ") : title;
}

/** Whether nothing but the times differs, as after dragging an event. */
export const isMoveOnly = (before: Evento, after: Evento): boolean =>
  Object.keys({ ...before, ...after }).every(
    (name) =>
      name === "startTime" ||
      name === "endTime" ||
      JSON.stringify(before[name as keyof Evento]) === JSON.stringify(after[name as keyof Evento]),
  );

const placeOf = ({ startTime, endTime, scheduleId, resources = [] }: Evento): string =>
  JSON.stringify([startTime, endTime, scheduleId, ...resources.map(({ resourceId }) => resourceId)]);

/** Whether an event takes another time, schedule or professional than before, who may be off then. */
export const takesOther = (before: Evento, after: Evento): boolean => placeOf(before) !== placeOf(after);

/** The resources of the series, with those that a day has got, and without those that it has lost. */
function resourcesOf({ resources = [] }: Evento, before: Evento, after: Evento): Evento["resources"] {
  const idsOf = (event: Evento) => new Set(event.resources?.map(({ resourceId }) => resourceId));
  const [was, now, own] = [idsOf(before), idsOf(after), new Set(resources.map(({ resourceId }) => resourceId))];
  const isNew = (id?: string) => !was.has(id) && !own.has(id);
  return [
    ...(after.resources ?? []).filter(({ resourceId }) => isNew(resourceId)),
    ...resources.filter(({ resourceId }) => now.has(resourceId) || !was.has(resourceId)),
  ];
}

/** Members of a day that its series has in its own way. */
const ofDay = ["id", "seriesId", "originalStart", "startTime", "endTime", "status", "cancelReason", "recurrenceRule"];

/** Whether a series takes place at this hour, and on this day of the week or month, if its rule names no days of its own. */
function isInRhythm({ startTime, recurrenceRule }: Evento, start: Date): boolean {
  const first = new Date(startTime ?? "");
  const { frequency, rest } = readRecurrence(recurrenceRule);
  const isSameDay = {
    WEEKLY: first.getDay() === start.getDay(),
    MONTHLY: first.getDate() === start.getDate(),
    YEARLY: first.getDate() === start.getDate(),
    ...{ DAILY: true, "": true },
  }[rest ? "" : frequency];
  return isSameDay && (first.getTime() - start.getTime()) % 86_400_000 === 0;
}

/**
 * A change of one day, meant for its whole series: what was changed goes to the other days, which move by as much as this one did. What the day had
 * alone before stays there.
 */
export function forSeries(series: Evento, before: Evento, after: Evento): Evento {
  const time = (stamp: string | undefined) => Date.parse(stamp ?? "");
  const changes = changedMembers(after, before).filter((name) => !ofDay.includes(name));
  const isAt = (day: Evento) => isInRhythm(series, new Date(time(day.startTime)));
  // It may be there already: the answer to a first try was lost, or the day only comes back to the hour of the others.
  const shift = isAt(after) && !isAt(before) ? 0 : time(after.startTime) - time(before.startTime);
  const start = time(series.startTime) + shift;
  const lengthOf = ({ startTime, endTime }: Evento) => time(endTime) - time(startTime);
  const longer = lengthOf(series) === lengthOf(after) ? 0 : lengthOf(after) - lengthOf(before);
  return {
    ...series,
    ...Object.fromEntries(changes.map((name) => [name, after[name as keyof Evento]])),
    ...(changes.includes("resources") && { resources: resourcesOf(series, before, after) }),
    startTime: new Date(start).toISOString(),
    endTime: new Date(start + lengthOf(series) + longer).toISOString(),
  };
}
