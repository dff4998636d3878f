/*
 * Answers the calls of the event service: each `rule` ties one of its methods to a handler that
 * gets the request and the caller's context. Stored events are read through `shared/events.ts` and
 * changed through `shared/bookings.ts`, so the handlers keep to defaults, limits and the order of
 * checks. Updates, moves and status steps pass a callback that builds the next record from the
 * stored one. What can't be done is thrown as a refusal, with a Portuguese text for the user.
 */
import { EventSchema, EventService, type EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal, unlessRefused } from "../../core/errors.ts";
import { applyFilter } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { book, cancelSeries, changeEvent, deleteEvent, freeTimes, refusalOn } from "./shared/bookings.ts";
import { conflictsOf, eventsBetween, getEvent, isCancelled, scheduleOf, timeOf, zoneOf } from "./shared/events.ts";
import { openHours } from "./shared/hours.ts";
import { forgetSent, withSentReminders } from "./shared/reminders.ts";

const { method } = EventService;
const DAY = 86_400_000;
/**
 * Somewhat more than the year that the message names, so a leap year or a year rounded to whole
 * weeks still passes.
 */
const MOST_LISTED = 400 * DAY;

rule(method.getEvent, ({ id }, context) => ({ event: withSentReminders(context, getEvent(context, id)) }));

rule(
  method.listEvent,
  ({ startTime, endTime, scheduleIds = [], resourceIds = [], ids = [], filter = {} }, context, generic) => {
    // Ids come first: with them the period, the schedules and the filter are not looked at. The
    // answer keeps their order, and an id given twice is answered twice.
    if (ids.length) {
      // Some may be gone: those that are left are answered.
      const found = ids.flatMap((id) => unlessRefused(() => getEvent(context, id)) ?? []);
      return { eventList: found.map((event) => withSentReminders(context, event)) };
    }
    if (!startTime && !endTime && !scheduleIds.length && !resourceIds.length) return generic({ filter });
    // A missing start means now, and a missing end means 31 days after the start: from 1 March it
    // reaches 1 April. An end alone that has already passed is therefore refused below.
    const from = startTime ? timeOf(startTime) : Date.now();
    const to = endTime ? timeOf(endTime) : from + 31 * DAY;
    // Written as `!(to > from)` so that a NaN on either side is refused too; `to <= from` would be
    // false for it.
    if (!(to > from) || to - from > MOST_LISTED) throw invalid("Escolha um período de até um ano.", "endTime");
    const found = eventsBetween(context, from, to, { scheduleIds, resourceIds });
    const eventList = applyFilter(EventSchema, found as JsonObject[], {
      ...filter,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "startTime" }],
    }) as EventJson[];
    return { eventList };
  },
);

rule(method.createEvent, ({ event = {}, ignoreConflicts }, context) => book(context, event, { ignoreConflicts }));

rule(method.updateEvent, ({ id, event = {}, updateMask, ignoreConflicts }, context) =>
  changeEvent(
    context,
    id || event.id || "",
    (stored) => {
      // The check below compares the merged record, not the request: an update that leaves a
      // cancelled event cancelled still passes.
      const next = changed(EventSchema, stored, event, updateMask);
      // Refuse a page opened earlier that would undo the customer's cancellation.
      if (isCancelled(stored) && !isCancelled(next))
        throw new Refusal(409, "EVENT_OVER", "Este compromisso já foi cancelado. Se ele ainda valer, marque outro.");
      return next;
    },
    { ignoreConflicts },
  ),
);

// Both times are replaced together, so the old end doesn't stay beside a later start.
rule(method.moveEvent, ({ id = "", newStartTime, newEndTime, ignoreConflicts }, context) =>
  changeEvent(context, id, (event) => ({ ...event, startTime: newStartTime, endTime: newEndTime }), {
    ignoreConflicts,
  }),
);

/** Refuses to restore an event whose time was taken meanwhile. Its customer was told that it is cancelled, so reminders are sent again. */
beforeRestoring(EventSchema, (context, event) => {
  // A conflict that has already ended doesn't count, so an event from the past can be restored
  // beside another.
  const taken = conflictsOf(context, event).find(({ endTime }) => timeOf(endTime) > Date.now());
  if (taken)
    throw new Refusal(409, "SLOT_TAKEN", `Neste horário já está marcado "${taken.eventTitle}". Marque outro horário.`);
  forgetSent(context, event);
});

rule(method.deleteEvent, ({ id = "", hard }, context) => {
  deleteEvent(context, id, hard);
  return {};
});

/** Takes a step of an event; one that is done already succeeds, since its answer may have been lost. */
function step(
  context: Context,
  id: string,
  status: EventJson["status"],
  what: string,
  more: EventJson = {},
  endsPaid = false,
): { event?: EventJson } {
  const event = getEvent(context, id);
  // Has to come before the check for events that are over: cancelling a cancelled event returns
  // it, while confirming it is refused.
  if (event.status === status) return { event };
  if (isCancelled(event) || event.status === "EVENT_STATUS_COMPLETED") {
    throw new Refusal(
      409,
      "EVENT_OVER",
      `Este compromisso já foi ${isCancelled(event) ? "cancelado" : "concluído"} e não pode ser ${what}.`,
    );
  }
  // `status` is spread last, so `more` can't replace it. A step takes no new time, so overlaps
  // don't hold it back.
  return {
    event: changeEvent(context, id, (stored) => ({ ...stored, ...more, status }), { ignoreConflicts: true, endsPaid })
      .event,
  };
}

rule(method.confirmEvent, ({ id = "" }, context) => {
  const { status } = getEvent(context, id);
  // An event under way is past confirmation; the step would set its status back.
  if (status === "EVENT_STATUS_IN_PROGRESS") return { event: getEvent(context, id) };
  return step(context, id, "EVENT_STATUS_CONFIRMED", "confirmado");
});
rule(method.cancelEvent, ({ id = "", reason, cancelPaid }, context) => {
  const event = getEvent(context, id);
  return event.recurrenceRule
    ? { event: cancelSeries(context, event, reason?.trim(), { endsPaid: cancelPaid }) }
    : step(context, id, "EVENT_STATUS_CANCELLED", "cancelado", { cancelReason: reason?.trim() }, cancelPaid);
});

rule(method.checkAvailability, ({ scheduleId, startTime, endTime, excludeEventId, resourceIds = [] }, context) => {
  const schedule = scheduleOf(context, scheduleId);
  const [from, to] = [timeOf(startTime), timeOf(endTime)];
  if (!(to > from)) throw invalid("O compromisso precisa terminar depois de começar.", "endTime");
  const conflicts = conflictsOf(context, {
    id: excludeEventId,
    scheduleId,
    startTime,
    endTime,
    resources: resourceIds.map((resourceId) => ({ resourceId })),
  });
  const resources = resourceIds.flatMap((id) => context.records(ResourceSchema).find(id) ?? []);
  // The day is that of the start in the schedule's zone: 01:30 UTC on 1 April is still 31 March at
  // -03:00. What runs past midnight is measured by its first day.
  const { open, reason } = openHours(schedule, resources, wallOf(from, zoneOf(schedule)).day);
  const refusal = refusalOn(schedule, startTime);
  // It must fit into one opening as a whole, ends included: with 8–12 and 13–18 open, 11:00–12:00
  // fits and 11:30–12:30 doesn't.
  const isOpen = !refusal && open.some(([start, end]) => from >= start && to <= end);
  const others =
    conflicts.length === 1
      ? "Já há um compromisso neste horário."
      : `Já há ${conflicts.length} compromissos neste horário.`;
  // The replacement leaves exactly one full stop at the end, whether or not the reason brings its
  // own.
  const closed = refusal || (open.length ? "Fora do horário de atendimento." : reason.replace(/\.?$/, "."));
  const message = conflicts.length ? others : isOpen ? "Horário livre." : closed;
  return { available: !conflicts.length && isOpen, conflicts, message };
});

rule(method.getAvailableSlots, ({ scheduleId, date, durationMinutes, resourceIds = [], byShift }, context) => {
  if (!date) throw invalid("Escolha o dia.", "date");
  // The chosen date and the current moment are both read in this zone, so "today" is the
  // schedule's day, not the server's.
  const zone = zoneOf(scheduleId ? scheduleOf(context, scheduleId) : undefined);
  const { day } = wallOf(date, zone);
  return freeTimes(context, {
    scheduleId,
    resourceIds,
    day,
    // Past times may be chosen for earlier days, to record what took place.
    onlyComing: day === wallOf(Date.now(), zone).day,
    duration: durationMinutes,
    byShift,
  });
});
