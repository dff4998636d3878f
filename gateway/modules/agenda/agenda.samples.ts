/** Four schedules, one of them in Lisbon, with professionals, rooms and some months of appointments. */
import type { AvailabilityRuleJson } from "#schema/agenda/common/common_pb.js";
import { EventSchema, type EventJson, type EventStatusJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { addDay, momentOf, timeText, wallOf, weekdayOf } from "../../../src/modules/agenda/shared/zones.ts";
import type { Context } from "../../core/context.ts";
import { makeDice } from "../../core/samples/dice.ts";
import { nationalHoliday } from "../../../src/core/brazil/holidays.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { changeEvent } from "./shared/bookings.ts";
import { eventsBetween } from "./shared/events.ts";
import { weekdays } from "./shared/hours.ts";

/**
 * Customers and sellers are read from the person records, so those have to exist first. Without
 * customers the sample stops before its first appointment.
 */
export const after = ["person"];

const MINUTE = 60_000;
/**
 * Takes the first `count` entries of weekdays and gives each one rule per period: five days with a
 * morning and an afternoon make ten rules.
 */
const hours = (count: number, ...periods: [string, string][]): AvailabilityRuleJson[] =>
  weekdays
    .slice(0, count)
    .flatMap((dayOfWeek) => periods.map(([startTime, endTime]) => ({ dayOfWeek, startTime, endTime, active: true })));

/**
 * The order matters: the small size uses the first entry alone, and makeResources picks schedules
 * by index. Each entry needs a defaultEventDuration, because book reads it without a fallback.
 */
const schedules: (ScheduleJson & { id: string })[] = [
  {
    id: "agenda-atendimento",
    name: "Atendimento",
    color: "#0f766e",
    availability: hours(5, ["08:00", "12:00"], ["13:00", "18:00"]),
    config: { allowOverlap: true, defaultEventDuration: 45, slotInterval: 30, closedOnNationalHolidays: true },
  },
  {
    id: "agenda-degustacao",
    name: "Degustações",
    color: "#b45309",
    availability: hours(6, ["10:00", "19:00"]),
    config: { defaultEventDuration: 60, slotInterval: 60, blockPastBookings: true },
  },
  {
    id: "agenda-treinamento",
    name: "Treinamentos",
    color: "#7c3aed",
    availability: hours(5, ["14:00", "18:00"]),
    config: { defaultEventDuration: 120, allowOverlap: true },
  },
  {
    id: "agenda-lisboa",
    name: "Loja de Lisboa",
    color: "#2563eb",
    availability: hours(5, ["09:00", "13:00"], ["14:00", "19:00"]),
    config: { timezone: "Europe/Lisbon", defaultEventDuration: 30 },
  },
];

const services = [
  "Consultoria de cardápio",
  "Degustação de cafés",
  "Regulagem de moinho",
  "Curso de barista",
  "Escolha de brindes",
  "Visita à torrefação",
];

/**
 * Creates schedules, then resources, then appointments, since each step stores ids and names from
 * the one before. A size other than full gives one schedule, at most one professional and up to
 * four appointments.
 */
const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId}agenda`);
  const people = context.records(PersonSchema).list();
  const withRole = (role: string) => people.filter(({ tags = [] }) => tags.some(({ value }) => value === role));
  const customers = withRole("customer");
  const isFull = size === "full";
  for (const schedule of isFull ? schedules : schedules.slice(0, 1))
    context.records(ScheduleSchema).create({ active: true, ...schedule }, schedule.id);
  // Six is the limit because makeResources has six colours and six places in its schedule table; a
  // seventh seller would find no schedule there.
  const resources = makeResources(context, withRole("salesman").slice(0, isFull ? 6 : 1), isFull);
  // Schedules and resources stay even when there is nobody to book.
  if (!customers.length) return;

  const today = wallOf(Date.now()).day;
  const records = context.records(EventSchema);
  // Holds one key for each half hour taken: the id of its owner followed by the start in
  // milliseconds.
  const busy = new Set<string>();
  // Draws a customer, a professional and a time on the given day and stores one appointment.
  // Returns false, with nothing stored, when the time is taken, and the callers then draw again.
  const book = (schedule: ScheduleJson, day: string, more: EventJson = {}): boolean => {
    const person = dice.pick(customers);
    const resource = dice.pick(resources.filter(({ scheduleId }) => scheduleId === schedule.id));
    const minutes = schedule.config!.defaultEventDuration!;
    // Starts lie on half hours: a draw of 0 gives 540 minutes, 09:00, and a draw of 15 gives 990
    // minutes, 16:30.
    const clock = timeText(dice.between(0, 15) * 30 + 9 * 60);
    const start = momentOf(day, clock, schedule.config!.timezone);
    // The length is rounded up to whole half hours, so 45 minutes take two keys and 120 take four.
    // Where overlap is allowed the professional owns the key and colleagues can work at the same
    // time; elsewhere the schedule owns it.
    const slots = Array.from(
      { length: Math.ceil(minutes / 30) },
      (_, index) => `${schedule.config!.allowOverlap ? resource?.id : schedule.id}${start + index * 30 * MINUTE}`,
    );
    // The keys are all checked before one is added, so a refused draw leaves busy as it was.
    if (slots.some((slot) => busy.has(slot))) return false;
    for (const slot of slots) busy.add(slot);
    const isOver = start < Date.now();
    const status: EventStatusJson = isOver
      ? dice.pick([
          "EVENT_STATUS_COMPLETED",
          "EVENT_STATUS_COMPLETED",
          "EVENT_STATUS_COMPLETED",
          "EVENT_STATUS_CANCELLED",
        ])
      : dice.pick(["EVENT_STATUS_PENDING", "EVENT_STATUS_CONFIRMED", "EVENT_STATUS_CONFIRMED"]);
    const service = dice.pick(services);
    // `more` is spread last, so a series replaces the drawn status with its own and adds its rule.
    records.create({
      scheduleId: schedule.id,
      scheduleName: schedule.name,
      customerId: person.id,
      customerName: person.name,
      customerEmail: person.contacts?.[0]?.email,
      customerPhone: person.contacts?.[0]?.phone,
      title: `${service} · ${(person.name2 || person.name!).split(" ").slice(0, 2).join(" ")}`,
      startTime: new Date(start).toISOString(),
      endTime: new Date(start + minutes * MINUTE).toISOString(),
      status,
      resources: resource
        ? [{ resourceId: resource.id, resourceName: resource.name, resourceType: resource.type }]
        : [],
      // No reminders for the next days, so that the first start sends no messages.
      reminders: start < Date.now() + 3 * 24 * 60 * MINUTE || more.recurrenceRule ? [] : [{ minutesBefore: 24 * 60 }],
      serviceName: service,
      serviceDuration: minutes,
      ...more,
    });
    return true;
  };

  const wanted = isFull ? 590 : 4;
  // Failed draws count as tries too, so the loop ends at 3000 even if there is no room for the
  // number wanted.
  for (let made = 0, tries = 0; made < wanted && tries < 3000; tries++) {
    const schedule = isFull ? schedules[tries % schedules.length] : schedules[0];
    const day = addDay(today, isFull ? dice.between(-90, 45) : dice.between(1, 5));
    // book stands last in the condition because it stores an appointment: the day has to be
    // accepted before it runs.
    if (weekdayOf(day) < 6 && !nationalHoliday(day) && book(schedule, day)) made++;
  }
  if (!isFull) return;
  // Places 0, 3, 6 and 9 repeat without end; the other six series stop after twelve days.
  for (let place = 0; place < 10; place++) {
    const schedule = schedules[place % schedules.length];
    // Goes back 20 days plus today's weekday number, then forward by 0 to 4, so a series starts
    // more than two weeks ago and already has days behind it.
    const monday = addDay(today, -weekdayOf(today) - 20 + (place % 5));
    const recurrenceRule = place % 3 ? "FREQ=WEEKLY;COUNT=12" : "FREQ=WEEKLY";
    const more: EventJson = { recurrenceRule, seriesScheduleId: schedule.id, status: "EVENT_STATUS_CONFIRMED" };
    // The day is fixed here, so each try draws another person, professional and time. After 40
    // failures the series is left out.
    for (let tries = 0; tries < 40 && !book(schedule, monday, more); tries++);
  }
  // Move one day of a series.
  const next = eventsBetween(context, Date.now(), Date.now() + 14 * 24 * 60 * MINUTE).find(({ seriesId }) => seriesId);
  const later = (stamp: string) => new Date(Date.parse(stamp) + 60 * MINUTE).toISOString();
  // Start and end shift by the same hour, which keeps the length. ignoreConflicts lets the move
  // pass even where the new time is booked.
  if (next)
    changeEvent(
      context,
      next.id!,
      (event) => ({ ...event, startTime: later(event.startTime!), endTime: later(event.endTime!) }),
      { ignoreConflicts: true },
    );
};

/**
 * Returns the professionals alone. The two rooms get no schedule and are not returned, so book
 * does not draw them.
 */
function makeResources(context: Context, sellers: PersonJson[], isFull: boolean): ResourceJson[] {
  const records = context.records(ResourceSchema);
  const colors = ["#0891b2", "#16a34a", "#db2777", "#ea580c", "#4f46e5", "#65a30d"];
  const professionals = sellers.map(({ id, name }, place) => {
    // Sellers 1, 2 and 6 go to the first schedule and one seller to each of the others, so six
    // sellers cover all four schedules.
    const schedule = isFull ? schedules[[0, 0, 1, 2, 3, 0][place]] : schedules[0];
    return records.create({
      name,
      type: "RESOURCE_TYPE_PROFESSIONAL",
      personId: id,
      personName: name,
      scheduleId: schedule.id,
      scheduleName: schedule.name,
      color: colors[place],
    });
  });
  if (isFull)
    for (const name of ["Sala de degustação", "Sala de treinamento"])
      records.create({ name, type: "RESOURCE_TYPE_ROOM" });
  return professionals;
}
export default sample;
