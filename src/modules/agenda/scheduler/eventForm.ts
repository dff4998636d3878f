/** What the dialog edits: days and times as the chosen clock shows them, and the event that is stored. */
import type { PersonJson } from "#schema/person/person_pb.js";
import type { Evento } from "../shared/EventoService";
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
  customerPhone: contacts[0]?.phone ?? "",
});

/** Whether nothing but the times differs, as after dragging an event. */
export const isMoveOnly = (before: Evento, after: Evento): boolean =>
  Object.keys({ ...before, ...after }).every(
    (name) =>
      name === "startTime" ||
      name === "endTime" ||
      JSON.stringify(before[name as keyof Evento]) === JSON.stringify(after[name as keyof Evento]),
  );

/** A change of one day, meant for its whole series: all days move by as much as this one did. */
export function forSeries(series: Evento, before: Evento, after: Evento): Evento {
  const time = (stamp: string | undefined) => Date.parse(stamp ?? "");
  const shift = time(after.startTime) - time(before.startTime);
  const start = time(series.startTime) + shift;
  const length = time(after.endTime) - time(after.startTime);
  const {
    id: _1,
    seriesId: _2,
    originalStart: _3,
    startTime: _4,
    endTime: _5,
    status: _6,
    cancelReason: _7,
    recurrenceRule: _8,
    ...common
  } = after;
  return {
    ...series,
    ...common,
    id: series.id,
    startTime: new Date(start).toISOString(),
    endTime: new Date(start + length).toISOString(),
  };
}
