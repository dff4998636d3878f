/** Finds the events of a period, and conflicts between them. */
import { EventSchema, type ConflictPeriodJson, type EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { DAY, USUAL_ZONE, wallOf } from "../../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { leavesOut } from "./hours.ts";
import { daysBetween, findDay, readDayId } from "./series.ts";

export const events = (context: Context) => context.records(EventSchema);

/** Most days of one event; longer ones would make searching a period slow. */
export const MOST_DAYS = 62;
export const YEAR = 366 * DAY;
const SHOWN_CONFLICTS = 50;

export const timeOf = (stamp: string | undefined): number => Date.parse(stamp ?? "");

export function scheduleOf(context: Context, id = ""): ScheduleJson {
  const schedule = id ? context.records(ScheduleSchema).find(id) : undefined;
  if (!schedule) throw invalid(id ? "A agenda escolhida não existe mais." : "Escolha a agenda.", "scheduleId");
  return schedule;
}

export const zoneOf = (schedule: ScheduleJson | undefined): string => schedule?.config?.timezone || USUAL_ZONE;

/** A cached look-up of schedules' time zones; a deleted schedule has the default one. */
export function zonesOf(context: Context): (scheduleId: string | undefined) => string {
  const known = new Map<string, string>();
  return (id = "") => {
    if (!known.has(id)) known.set(id, zoneOf(id ? context.records(ScheduleSchema).find(id) : undefined));
    return known.get(id)!;
  };
}

type FindDays = (series: EventJson, from: number, to: number) => EventJson[];

/** Finds the days on which series take place: those that nobody has changed fall out where the agenda is closed. */
function dayFinder(context: Context): FindDays {
  const schedules = new Map<string, ScheduleJson>();
  const resources = new Map<string, ResourceJson>();
  const known = <Found>(map: Map<string, Found>, id: string, find: () => Found) => {
    if (!map.has(id)) map.set(id, find());
    return map.get(id)!;
  };
  return (series, from, to) => {
    const { scheduleId = "", resources: taken = [] } = series;
    const schedule = known(schedules, scheduleId, () => context.records(ScheduleSchema).find(scheduleId) ?? {});
    const own = taken.map(({ resourceId: id = "" }) =>
      known(resources, id, () => context.records(ResourceSchema).find(id) ?? {}),
    );
    const isLeftOut = leavesOut(schedule, own, timeOf(series.startTime));
    return daysBetween(series, from, to, zoneOf(schedule)).filter(({ startTime }) => !isLeftOut(timeOf(startTime)));
  };
}

/** The days of a series that take place in the period, but for those that were changed by themselves. */
export const daysOf = (context: Context, series: EventJson, from: number, to: number): EventJson[] =>
  dayFinder(context)(series, from, to);

/** The days of the next year on which a series falls out, since the agenda is closed. */
export function closedDays(context: Context, series: EventJson): string[] {
  if (!series.recurrenceRule) return [];
  const from = Math.max(Date.now(), timeOf(series.startTime));
  const open = new Set(daysOf(context, series, from, from + YEAR).map(({ id }) => id));
  return daysBetween(series, from, from + YEAR, zonesOf(context)(series.scheduleId)).flatMap(({ id, startTime }) =>
    open.has(id) ? [] : startTime!,
  );
}

export interface Where {
  scheduleIds?: readonly string[];
  resourceIds?: readonly string[];
  customerId?: string;
}

const resourceIdsOf = ({ resources = [] }: EventJson) => resources.map(({ resourceId }) => resourceId!);

/** Whether the event matches the given schedules, resources and customer. */
const isThere = (event: EventJson, { scheduleIds = [], resourceIds = [], customerId }: Where): boolean =>
  (!customerId || event.customerId === customerId) &&
  (!scheduleIds.length || scheduleIds.includes(event.scheduleId!)) &&
  (!resourceIds.length || resourceIdsOf(event).some((id) => resourceIds.includes(id)));

/** The repeated events there. */
export const seriesIn = (context: Context, where: Where): EventJson[] =>
  events(context)
    .list({ conditions: [{ fieldName: "seriesScheduleId", operator: "NOT_NULL" }] })
    .filter((event) => isThere(event, where));

/** The events that overlap the period, in the order of time, with each day of a series as one event. */
export function eventsBetween(context: Context, from: number, to: number, where: Where = {}): EventJson[] {
  const stamp = (time: number) => new Date(time).toISOString();
  const single = events(context).list({
    match: { ...(where.scheduleIds?.length && { scheduleId: [...where.scheduleIds] }) },
    conditions: [
      { fieldName: "startTime", operator: "GTE", value: stamp(from - MOST_DAYS * DAY) },
      { fieldName: "startTime", operator: "LT", value: stamp(to) },
      { fieldName: "endTime", operator: "GT", value: stamp(from) },
    ],
  });
  const find = dayFinder(context);
  const days = seriesIn(context, where).flatMap((event) => find(event, from, to));
  return [...single.filter((event) => !event.recurrenceRule && isThere(event, where)), ...days].toSorted(
    (a, b) => timeOf(a.startTime) - timeOf(b.startTime),
  );
}

/** All coming events; for a series, the days of one round of its rule. */
export function eventsToCome(context: Context, where: Where): EventJson[] {
  const now = Date.now();
  const find = dayFinder(context);
  const single = events(context).list({
    conditions: [{ fieldName: "endTime", operator: "GT", value: new Date(now).toISOString() }],
  });
  const days = seriesIn(context, where).flatMap((event) => {
    const from = Math.max(now, timeOf(event.startTime));
    const round = YEAR * Number(/INTERVAL=(\d{1,2})/.exec(event.recurrenceRule ?? "")?.[1] ?? 1);
    return find(event, from, from + round);
  });
  return [...single.filter((event) => !event.recurrenceRule && isThere(event, where)), ...days].filter(
    (event) => !isCancelled(event),
  );
}

/** A stored event, or the day of a series that its id names. */
export function getEvent(context: Context, id = ""): EventJson {
  const stored = events(context).find(id);
  if (stored) return stored;
  const named = readDayId(id);
  const series = named && events(context).find(named.seriesId);
  if (!series) return events(context).get(id);
  const zone = zonesOf(context)(series.scheduleId);
  // The series may have been moved to another hour since this id was made.
  const { day } = wallOf(named.start, zone);
  const changed = () =>
    events(context)
      .list({ match: { seriesId: series.id } })
      .find(({ originalStart }) => wallOf(originalStart!, zone).day === day);
  return findDay(series, named.start, zone) ?? changed() ?? events(context).get(id);
}

/** The record that holds changes of the event; for a day of a series it is made if needed. */
export function ownRecord(context: Context, id: string): EventJson {
  const event = getEvent(context, id);
  if (!event.seriesId || events(context).find(event.id!)) return event;
  const series = events(context).get(event.seriesId);
  events(context).update(
    series.id!,
    { ...series, changedDays: [...(series.changedDays ?? []), event.originalStart!] },
    { version: false },
  );
  const { id: dayId, createdAt: _1, updatedAt: _2, fields: _3, ...day } = event;
  if (context.store.get(EventSchema.typeName, context.orgId, dayId!))
    throw notFound("Este dia da repetição foi excluído.");
  return events(context).create(day, dayId);
}

export const isCancelled = ({ status }: EventJson): boolean => status === "EVENT_STATUS_CANCELLED";

interface Taken {
  scheduleId: string;
  resourceIds: readonly string[];
  /** Id of an event or series to leave out, so that it does not conflict with itself. */
  except?: string;
}

/**
 * Events that occupy the schedule or a resource in the period: those on the same schedule, unless it allows overlaps, and
 * those with the same shared resource on any schedule.
 */
export function takenBetween(
  context: Context,
  from: number,
  to: number,
  { scheduleId, resourceIds, except }: Taken,
): EventJson[] {
  const isShared = !scheduleId || context.records(ScheduleSchema).find(scheduleId)?.config?.allowOverlap;
  if (isShared && !resourceIds.length) return [];
  const found = eventsBetween(context, from, to, resourceIds.length ? {} : { scheduleIds: [scheduleId] });
  return found.filter(
    (event) =>
      !isCancelled(event) &&
      (!except || (event.id !== except && event.seriesId !== except)) &&
      ((!isShared && event.scheduleId === scheduleId) || resourceIdsOf(event).some((id) => resourceIds.includes(id))),
  );
}

/** Conflicts of an event with others; a series is checked for a year. */
export function conflictsOf(context: Context, event: EventJson): ConflictPeriodJson[] {
  const [start, end] = [timeOf(event.startTime), timeOf(event.endTime)];
  const periods = event.recurrenceRule
    ? daysOf(context, { ...event, id: event.id || "novo" }, start, start + YEAR)
    : [event];
  if (isCancelled(event) || !periods.length) return [];
  const last = Math.max(end, ...periods.map(({ endTime }) => timeOf(endTime)));
  const taken = takenBetween(context, start, last, {
    scheduleId: event.scheduleId!,
    resourceIds: resourceIdsOf(event),
    except: event.id,
  });
  const found = new Map<string, EventJson>();
  let first = 0;
  for (const period of periods) {
    const [from, to] = [timeOf(period.startTime), timeOf(period.endTime)];
    while (first < taken.length && timeOf(taken[first].startTime) < from - MOST_DAYS * DAY) first++;
    for (let place = first; place < taken.length && timeOf(taken[place].startTime) < to; place++) {
      if (timeOf(taken[place].endTime) > from) found.set(taken[place].id!, taken[place]);
    }
    if (found.size >= SHOWN_CONFLICTS) break;
  }
  return [...found.values()]
    .slice(0, SHOWN_CONFLICTS)
    .map(({ id, title, startTime, endTime }) => ({ eventId: id, eventTitle: title, startTime, endTime }));
}
