/** Schedules and resources: their hours are validated, and those with coming appointments cannot be deleted. */
import type { AvailabilityExceptionJson, AvailabilityRuleJson } from "#schema/agenda/common/common_pb.js";
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, ResourceService, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, ScheduleService, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { isTime } from "../../../src/core/format/dates.ts";
import { isZone, minutesOf, wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { eventsToCome, timeOf, type Where, zoneOf, zonesOf } from "./shared/events.ts";
import { openHours, type Stretch } from "./shared/hours.ts";
import { keepDays } from "./shared/keptDays.ts";

/**
 * Fixed width and leading zeros matter beyond the format: they let `checkHours` compare two dates
 * as plain strings.
 */
const DATE = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/;
/**
 * A period may run to midnight, written "24:00" or "00:00". The latter skips the comparison, as it
 * would come before every start: 22:00 to 00:00 passes, 22:00 to 21:00 does not.
 */
const isPeriod = (start = "", end = "") =>
  isTime(start) && (isTime(end) || end === "24:00") && (end === "00:00" || minutesOf(end) > minutesOf(start));

/**
 * Throws at the first entry that fails, weekly hours before exceptions, and names the list at
 * fault for the form. Missing lists count as empty, so a record without hours passes. Schedules
 * and resources share it because both carry these two lists.
 */
function checkHours({
  availability = [],
  exceptions = [],
}: {
  availability?: AvailabilityRuleJson[];
  exceptions?: AvailabilityExceptionJson[];
}): void {
  for (const { startTime, endTime, dayOfWeek } of availability) {
    if (!dayOfWeek || dayOfWeek === "DAY_OF_WEEK_UNSPECIFIED")
      throw invalid("Escolha o dia da semana de cada horário.", "availability");
    if (!isPeriod(startTime, endTime))
      throw invalid(
        `O horário das ${startTime || "?"} às ${endTime || "?"} não é válido. Ele precisa terminar depois de começar.`,
        "availability",
      );
  }
  for (const { date = "", endDate, startTime, endTime } of exceptions) {
    // An exception without `endDate` covers one day, and an `endDate` equal to `date` is accepted
    // too.
    if (!DATE.test(date) || (endDate && (!DATE.test(endDate) || endDate < date)))
      throw invalid("Confira as datas das exceções: a última não pode vir antes da primeira.", "exceptions");
    // Without times, an exception has no period to check. With just one, the edge of the day
    // stands in for the other: a start of 14:00 alone is checked as 14:00 to 24:00. These defaults
    // serve the check and are not stored.
    if ((startTime || endTime) && !isPeriod(startTime || "00:00", endTime || "24:00"))
      throw invalid("Confira os horários das exceções: eles precisam terminar depois de começar.", "exceptions");
  }
}

/**
 * Hands back the same object, so that the call can wrap the value on its way into `create` or
 * `update`.
 */
function checkSchedule(schedule: ScheduleJson): ScheduleJson {
  checkHours(schedule);
  const { timezone = "" } = schedule.config ?? {};
  if (timezone && !isZone(timezone)) throw invalid(`O fuso horário "${timezone}" não existe.`, "timezone");
  return schedule;
}

/**
 * Has to run before the generic deletion, which it stops by throwing. `what` opens the sentence
 * that the user reads.
 */
function demandUnused(context: Context, where: Where, what: string): void {
  const count = eventsToCome(context, where).length;
  if (count)
    throw invalid(
      `${what} tem ${count === 1 ? "1 compromisso marcado" : `${count} compromissos marcados`}. Cancele ou mude os compromissos antes, ou deixe o cadastro inativo.`,
    );
}

const closed = defineEvent({
  key: "agenda.horario_fechado",
  name: "Compromissos em horário fechado",
  description: "Uma agenda ou um profissional fechou horários em que já há compromissos",
  group: "atendimento",
  permission: "agenda.evento.consulta",
});
/**
 * Limits the entries in the text, where a whole series is one entry. With 12 entries, ten are
 * written out and "e mais 2" follows.
 */
const MOST_NAMED = 10;

type When = "before" | "after";
/** The hours that count for events of a schedule; undefined: it takes none. */
type HoursOf = (schedule: ScheduleJson, when: When) => [ScheduleJson, ResourceJson[]] | undefined;

/** Tells whether events lie within the open hours; for one of several days, the first day counts. */
function openFinder(hoursOf: HoursOf) {
  // Lives as long as one finder, so the hours of a day are worked out once, however many events
  // fall on it. `when` belongs in the key because the same day has other hours before and after
  // the change.
  const known = new Map<string, Stretch[]>();
  return ({ startTime = "" }: EventJson, schedule: ScheduleJson, when: When): boolean => {
    const hours = hoursOf(schedule, when);
    // An inactive record counts as closed. Deactivating one therefore reports its coming events,
    // while a record that was already inactive reports none.
    if (!hours) return false;
    const { day } = wallOf(startTime, zoneOf(hours[0]));
    const key = `${when} ${schedule.id} ${day}`;
    const open = known.get(key) ?? openHours(...hours, day).open;
    known.set(key, open);
    const start = timeOf(startTime);
    // Only the start decides, and the closing time itself is outside. With 09:00 to 12:00 open, an
    // event at 11:45 is inside even if it lasts an hour, and one at 12:00 is not.
    return open.some(([from, to]) => start >= from && start < to);
  };
}

/** Notifies the user of appointments in hours that he has just closed, such as for illness: they stay until he moves them. */
function tellBooked(context: Context, name: string, where: Where, hoursOf: HoursOf): void {
  const isOpen = openFinder(hoursOf);
  const { user } = context.caller;
  const booked = eventsToCome(context, where)
    .filter((event) => {
      // A completed event gives false and an unknown schedule gives undefined; the next line drops
      // both.
      const schedule = event.status !== "EVENT_STATUS_COMPLETED" && schedules(context).find(event.scheduleId ?? "");
      // Events that already lay outside the old hours are left out, so that a later change does
      // not report them again.
      return schedule && isOpen(event, schedule, "before") && !isOpen(event, schedule, "after");
    })
    .sort((one, other) => timeOf(one.startTime) - timeOf(other.startTime));
  if (!user || !booked.length) return;
  const zone = zonesOf(context);
  // Whoever comes each week would take all the room with his own days.
  const people = [...Map.groupBy(booked, ({ id, seriesId }) => seriesId || id).values()];
  // `booked` is sorted by start and `groupBy` keeps that order, so `event` is the earliest of its
  // group. A series with four affected days shows the first one and "(e mais 3 dias)".
  const shown = people.slice(0, MOST_NAMED).map(([event, ...others]) => {
    // The zone is looked up for each event, since the events of a resource may belong to different
    // schedules. The day "2027-03-29" is then written as 29/03.
    const { day, time } = wallOf(event!.startTime!, zone(event!.scheduleId));
    const days = others.length ? ` (e mais ${countText(others.length, "dia", "dias")})` : "";
    return `${day.slice(8)}/${day.slice(5, 7)} ${time} ${event!.customerName || event!.title}${days}`;
  });
  const more = people.length > MOST_NAMED ? ` e mais ${people.length - MOST_NAMED}` : "";
  const notice = {
    event: closed,
    title: `${name}: ${countText(booked.length, "compromisso ficou", "compromissos ficaram")} em horário fechado`,
    body: `${shown.join("; ")}${more}. Remarque ou cancele cada um: o cliente é avisado.`,
    actionUrl: "/agenda",
  };
  notify(context, notice, [user.id!]);
}

const schedules = (context: Context) => context.records(ScheduleSchema);

// Turns the two shorthand parameters into filter conditions and takes them out of the request, so
// the generic handler gets everything through `filter`. They join the conditions sent by the
// caller and do not replace them.
rule(ScheduleService.method.list, ({ onlyActive, name, filter = {}, ...request }, _context, generic) => {
  const conditions = [
    ...(filter.conditions ?? []),
    ...(onlyActive ? [{ fieldName: "active", value: "true" }] : []),
    ...(name ? [{ fieldName: "name", operator: "CONTAINS" as const, value: name }] : []),
  ];
  return generic({ ...request, filter: { ...filter, conditions } });
});
rule(ScheduleService.method.create, ({ schedule = {} }, context) => ({
  schedule: schedules(context).create(checkSchedule(schedule)),
}));
rule(ScheduleService.method.update, ({ id, schedule = {}, updateMask }, context) => {
  const key = id || schedule.id || "";
  // Reading, checking, storing and notifying share one transaction, so the comparison of old and
  // new hours rests on the record that is really replaced.
  return context.transaction(() => {
    const before = schedules(context).get(key);
    // The checks see the outcome of `changed`, not the bare request, so `before` has to be read
    // first.
    const next = checkSchedule(changed(ScheduleSchema, before, schedule, updateMask));
    // Comes before the update and gets both versions of the record.
    keepDays(context, { scheduleIds: [key] }, { before, next }, () => [next, []]);
    const stored = schedules(context).update(key, next);
    tellBooked(context, stored.name!, { scheduleIds: [key] }, (_, when) => {
      // The schedule passed in is ignored: the condition admits just this one, and its old version
      // is now found only in `before`. A missing `active` counts as inactive here.
      const own = when === "before" ? before : stored;
      return own.active ? [own, []] : undefined;
    });
    return { schedule: stored };
  });
});
rule(ScheduleService.method.delete, (request, context, generic) => {
  demandUnused(context, { scheduleIds: [request.id ?? ""] }, "Esta agenda");
  return generic(request);
});

const resources = (context: Context) => context.records(ResourceSchema);

/**
 * Returns a copy with the type filled in and the names looked up, so create and update store the
 * same shape. Without a type, the resource becomes a professional.
 */
function checkResource(context: Context, resource: ResourceJson): ResourceJson {
  checkHours(resource);
  // Without an id the name is emptied. If the person is not found, the name already on the record
  // stays, whereas `scheduleName` becomes empty when its schedule is not found.
  const nameOf = (id: string | undefined, name = "") =>
    id ? (context.records(PersonSchema).find(id)?.name ?? name) : "";
  return {
    ...resource,
    type: resource.type && resource.type !== "RESOURCE_TYPE_UNSPECIFIED" ? resource.type : "RESOURCE_TYPE_PROFESSIONAL",
    personName: nameOf(resource.personId, resource.personName),
    scheduleName: resource.scheduleId ? (schedules(context).find(resource.scheduleId)?.name ?? "") : "",
  };
}

rule(ResourceService.method.create, ({ resource = {} }, context) => ({
  resource: resources(context).create(checkResource(context, resource)),
}));
rule(ResourceService.method.update, ({ id, resource = {}, updateMask }, context) => {
  const key = id || resource.id || "";
  return context.transaction(() => {
    const before = resources(context).get(key);
    const next = checkResource(context, changed(ResourceSchema, before, resource, updateMask));
    // Unlike for a schedule, the callback passes on the schedule it is given and adds the changed
    // resource, because the hours depend on both.
    keepDays(context, { resourceIds: [key] }, { before, next }, (schedule) => [schedule, [next]]);
    const stored = resources(context).update(key, next);
    tellBooked(context, stored.name!, { resourceIds: [key] }, (schedule, when) => {
      const own = when === "before" ? before : stored;
      // The flag is the reverse of the one on schedules: a resource without `inactive` counts as
      // active.
      return own.inactive ? undefined : [schedule, [own]];
    });
    return { resource: stored };
  });
});
// The check looks for events by resource, in whichever schedule they stand.
rule(ResourceService.method.delete, (request, context, generic) => {
  demandUnused(context, { resourceIds: [request.id ?? ""] }, "Este recurso");
  return generic(request);
});
