/**
 * Finds free times and books them, for the staff and for customers of the portal. Whoever is faster gets the time: looking
 * and storing are one step.
 *
 *     const { slots } = freeTimes(context, { resourceIds: [id], day: "2027-03-29" });
 *     const { event } = book(context, { …, startTime }, { onlyFree: true });
 */
import {
  EventSchema,
  type AvailableSlotJson,
  type ConflictPeriodJson,
  type EventJson,
} from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { addDay, DAY, momentOf, wallOf } from "../../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal, unlessRefused } from "../../../core/errors.ts";
import {
  closedDays,
  conflictsOf,
  daysOf,
  events,
  eventsBetween,
  getEvent,
  isCancelled,
  MOST_DAYS,
  ownRecord,
  scheduleOf,
  takenBetween,
  timeOf,
  YEAR,
  zoneOf,
  zonesOf,
} from "./events.ts";
import { isSameCustomer, noteChange } from "./notices.ts";
import { AHEAD, forgetSent } from "./reminders.ts";
import { closingHoliday, openHours, without, type Stretch } from "./hours.ts";
import { dayId, endOfSeries, readRule, restOfSeries, shiftOf, withoutMonthEnd } from "./series.ts";

const MINUTE = 60_000;
const USUAL_LENGTH = 60;
const USUAL_STEP = 30;

export interface Wish {
  /** The schedule; empty: the usual one of the first resource. */
  scheduleId?: string;
  resourceIds?: readonly string[];
  /** The day in the schedule's time zone, such as "2027-03-29". */
  day: string;
  /** Duration in minutes; 0: the usual one of the schedule. */
  duration?: number;
  byShift?: boolean;
  /** Leaves out times that have passed, as for customers. */
  onlyComing?: boolean;
  /** Id of an event that is to be moved, whose own time is free for it. */
  except?: string;
}

/** Finds schedule and resources of an event. Those that it had before may be deleted by now: somebody still has to close the event. */
function placeOf(
  context: Context,
  scheduleId = "",
  resourceIds: readonly string[] = [],
  before?: EventJson,
): { schedule: ScheduleJson; resources: ResourceJson[] } {
  const resources = resourceIds.map((id): ResourceJson => {
    const resource = context.records(ResourceSchema).find(id);
    const old = before?.resources?.find(({ resourceId }) => resourceId === id);
    if (!resource && !old) throw invalid("Um dos profissionais ou recursos escolhidos não existe mais.", "resourceIds");
    return resource ?? { id, name: old!.resourceName, type: old!.resourceType };
  });
  const wanted = scheduleId || resources[0]?.scheduleId;
  const isGone = wanted && wanted === before?.scheduleId && !context.records(ScheduleSchema).find(wanted);
  return { schedule: isGone ? { id: wanted, name: before.scheduleName } : scheduleOf(context, wanted), resources };
}

/** The agenda resource of a professional. */
export const resourceOf = (context: Context, personId = ""): ResourceJson | undefined =>
  personId
    ? context
        .records(ResourceSchema)
        .list({ match: { personId } })
        .find(({ inactive, scheduleId }) => !inactive && scheduleId)
    : undefined;

const usualLength = (schedule: ScheduleJson): number => schedule.config?.defaultEventDuration || USUAL_LENGTH;

export function freeTimes(context: Context, wish: Wish): { slots: AvailableSlotJson[]; closedReason: string } {
  const { resourceIds = [], day, duration = 0, byShift, onlyComing, except } = wish;
  const { schedule, resources } = placeOf(context, wish.scheduleId, resourceIds);
  const { open, reason } = openHours(schedule, resources, day);
  if (!schedule.active) return { slots: [], closedReason: "Esta agenda está inativa." };
  if (resources.some(({ inactive }) => inactive))
    return { slots: [], closedReason: "Este profissional ou recurso está inativo." };
  if (!open.length) return { slots: [], closedReason: reason };
  const where = { scheduleId: schedule.id!, resourceIds, except };
  const taken = takenBetween(context, open[0][0], open.at(-1)![1], where).map(
    ({ startTime, endTime }) => [timeOf(startTime), timeOf(endTime)] as const,
  );
  const length = (duration || usualLength(schedule)) * MINUTE;
  const step = (schedule.config?.slotInterval || USUAL_STEP) * MINUTE;
  const earliest = onlyComing || schedule.config?.blockPastBookings ? Date.now() : -Infinity;
  const found: Stretch[] = [];
  for (const [from, to] of open) {
    if (byShift)
      found.push(...without([[from, to]], taken).filter(([start, end]) => end - start >= length && end > earliest));
    else
      for (let start = from; start + length <= to; start += step) {
        if (start >= earliest && taken.every(([begin, end]) => end <= start || begin >= start + length))
          found.push([start, start + length]);
      }
  }
  const stamp = (time: number) => new Date(time).toISOString();
  return { slots: found.map(([start, end]) => ({ startTime: stamp(start), endTime: stamp(end) })), closedReason: "" };
}

interface Booked {
  /** The booked event; missing if the time was taken. */
  event?: EventJson;
  conflicts: ConflictPeriodJson[];
  /** Days of the next year on which a series falls out. */
  closedDays?: string[];
}

interface BookingTerms {
  ignoreConflicts?: boolean;
  /** Also cancels what was paid for the appointment. */
  endsPaid?: boolean;
  /** Allows only times offered by `freeTimes`, as for customers; a refusal does not say who has the time. */
  onlyFree?: boolean;
}

/** Checks an event's times, and fills in what follows from schedule and resources. */
function prepared(context: Context, event: EventJson, before?: EventJson): EventJson {
  const resourceIds = (event.resources ?? []).map(({ resourceId = "" }) => resourceId).filter(Boolean);
  const { schedule, resources } = placeOf(context, event.scheduleId, resourceIds, before);
  const zone = zoneOf(schedule);
  let start = Math.floor(timeOf(event.startTime) / MINUTE) * MINUTE;
  if (Number.isNaN(start)) throw invalid("Informe quando o compromisso começa.", "startTime");
  let end = event.endTime
    ? Math.ceil(timeOf(event.endTime) / MINUTE) * MINUTE
    : start + (event.serviceDuration || usualLength(schedule)) * MINUTE;
  if (event.allDay) {
    const last = wallOf(Math.max(start, end - 1), zone).day;
    start = momentOf(wallOf(start, zone).day, "00:00", zone);
    end = momentOf(addDay(last), "00:00", zone);
  }
  if (!(end > start)) throw invalid("O compromisso precisa terminar depois de começar.", "endTime");
  if (end - start > MOST_DAYS * DAY) throw invalid(`Um compromisso dura no máximo ${MOST_DAYS} dias.`, "endTime");
  const recurrenceRule = event.seriesId ? "" : readRule(event.recurrenceRule);
  const timed: EventJson = {
    ...event,
    title: event.title?.trim(),
    scheduleId: schedule.id,
    scheduleName: schedule.name,
    resources: resources.map(({ id, name, type }) => ({ resourceId: id, resourceName: name, resourceType: type })),
    startTime: new Date(start).toISOString(),
    endTime: new Date(end).toISOString(),
    status: !event.status || event.status === "EVENT_STATUS_UNSPECIFIED" ? "EVENT_STATUS_PENDING" : event.status,
    recurrenceRule,
    seriesScheduleId: recurrenceRule ? schedule.id : "",
  };
  return {
    ...timed,
    seriesEnd: recurrenceRule ? endOfSeries(timed, zone) : undefined,
    changedDays: recurrenceRule ? timed.changedDays : [],
  };
}

/** Why the schedule takes no bookings at that time; empty if it does. For a series, its first day is checked. */
export function refusalOn(schedule: ScheduleJson, startTime = ""): string {
  if (!schedule.active) return "Esta agenda está inativa.";
  const holiday = closingHoliday(schedule, wallOf(startTime, zoneOf(schedule)).day);
  return holiday && `Esta agenda não atende no feriado: ${holiday}.`;
}

/** Refuses an event on a closed day, unless it was on that day before. */
function refuseClosed(context: Context, event: EventJson, before?: EventJson): void {
  const schedule = scheduleOf(context, event.scheduleId);
  const dayOf = ({ startTime = "" }: EventJson) => wallOf(startTime, zoneOf(schedule)).day;
  const isThere = before?.scheduleId === event.scheduleId && dayOf(before!) === dayOf(event);
  const reason = isThere ? "" : refusalOn(schedule, event.startTime);
  if (reason) throw invalid(reason, schedule.active ? "startTime" : "scheduleId");
  const isPast = timeOf(event.startTime) < Date.now() - MINUTE;
  if (isPast && schedule.config?.blockPastBookings)
    throw invalid("Esta agenda não aceita horários que já passaram.", "startTime");
}

function demandFree(context: Context, { scheduleId, resources = [], startTime, endTime }: EventJson): void {
  const { day } = wallOf(startTime!, zonesOf(context)(scheduleId));
  const wish = {
    scheduleId,
    resourceIds: resources.map(({ resourceId }) => resourceId!),
    day,
    duration: (timeOf(endTime) - timeOf(startTime)) / MINUTE,
    onlyComing: true,
  };
  if (!freeTimes(context, wish).slots.some((slot) => slot.startTime === startTime)) {
    throw new Refusal(409, "SLOT_TAKEN", "Este horário acabou de ser ocupado. Escolha outro.");
  }
}

export function book(context: Context, sent: EventJson, { ignoreConflicts, onlyFree }: BookingTerms = {}): Booked {
  return context.transaction(() => {
    const event = prepared(context, {
      ...sent,
      id: undefined,
      seriesId: "",
      originalStart: undefined,
      changedDays: [],
    });
    refuseClosed(context, event);
    if (onlyFree) demandFree(context, event);
    const conflicts = ignoreConflicts && !onlyFree ? [] : conflictsOf(context, event);
    if (conflicts.length) return { conflicts };
    const { user } = context.caller;
    const made = events(context).create({ ...event, userId: user?.id ?? "", userName: user?.name ?? "" });
    return { event: made, conflicts, closedDays: closedDays(context, made) };
  });
}

interface DayChange {
  before: EventJson;
  /** The day as it is now, perhaps with a new id. One that was deleted, or that its series no longer has, comes as cancelled. */
  after: EventJson;
}

/** What hangs on single days, such as authorizations: it names a day by its id, never a series. */
interface Holder {
  /** Ids of the days of a series that its documents name. */
  named: (context: Context, seriesId: string) => string[];
  /** Runs after the days were stored, with all days of one step. It may refuse the step. */
  changed: (context: Context, days: readonly DayChange[], terms: { endsPaid?: boolean }) => void;
}
const holders: Holder[] = [];
export const holdDays = (holder: Holder): void => void holders.push(holder);

const tellHolders = (context: Context, days: readonly DayChange[], endsPaid?: boolean): void => {
  if (days.length) for (const { changed } of holders) changed(context, days, { endsPaid });
};

const isOver = ({ startTime, status }: EventJson) =>
  timeOf(startTime) <= Date.now() || status === "EVENT_STATUS_COMPLETED";

/** The coming days of a series that documents name. */
function namedDays(context: Context, series: EventJson): EventJson[] {
  const ids = new Set(holders.flatMap(({ named }) => named(context, series.id!)));
  // A document may have noted the day's id before the series was moved.
  const days = [...ids].flatMap((id) => unlessRefused(() => ({ ...getEvent(context, id), id })) ?? []);
  return days.filter((day) => !isOver(day) && !isCancelled(day));
}

const asCancelled = (day: EventJson, cancelReason = ""): EventJson => ({
  ...day,
  status: "EVENT_STATUS_CANCELLED",
  cancelReason,
});

const sameTimes = (one: EventJson, other: EventJson) =>
  timeOf(one.startTime) === timeOf(other.startTime) &&
  timeOf(one.endTime) === timeOf(other.endTime) &&
  one.scheduleId === other.scheduleId &&
  (one.recurrenceRule ?? "") === (other.recurrenceRule ?? "");
const resourcesText = ({ resources = [] }: EventJson) =>
  resources
    .map(({ resourceId }) => resourceId)
    .toSorted()
    .join();

/** Gives single changed days new ids, after their series got another day or hour. */
function moveChangedDays({ store, orgId }: Context, series: EventJson, shift: (start: string) => string): void {
  const kind = EventSchema.typeName;
  const moved = (series.changedDays ?? []).flatMap((old) => {
    const entry = store.get(kind, orgId, dayId(series, timeOf(old)));
    const originalStart = shift(old);
    return entry ? [{ entry, id: dayId(series, timeOf(originalStart)), originalStart }] : [];
  });
  for (const { entry } of moved) store.remove(kind, orgId, entry.id);
  for (const { entry, id, originalStart } of moved)
    store.put(kind, orgId, { ...entry, id, data: { ...entry.data, id, originalStart } });
}

/** Splits a series: days that have begun get records of their own, and the series goes on from its next day. */
function keepPast(context: Context, series: EventJson): EventJson | undefined {
  const now = Date.now();
  if (timeOf(series.startTime) > now) return series;
  // It begins anew on a day on which it takes place: from a Sunday on, it would come on all of them.
  const all = { ...series, changedDays: [] };
  const next = daysOf(context, all, now, now + YEAR).find(({ startTime }) => timeOf(startTime) > now);
  const rest = restOfSeries(series, next ? timeOf(next.startTime) - 1 : now, zonesOf(context)(series.scheduleId));
  for (const day of daysOf(context, series, timeOf(series.startTime), now + 1)) {
    const { id, createdAt: _1, updatedAt: _2, fields: _3, ...own } = day;
    events(context).create(own, id);
  }
  return rest && events(context).update(series.id!, { ...series, ...rest }, { version: false });
}

/** Moves the dates of a change to the remaining series, which now begins later than the one that the page has read. */
function fromNow(sent: EventJson, series: EventJson, rest: EventJson, zone: string): EventJson {
  if (rest.startTime === series.startTime) return sent;
  const dayOf = (stamp = "") => wallOf(stamp, zone).day;
  const later = Math.round((Date.parse(dayOf(rest.startTime)) - Date.parse(dayOf(series.startTime))) / DAY);
  const moved = (stamp: string | undefined) => {
    if (!stamp) return stamp;
    const { day, time } = wallOf(stamp, zone);
    return new Date(momentOf(addDay(day, later), time, zone)).toISOString();
  };
  const isSameRule = (sent.recurrenceRule ?? "") === (series.recurrenceRule ?? "");
  const isSameDay = dayOf(sent.startTime) === dayOf(series.startTime);
  const rule = isSameRule ? rest.recurrenceRule : sent.recurrenceRule;
  return {
    ...sent,
    startTime: moved(sent.startTime),
    endTime: moved(sent.endTime),
    recurrenceRule: isSameDay ? rule : withoutMonthEnd(rule),
    changedDays: rest.changedDays,
  };
}

/** The days for which a reminder may have been sent already. */
const remindedDays = (context: Context, event: EventJson): EventJson[] =>
  event.recurrenceRule ? daysOf(context, event, Date.now(), Date.now() + AHEAD) : [event];

/** A day of the event as it was, after the event was changed. */
function dayNow(context: Context, day: EventJson, now: EventJson, start: string): EventJson {
  const own = events(context).find(dayId(now, timeOf(start)));
  if (own) return own;
  const days = now.recurrenceRule ? daysOf(context, now, timeOf(start), timeOf(start) + 1) : [now];
  return days.find(({ startTime }) => timeOf(startTime) === timeOf(start)) ?? asCancelled(day);
}

/** The text with another name in place of this one, if it stands there as a whole: "Ana Lima" isn't in "Joana Lima". */
function renamed(text: string, name: string, now: string): string {
  const at = text.indexOf(name);
  const [start, end] = [text.slice(0, at), text.slice(at + name.length)];
  return at < 0 || /\p{L}$/u.test(start) || /^\p{L}/u.test(end) ? text : `${start}${now}${end}`.trim();
}

/** The title for another customer or service, whose names most titles are made of. He reads it, and not who had come before him. */
function titleOf(before: EventJson, { title = "", customerName = "", serviceName = "" }: EventJson): string {
  if (title !== before.title) return title;
  const short = (name = "") => name.split(" ").slice(0, 2).join(" ");
  const names = [
    [before.customerName ?? "", customerName],
    [short(before.customerName), short(customerName)],
  ] as const;
  const parts = title.split(" · ").map((part) => {
    if (part && part === before.serviceName) return serviceName;
    const found = names.find(([name]) => name && part.includes(name));
    // "Retorno de Ana Lima". A first name alone may be anybody's.
    return found && (part === found[0] || found[0].includes(" ")) ? renamed(part, ...found) : part;
  });
  return parts.filter(Boolean).join(" · ") || title;
}

/** Gives the coming days that were changed on their own to the new customer of their series: the former one hears that all of it is off. */
function giveOwnDays(context: Context, before: EventJson, series: EventJson): void {
  const { customerId, customerName, customerEmail, customerPhone } = series;
  for (const day of events(context).list({ match: { seriesId: series.id } })) {
    if (isOver(day) || isCancelled(day) || !isSameCustomer(day, before)) continue;
    const given = { ...day, customerId, customerName, customerEmail, customerPhone };
    events(context).update(day.id!, { ...given, title: titleOf(day, given) });
    forgetSent(context, day);
  }
}

/** Changes an event, a whole series, or one day of it, depending on the id. Of a series the coming days change. */
export function changeEvent(
  context: Context,
  id: string,
  next: (event: EventJson) => EventJson,
  { ignoreConflicts, endsPaid }: BookingTerms = {},
): Booked {
  return context.transaction(() => {
    const known = getEvent(context, id);
    const key = known.id!;
    const before = known.recurrenceRule ? keepPast(context, known) : known;
    if (!before) throw invalid("Todos os dias desta repetição já passaram. Mude só o compromisso de um dia.");
    const wanted = next(known);
    const named = { ...wanted, title: titleOf(known, wanted) };
    const sent = fromNow(named, known, before, zonesOf(context)(known.scheduleId));
    const after = prepared(
      context,
      { ...sent, id: key, seriesId: before.seriesId, originalStart: before.originalStart },
      before,
    );
    const isMoved = !sameTimes(before, after);
    const isElsewhere = timeOf(before.startTime) !== timeOf(after.startTime) || before.scheduleId !== after.scheduleId;
    if (isElsewhere && !isCancelled(after)) refuseClosed(context, after, before);
    // The event was dragged on a page opened before the customer cancelled.
    if (isMoved && isCancelled(before) && isCancelled(after))
      throw new Refusal(409, "EVENT_OVER", "Este compromisso já foi cancelado e não pode ser remarcado.");
    // Check for conflicts only if time or place change, not for a new title.
    const isAsked =
      isMoved || resourcesText(before) !== resourcesText(after) || (isCancelled(before) && !isCancelled(after));
    const conflicts = isAsked && !ignoreConflicts ? conflictsOf(context, after) : [];
    if (conflicts.length) return { conflicts };
    const isOthers = !isSameCustomer(before, after);
    if (isMoved || isOthers || isCancelled(after)) noteChange(context, before);
    if (isOthers) for (const day of remindedDays(context, after)) forgetSent(context, day);
    ownRecord(context, key);
    const zone = zonesOf(context);
    const shift = shiftOf(before, after, { before: zone(before.scheduleId), after: zone(after.scheduleId) });
    const held = before.recurrenceRule ? namedDays(context, before) : [before];
    const changedDays = after.recurrenceRule && isMoved ? before.changedDays?.map(shift) : after.changedDays;
    if (after.recurrenceRule && isMoved) moveChangedDays(context, before, shift);
    const event = events(context).update(key, { ...after, changedDays });
    if (isOthers && before.recurrenceRule) giveOwnDays(context, before, event);
    const isSeries = before.recurrenceRule || after.recurrenceRule;
    const nowOf = (day: EventJson) =>
      isSeries ? dayNow(context, day, event, shift(day.originalStart ?? day.startTime!)) : event;
    tellHolders(
      context,
      held.map((day) => ({ before: day, after: nowOf(day) })),
      endsPaid,
    );
    return { event, conflicts, closedDays: isMoved ? closedDays(context, event) : [] };
  });
}

/** Cancels all coming days of a series, also those that were changed on their own. Past days stay. */
export function cancelSeries(
  context: Context,
  series: EventJson,
  cancelReason = "",
  { endsPaid }: BookingTerms = {},
): EventJson {
  return context.transaction(() => {
    const now = Date.now();
    const named = namedDays(context, series);
    const next = eventsBetween(context, now, now + 60 * DAY).find(
      (day) => day.seriesId === series.id && isSameCustomer(day, series),
    );
    if (next) noteChange(context, { ...next, recurrenceRule: series.recurrenceRule });
    for (const day of events(context).list({ match: { seriesId: series.id } })) {
      if (isOver(day) || isCancelled(day)) continue;
      // A single day may be for another customer, who has to be told too.
      if (!isSameCustomer(day, series)) noteChange(context, day);
      events(context).update(day.id!, asCancelled(day, cancelReason));
    }
    const cancelledFrom = new Date(Math.max(now, timeOf(series.startTime))).toISOString();
    const stored = series.cancelledFrom
      ? series
      : events(context).update(series.id!, { ...series, cancelledFrom, cancelReason });
    tellHolders(
      context,
      named.map((day) => ({ before: day, after: asCancelled(day, cancelReason) })),
      endsPaid,
    );
    return { ...stored, status: "EVENT_STATUS_CANCELLED" };
  });
}

/** Deletes an event, or one day of a series. Of a whole series, past days stay. */
export function deleteEvent(context: Context, id: string, hard = false): void {
  context.transaction(() => {
    const stored = ownRecord(context, id);
    const event = (stored.recurrenceRule && keepPast(context, stored)) || stored;
    const { id: key = "", seriesId, recurrenceRule } = event;
    // Whoever tidies up last week's agenda takes nothing back of what took place: it stays owed, or paid.
    const ended = recurrenceRule ? namedDays(context, event) : isOver(event) ? [] : [event];
    noteChange(context, event);
    const days = recurrenceRule ? events(context).list({ match: { seriesId: key } }) : [];
    for (const day of days.filter(isOver))
      events(context).update(day.id!, { ...day, seriesId: "", originalStart: undefined });
    // Coming days that were changed on their own are deleted with the series.
    const own = days.filter((day) => !isOver(day));
    for (const day of own) if (!isSameCustomer(day, event)) noteChange(context, day);
    for (const each of [key, ...own.map(({ id: dayKey }) => dayKey!)]) {
      // Keep a deleted record for a day of a series, or the rule of the series would bring the day back.
      if (hard && !seriesId) events(context).remove(each);
      else events(context).hide(each);
    }
    tellHolders(
      context,
      ended.map((day) => ({ before: day, after: asCancelled(day) })),
    );
  });
}
