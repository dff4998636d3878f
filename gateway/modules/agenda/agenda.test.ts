/*
 * Tests the agenda from request to stored record, without a server: call looks up a route and runs
 * it in the process with the context in `ana`. Before each test the clock is set to Monday 4
 * January 2027, 12:00 UTC, and a new store gets two schedules and two resources. The helpers
 * create and list go through the routes, while some tests write records or call book and
 * eventsBetween directly. Times are sent in UTC, and São Paulo is three hours behind, so 12:00Z
 * means 09:00 there. A booking that meets another is answered with conflicts, whereas a broken
 * rule rejects the call.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  EventSchema,
  type CreateEventResponseJson,
  type EventJson,
  type GetAvailableSlotsResponseJson,
  type ListEventResponseJson,
} from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema, type ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { book } from "./shared/bookings.ts";
import { eventsBetween } from "./shared/events.ts";
import "./events.rules.ts";
import "./schedules.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-agenda-"));
/**
 * Keeps the opened stores so that they can be closed at the end. Its length also names the next
 * store's folder, which gives each test its own data.
 */
const stores: Store[] = [];
/**
 * Static imports run before this one, including the two rules files that are imported for their
 * effects alone. The await finishes before the tests below are registered.
 */
const { findRoute } = await import("../../core/routes.ts");
/**
 * The helpers read this variable when they are called, so a test that assigns another context
 * changes the user for every later call.
 */
let ana: Context;

const weekdays = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY"] as const;
/**
 * Gives ten rules, two for each working day. The gap from 12:00 to 13:00 and the missing weekend
 * are what the tests on free times count on.
 */
const week = weekdays.flatMap((day) =>
  [
    ["08:00", "12:00"],
    ["13:00", "18:00"],
  ].map(([startTime, endTime]) => ({ dayOfWeek: `DAY_OF_WEEK_${day}` as const, startTime, endTime, active: true })),
);

// Date alone is faked, so promises and real timers run as usual. `ana` has to be assigned before
// the helper schedule is used, because that writes through it, and the resources come last since
// they refer to "salas".
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-01-04T12:00:00Z") });
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  ana = new Context(store, { orgId: "clinica", user: new Context(store).users.create({ name: "Ana" }, "ana") });
  schedule("salas", {});
  schedule("lisboa", { timezone: "Europe/Lisbon" });
  for (const id of ["marta", "sala"]) ana.records(ResourceSchema).create({ name: id, scheduleId: "salas" }, id);
});
afterEach(() => void vi.useRealTimers());
// The stores are closed before their folder is removed, because they still hold it open until
// then.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Writes the record directly, past the schedule routes. The week's hours are the same for each
 * schedule and count in its own time zone.
 */
const schedule = (id: string, config: ScheduleJson["config"]) =>
  ana.records(ScheduleSchema).create({ name: id, active: true, config: { ...config }, availability: week }, id);

/**
 * Runs the handler that findRoute returns, with the body as it stands. Being async, it turns an
 * error thrown by the handler into a rejection, which the tests catch with rejects. The path has
 * to match a route.
 */
async function call<T>(verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, ana)) as T;
}
/**
 * Fills in a title and the schedule "salas" unless the event brings its own. `more` lands beside
 * the event, where ignoreConflicts belongs. A conflict does not reject: the answer then has
 * conflicts and no event.
 */
const create = (event: EventJson, more = {}) =>
  call<CreateEventResponseJson>("POST", "/agenda/events", {
    event: { title: "Consulta", scheduleId: "salas", ...event },
    ...more,
  });
/**
 * Each day of a series comes back as an event with an id of its own, which the tests then move,
 * cancel or delete.
 */
const list = async (startTime: string, endTime: string, more = {}) =>
  (await call<ListEventResponseJson>("POST", "/agenda/events/list", { startTime, endTime, ...more })).eventList!;
const starts = (events: EventJson[]) => events.map(({ startTime }) => startTime!.slice(0, 16));

it.each([
  ["Ana Lima · Corte", "Bia Reis · Barba"],
  ["Corte · Ana Lima Souza", "Barba · Bia Reis Dias"],
  ["Corte da noiva", "Corte da noiva"],
  ["Retorno de Ana Lima", "Retorno de Bia Reis"],
  ["Com Joana Lima", "Com Joana Lima"],
])("is called by who comes now: %s", async (title, expected) => {
  // The title follows the customer in its short form, "Ana Lima", and in full. "Corte da noiva"
  // stays although it begins with the service's name, and "Joana Lima" stays although the letters
  // "ana Lima" are in it.
  const startTime = "2027-01-05T14:00:00Z";
  const { event } = await create({ title, startTime, customerName: "Ana Lima Souza", serviceName: "Corte" });
  const changes = { customerName: "Bia Reis Dias", serviceName: "Barba" };
  // The mask leaves out the title, so a changed title can come only from the server following the
  // new names.
  const answer = await call<CreateEventResponseJson>("PUT", `/agenda/events/${event!.id}`, {
    event: changes,
    updateMask: { paths: ["customer_name", "service_name"] },
  });
  expect(answer.event!.title).toBe(expected);
});

it("a series that is given to somebody else takes along the days that were moved alone", async () => {
  const { event } = await create({
    ...{ startTime: "2027-01-05T14:00:00Z", endTime: "2027-01-05T15:00:00Z", recurrenceRule: "FREQ=WEEKLY;COUNT=3" },
    ...{ title: "Ana · Aula", customerId: "ana", customerName: "Ana" },
  });
  const days = () => list("2027-01-01T00:00:00Z", "2027-02-01T00:00:00Z");
  // The second day is 12 January. Moving it to the 13th by its own id sets it apart from the rule,
  // yet the later change to the series has to reach it.
  const [, second] = await days();
  const moved = { newStartTime: "2027-01-13T14:00:00Z", newEndTime: "2027-01-13T15:00:00Z" };
  await call("POST", `/agenda/events/${second!.id}/move`, moved);
  await call("PUT", `/agenda/events/${event!.id}`, {
    event: { customerId: "bia", customerName: "Bia" },
    updateMask: { paths: ["customer_id", "customer_name"] },
  });
  // All three rows must match, the moved one included: a day that kept "Ana" would still show the
  // old customer.
  expect((await days()).map(({ title, customerId }) => [title, customerId])).toEqual(
    Array.from({ length: 3 }, () => ["Bia · Aula", "bia"]),
  );
});

it("keeps 14:00 in Lisbon when the clocks change, and changes one day of a series alone", async () => {
  // The rule carries the prefix "RRULE:" here and goes without it in other tests; both forms are
  // accepted.
  const { event } = await create({
    scheduleId: "lisboa",
    startTime: "2027-03-01T14:00:00Z",
    endTime: "2027-03-01T15:00:00Z",
    recurrenceRule: "RRULE:FREQ=WEEKLY;COUNT=6",
  });
  const spring = () => list("2027-02-01T00:00:00Z", "2027-05-01T00:00:00Z");
  // Lisbon goes to summer time on 28 March 2027. From then on 14:00 there is 13:00Z, so a series
  // repeated by adding seven times 24 hours would be an hour late.
  const days = await spring();
  // In São Paulo 11:00 until 22 March, 10:00 from the 29th.
  expect(starts(days)).toEqual([
    "2027-03-01T14:00",
    "2027-03-08T14:00",
    "2027-03-15T14:00",
    "2027-03-22T14:00",
    "2027-03-29T13:00",
    "2027-04-05T13:00",
  ]);
  // A day's id is the series id, an underscore and the start the rule gives it, in UTC. It does
  // not follow the day when that is moved.
  expect(days[4].id).toBe(`${event!.id}_20270329T130000Z`);

  await call("POST", `/agenda/events/${days[2].id}/move`, {
    newStartTime: "2027-03-16T14:00:00Z",
    newEndTime: "2027-03-16T15:00:00Z",
  });
  // The second cancel is accepted and changes nothing: the first reason, "Viagem", is still there
  // below.
  await call("POST", `/agenda/events/${days[3].id}/cancel`, { reason: "Viagem" });
  await call("POST", `/agenda/events/${days[3].id}/cancel`, { reason: "De novo" });
  // Unlike a cancelled day, which stays in the list with its status, a deleted one leaves the
  // list, and asking for its id fails.
  await call("DELETE", `/agenda/events/${days[5].id}`);
  const changed = await spring();
  expect(starts(changed)).toEqual([
    "2027-03-01T14:00",
    "2027-03-08T14:00",
    "2027-03-16T14:00",
    "2027-03-22T14:00",
    "2027-03-29T13:00",
  ]);
  expect(changed.map(({ status }) => status === "EVENT_STATUS_CANCELLED")).toEqual([false, false, false, true, false]);
  expect(changed[3]).toMatchObject({ id: days[3].id, cancelReason: "Viagem" });
  await expect(call("GET", `/agenda/events/${days[5].id}`)).rejects.toThrow("excluído");

  // The whole series an hour later: what was changed by itself stays where it is.
  await call("POST", `/agenda/events/${event!.id}/move`, {
    newStartTime: "2027-03-01T15:00:00Z",
    newEndTime: "2027-03-01T16:00:00Z",
  });
  // The days at 15:00 in Lisbon are 15:00Z before the clock change and 14:00Z on 29 March. The
  // deleted 5 April does not come back with the new time.
  expect(starts(await spring())).toEqual([
    "2027-03-01T15:00",
    "2027-03-08T15:00",
    "2027-03-16T14:00",
    "2027-03-22T14:00",
    "2027-03-29T14:00",
  ]);
  // Documents that noted a day's id still find it.
  expect((await call<{ event: EventJson }>("GET", `/agenda/events/${days[4].id}`)).event.startTime).toBe(
    "2027-03-29T14:00:00.000Z",
  );
  // This id was made from 15 March, but it leads to the 16th, where the day was moved.
  expect((await call<{ event: EventJson }>("GET", `/agenda/events/${days[2].id}`)).event.startTime).toBe(
    "2027-03-16T14:00:00.000Z",
  );
});

it("cancels what a series still has before it, and leaves what took place", async () => {
  // Eight days before the set clock is 27 December. The four days are then 27 December and 3, 10
  // and 17 January, two behind and two ahead.
  const monday = new Date(Date.now() - 8 * 86_400_000).toISOString();
  const { event } = await create({
    startTime: monday,
    endTime: new Date(Date.parse(monday) + 3_600_000).toISOString(),
    recurrenceRule: "FREQ=WEEKLY;COUNT=4",
  });
  const days = () =>
    list(new Date(Date.now() - 10 * 86_400_000).toISOString(), new Date(Date.now() + 30 * 86_400_000).toISOString());
  const third = (await days())[2];
  const later = (stamp?: string) => new Date(Date.parse(stamp!) + 7_200_000).toISOString();
  // The third day, 10 January, gets a time of its own first, to show that cancelling the series
  // also reaches days that were moved alone.
  await call("POST", `/agenda/events/${third.id}/move`, {
    newStartTime: later(third.startTime),
    newEndTime: later(third.endTime),
  });
  expect(
    (await call<{ event: EventJson }>("POST", `/agenda/events/${event!.id}/cancel`, { reason: "Mudou de cidade" }))
      .event.status,
  ).toBe("EVENT_STATUS_CANCELLED");
  // The answer for the series says cancelled, yet the two days that took place keep their status.
  expect((await days()).map(({ status }) => status === "EVENT_STATUS_CANCELLED")).toEqual([false, false, true, true]);
});

it("offers the free times of a day, and the rest of a shift", async () => {
  // Takes 09:00 to 10:00 in São Paulo, in the middle of the morning shift.
  await create({ startTime: "2027-03-01T12:00:00Z", endTime: "2027-03-01T13:00:00Z" });
  const slots = (more = {}) =>
    call<GetAvailableSlotsResponseJson>("POST", "/agenda/events/slots", {
      scheduleId: "salas",
      date: "2027-03-01T15:00:00Z",
      durationMinutes: 45,
      ...more,
    });
  const free = (await slots()).slots!.map(({ startTime }) => startTime!.slice(11, 16));
  // With a start each half hour, 45 minutes fit at 08:00, at 10:00, 10:30 and 11:00, and nine
  // times from 13:00 to 17:00, which makes 13. At 11:30 or 17:30 the shift would end too soon.
  expect(free).toHaveLength(13);
  // 8:00 and 10:00 in São Paulo.
  expect(free.slice(0, 2)).toEqual(["11:00", "13:00"]);
  // The booked hour cuts the morning into 08:00 to 09:00 and 10:00 to 12:00; with the afternoon
  // that makes three stretches.
  expect((await slots({ byShift: true })).slots).toHaveLength(3);
  // 28 February 2027 is a Sunday, which has no hours. The answer is an empty list with a reason,
  // not an error.
  expect(await slots({ date: "2027-02-28T15:00:00Z" })).toMatchObject({
    slots: [],
    closedReason: "Sem atendimento neste dia da semana.",
  });
});

describe("a weekly lesson of which three took place", () => {
  const all = () => list("2027-01-01T00:00:00Z", "2027-05-01T00:00:00Z");
  const days = async () => (await all()).map(({ startTime }) => startTime!.slice(5, 16));
  let series: EventJson;
  // Runs after the outer beforeEach, so the store and the first clock are ready. The series is
  // created while all its days lie ahead, and the clock then jumps to 18 March, behind the 3rd,
  // 10th and 17th.
  beforeEach(async () => {
    series = (
      await create({
        startTime: "2027-03-03T12:00:00Z",
        endTime: "2027-03-03T13:00:00Z",
        recurrenceRule: "FREQ=WEEKLY;COUNT=5",
        customerEmail: "ana@casa.example",
      })
    ).event!;
    vi.setSystemTime(new Date("2027-03-18T12:00:00Z"));
  });

  it("moves its days to come, and no other", async () => {
    const [first] = await all();
    // The whole event is sent without a mask. Its start moves by one day and six hours, and the
    // days still ahead take the same shift: 24 March 12:00Z becomes 25 March 18:00Z, and 31 March
    // becomes 1 April.
    await call("PUT", `/agenda/events/${series.id}`, {
      event: { ...series, title: "Aula à tarde", startTime: "2027-03-04T18:00:00Z", endTime: "2027-03-04T19:00:00Z" },
    });
    expect(await days()).toEqual(["03-03T12:00", "03-10T12:00", "03-17T12:00", "03-25T18:00", "04-01T18:00"]);
    expect((await all()).map(({ title }) => title)).toEqual([
      ...Array<string>(3).fill("Consulta"),
      ...Array<string>(2).fill("Aula à tarde"),
    ]);
    // The id of the first day was noted before the change and still leads to the old appointment
    // with its old title.
    expect((await call<{ event: EventJson }>("GET", `/agenda/events/${first.id}`)).event.title).toBe("Consulta");
  });

  it("leaves them behind when it is deleted", async () => {
    await call("DELETE", `/agenda/events/${series.id}`);
    // The days that took place outlive the series: they stay listed although its own id now
    // answers that it was deleted.
    expect(await days()).toEqual(["03-03T12:00", "03-10T12:00", "03-17T12:00"]);
    await expect(call("GET", `/agenda/events/${series.id}`)).rejects.toThrow("excluído");
  });
});

it.each([
  ["to its last day's evening", "2027-02-09T21:30", "FREQ=WEEKLY;UNTIL=20270223T235959Z", ["02-09", "02-16", "02-23"]],
  ["at the end of shorter months", "2027-01-31T09:00", "FREQ=MONTHLY;COUNT=4", ["01-31", "02-28", "03-31", "04-30"]],
  ["on the 30th, or the last of February", "2027-01-30T09:00", "FREQ=MONTHLY;COUNT=3", ["01-30", "02-28", "03-30"]],
])("repeats %s", async (_, start, recurrenceRule, days) => {
  // The starts are given in São Paulo time. 21:30 on 9 February is 00:30Z on the 10th, so the last
  // day, 23 February, begins after the UTC moment in UNTIL and is still counted.
  const startTime = new Date(`${start}:00-03:00`).toISOString();
  await create({ startTime, recurrenceRule });
  const found = await list("2027-01-01T00:00:00Z", "2027-12-31T00:00:00Z");
  // The days are compared on the local calendar, since the evening start would show the next day
  // in UTC. In the monthly rows a short month lowers the day for itself alone: 31 January, 28
  // February, then 31 March again.
  expect(found.map((event) => wallOf(event.startTime!).day.slice(5))).toEqual(days);
});

it("keeps to the end of the month when its past is left behind", async () => {
  const { event } = await create({ startTime: "2027-01-31T12:00:00Z", recurrenceRule: "FREQ=MONTHLY;COUNT=4" });
  // With January's day in the past, the change applies from 28 February on. The rest must still
  // aim at the 31st: repeated from its own first day, it would give 28 March.
  vi.setSystemTime(new Date("2027-02-05T12:00:00Z"));
  await call("PUT", `/agenda/events/${event!.id}`, {
    event: { ...event, startTime: "2027-01-31T13:00:00Z", endTime: "2027-01-31T14:00:00Z" },
  });
  const found = await list("2027-01-01T00:00:00Z", "2027-12-31T00:00:00Z");
  // January keeps 12:00, the other three move to 13:00, and the count of four is shared between
  // both parts.
  expect(starts(found)).toEqual(["2027-01-31T12:00", "2027-02-28T13:00", "2027-03-31T13:00", "2027-04-30T13:00"]);
});

it("books a time once: the second one is shown who has it, and decides", async () => {
  const times = { startTime: "2027-03-01T13:00:00Z", endTime: "2027-03-01T14:00:00Z" };
  const { event } = await create({ ...times, title: "Bia" });
  // Nothing is stored for this attempt: the answer names the event in the way, and the list below
  // still holds one entry.
  const second = await create({ ...times, title: "Caio" });
  expect(second).toMatchObject({ conflicts: [{ eventId: event!.id, eventTitle: "Bia" }] });
  expect(second.event).toBeUndefined();
  expect(await list("2027-03-01T00:00:00Z", "2027-03-02T00:00:00Z")).toHaveLength(1);
  // The same request with ignoreConflicts is stored, so two events now share the hour.
  expect((await create({ ...times, title: "Caio" }, { ignoreConflicts: true })).event).toMatchObject({ title: "Caio" });
  // Adjacent and cancelled events do not conflict.
  expect(
    (await create({ startTime: "2027-03-01T14:00:00Z", endTime: "2027-03-01T15:00:00Z" })).conflicts ?? [],
  ).toEqual([]);
  // onlyFree outweighs ignoreConflicts: book throws where the route would have let the caller
  // decide. It throws at once rather than through a promise, hence the wrapping function.
  expect(() =>
    book(ana, { title: "Cliente", scheduleId: "salas", ...times }, { onlyFree: true, ignoreConflicts: true }),
  ).toThrow("acabou de ser ocupado");
  // The time of a deleted event may be taken by now.
  const gone = (await create({ startTime: "2027-03-02T13:00:00Z", title: "Duda" })).event!;
  await call("DELETE", `/agenda/events/${gone.id}`);
  const next = (await create({ startTime: "2027-03-02T13:00:00Z", title: "Enzo" })).event!;
  // Restoring checks the time again. It fails while "Enzo" holds 13:00Z and succeeds once that
  // event is deleted as well.
  expect(() => ana.records(EventSchema).restore(gone.id!)).toThrow('já está marcado "Enzo"');
  await call("DELETE", `/agenda/events/${next.id}`);
  expect(ana.records(EventSchema).restore(gone.id!).title).toBe("Duda");
});

it("shares a professional between schedules, and lets events overlap where the schedule does", async () => {
  schedule("aberta", { allowOverlap: true });
  const times = { startTime: "2027-03-01T13:00:00Z", endTime: "2027-03-01T14:00:00Z" };
  const marta = { resources: [{ resourceId: "marta" }] };
  await create({ ...times, ...marta });
  // The overlapping schedule accepts the same hour twice, without a resource and with "sala",
  // because neither is taken elsewhere.
  expect((await create({ ...times, scheduleId: "aberta" })).event).toBeDefined();
  expect((await create({ ...times, scheduleId: "aberta", resources: [{ resourceId: "sala" }] })).event).toBeDefined();
  // "marta" is already booked through "salas", and a person cannot be in two places, so the
  // schedule's allowOverlap does not help. The other events at that hour in "aberta" are not
  // counted as conflicts.
  expect((await create({ ...times, scheduleId: "aberta", ...marta })).conflicts).toHaveLength(1);
  // A series is refused for its third day.
  const series = {
    recurrenceRule: "FREQ=DAILY;COUNT=5",
    startTime: "2027-02-27T13:30:00Z",
    endTime: "2027-02-27T14:00:00Z",
  };
  // The series meets the booked hour on 1 March, where 13:30 to 14:00 lies inside 13:00 to 14:00.
  // One day in the way is enough to hold back the whole series.
  expect((await create(series)).conflicts).toHaveLength(1);
});

it("asks about conflicts when a time changes, not when a title does", async () => {
  const times = { startTime: "2027-03-01T13:00:00Z", endTime: "2027-03-01T14:00:00Z" };
  await create(times);
  // The two events overlap from the beginning, so a check on every change would also stop the new
  // title.
  const { event } = await create(times, { ignoreConflicts: true });
  // The event uses camelCase names while the mask's paths are in snake_case, as with endTime and
  // end_time.
  const update = (changes: EventJson, paths: string[]) =>
    call<CreateEventResponseJson>("PUT", `/agenda/events/${event!.id}`, { event: changes, updateMask: { paths } });
  await call("POST", `/agenda/events/${event!.id}/confirm`);
  // The masked title change leaves the confirmed status alone.
  expect((await update({ title: "Retorno" }, ["title"])).event).toMatchObject({
    title: "Retorno",
    status: "EVENT_STATUS_CONFIRMED",
  });
  // The shorter event, 13:00 to 13:30, still overlaps the first one, and since its time has
  // changed the question is asked.
  expect((await update({ endTime: "2027-03-01T13:30:00Z" }, ["end_time"])).conflicts).toHaveLength(1);
});

it.each([
  ["a short title", { title: "ab" }, "pelo menos 3"],
  ["no schedule", { scheduleId: "" }, "Escolha a agenda"],
  ["an end before its start", { endTime: "2027-03-01T12:00:00Z" }, "terminar depois"],
  ["a rule by the minute", { recurrenceRule: "FREQ=MINUTELY" }, "repetição"],
])("refuses an event with %s", async (_, changes, reason) => {
  // These requests reject instead of answering with conflicts. The changes are spread last, so
  // each row spoils one field of an otherwise valid event.
  await expect(
    create({ startTime: "2027-03-01T13:00:00Z", endTime: "2027-03-01T14:00:00Z", ...changes }),
  ).rejects.toThrow(reason);
});

it("leaves out the weekend of what comes each day, but nothing that was booked when people stop working on a weekday", async () => {
  const { event } = await create({
    ...{ startTime: "2027-01-04T14:00:00Z", endTime: "2027-01-04T15:00:00Z", recurrenceRule: "FREQ=DAILY" },
  });
  // The range ends at 22 January 00:00Z, so the 21st is the last day in it. Leaving out 9, 10, 16
  // and 17 January gives the fourteen days below.
  const days = () =>
    eventsBetween(ana, Date.parse("2027-01-04T00:00:00Z"), Date.parse("2027-01-22T00:00:00Z")).map(({ startTime }) =>
      Number(startTime!.slice(8, 10)),
    );
  const workdays = [4, 5, 6, 7, 8, 11, 12, 13, 14, 15, 18, 19, 20, 21];
  expect(days()).toEqual(workdays);
  // Changed on a Saturday, the rest of it would begin on a Sunday.
  vi.setSystemTime("2027-01-09T15:30:00Z");
  const change = { event: { title: "Curativo" }, updateMask: { paths: ["title"] } };
  // At 15:30Z on Saturday the 9th, a daily rule's next turn is Sunday the 10th. The rest of the
  // series has to go on from Monday the 11th without losing or adding a day.
  await call("PUT", `/agenda/events/${event!.id}`, change);
  expect(days()).toEqual(workdays);
  vi.setSystemTime("2027-01-14T12:00:00Z");
  const availability = week.filter(({ dayOfWeek }) => dayOfWeek !== "DAY_OF_WEEK_WEDNESDAY");
  // Wednesday loses both its rules, but the 20th stays in the list: new hours do not remove what
  // is already booked.
  await call("PUT", "/schedules/salas", { schedule: { availability }, updateMask: { paths: ["availability"] } });
  expect(days()).toEqual(workdays);
});

it("closes on holidays and days off, and opens extra hours", async () => {
  // The update is given the whole record, so the stored one is spread first and the other fields
  // are kept. An exception without `available` closes: a full day if it has no times, otherwise
  // the hours named.
  ana.records(ScheduleSchema).update("salas", {
    ...ana.records(ScheduleSchema).get("salas"),
    config: { closedOnNationalHolidays: true },
    exceptions: [
      { date: "2027-03-06", available: true, startTime: "09:00", endTime: "11:00" },
      { date: "2027-03-08", endDate: "2027-03-09", reason: "Treinamento" },
      { date: "2027-03-10", startTime: "08:00", endTime: "17:00" },
    ],
  });
  const on = async (day: string) => {
    const { slots = [], closedReason } = await call<GetAvailableSlotsResponseJson>("POST", "/agenda/events/slots", {
      scheduleId: "salas",
      date: `${day}T15:00:00Z`,
    });
    return [slots.length, closedReason];
  };
  // Saturday has no hours of its own, so the exception opens it. From 09:00 to 11:00 an hour fits
  // at 09:00, 09:30 and 10:00.
  expect(await on("2027-03-06")).toEqual([3, ""]);
  // The 9th is the endDate of the days off, which therefore belongs to them.
  expect(await on("2027-03-09")).toEqual([0, "Treinamento"]);
  // Closed from 08:00 to 17:00, the day has one hour left, 17:00 to 18:00.
  expect(await on("2027-03-10")).toEqual([1, ""]);
  expect(await on("2027-04-21")).toEqual([0, "Feriado: Tiradentes"]);
  await expect(create({ startTime: "2027-04-21T14:00:00Z" })).rejects.toThrow("Tiradentes");
  // 13:00Z is 10:00 in São Paulo, inside the extra Saturday hours. The event is made while the
  // schedule is active, because an inactive one takes no new ones.
  const { event } = await create({ startTime: "2027-03-06T13:00:00Z" });
  ana.records(ScheduleSchema).update("salas", { ...ana.records(ScheduleSchema).get("salas"), active: false });
  await expect(create({ startTime: "2027-03-11T14:00:00Z" })).rejects.toThrow("inativa");
  // Existing appointments can still be handled.
  expect((await call<{ event: EventJson }>("POST", `/agenda/events/${event!.id}/confirm`)).event.status).toBe(
    "EVENT_STATUS_CONFIRMED",
  );
});

it("names the appointments of a professional who falls ill to whoever closes her day", async () => {
  ana.records(UserGroupSchema).create({ name: "Chefia", administrator: true }, "chefia");
  const orgs = { clinica: { groupId: "chefia", status: "USER_STATUS_ACTIVE" as const } };
  const user = new Context(ana.store).users.create({ name: "Eva", orgs });
  // The new context uses the same store, so all that beforeEach wrote is still there. Eva is now
  // the one who makes the changes, and she is in a group with administrator rights.
  ana = new Context(ana.store, { orgId: "clinica", user });
  for (const [customerName, hour] of [
    ["Rita", 12],
    ["Davi", 14],
  ] as const)
    await create({ customerName, startTime: `2027-03-01T${hour}:00:00Z`, resources: [{ resourceId: "marta" }] });
  await create({ customerName: "Caio", startTime: "2027-03-02T12:00:00Z", resources: [{ resourceId: "marta" }] });
  // The keys serve as mask paths too. That works because the fields used here are single words,
  // which read the same in camelCase and snake_case.
  const close = (resource: ResourceJson) =>
    call("PUT", "/resources/marta", { resource, updateMask: { paths: Object.keys(resource) } });
  const told = () => inboxOf(ana, user.id!).map(({ title, body }) => `${title}: ${body}`);
  await close({ color: "#123456" });
  expect(told()).toEqual([]);
  const away = { exceptions: [{ date: "2027-03-01", reason: "Doente" }] };
  await close(away);
  // Closing the same day again sends nothing, so the inbox holds one message. It names Rita and
  // Davi, at 09:00 and 11:00 local time, and leaves out Caio, who comes on the 2nd.
  await close(away);
  expect(told()).toEqual([
    expect.stringMatching(/^marta: 2 compromissos ficaram .*01\/03 09:00 Rita; 01\/03 11:00 Davi\./),
  ]);
  // A schedule that is closed as a whole is reported too. Whoever comes each week is named once.
  await create({ customerName: "Lia", startTime: "2027-03-03T12:00:00Z", recurrenceRule: "FREQ=WEEKLY;COUNT=4" });
  await call("PUT", "/schedules/salas", { schedule: { active: false }, updateMask: { paths: ["active"] } });
  // The seven are Rita, Davi, Caio and Lia's four weeks. Lia is written once, with her other three
  // days as a number.
  expect(told().at(-1)).toMatch(/^salas: 7 compromissos ficaram .* Lia \(e mais 3 dias\)\./);
});

it("tells whether a period is free, also of a professional with hours of his own", async () => {
  // Her own hours, Monday 17:00 to 18:00, are 20:00Z to 21:00Z. They narrow those of the schedule,
  // which is open all afternoon.
  ana.records(ResourceSchema).update("marta", {
    ...ana.records(ResourceSchema).get("marta"),
    availability: [{ dayOfWeek: "DAY_OF_WEEK_MONDAY", startTime: "17:00", endTime: "18:00", active: true }],
  });
  const { event } = await create({ startTime: "2027-03-01T14:00:00Z", endTime: "2027-03-01T15:00:00Z" });
  const check = (hour: number, more = {}) =>
    call<{ available: boolean; message: string }>("POST", "/agenda/events/availability", {
      scheduleId: "salas",
      startTime: `2027-03-01T${hour}:00:00Z`,
      endTime: `2027-03-01T${hour + 1}:00:00Z`,
      ...more,
    });
  const marta = { resourceIds: ["marta"] };
  const answers = [
    check(14),
    check(14, { excludeEventId: event!.id }),
    check(14, { excludeEventId: "other" }),
    check(19, marta),
    check(20, marta),
  ];
  // In order: the hour is booked; it is free once that event is left out; another id leaves out
  // nothing; 19:00Z is 16:00, before her hours; 20:00Z is inside them.
  expect((await Promise.all(answers)).map(({ available }) => available)).toEqual([false, true, false, false, true]);
  await call("PUT", "/resources/marta", {
    resource: { exceptions: [{ date: "2027-03-01", reason: "Doente" }] },
    updateMask: { paths: ["exceptions"] },
  });
  // The same hour that was free above is now refused, and the message gives her name and the
  // reason of her day off.
  expect((await check(20, marta)).message).toBe("marta: Doente.");
});

it.each([
  ["an appointment", "2999-03-01T14:00:00Z", ""],
  ["a series that begins", "2999-03-01T14:00:00Z", "FREQ=WEEKLY"],
  ["a series every third year", "2025-03-01T14:00:00Z", "FREQ=YEARLY;INTERVAL=3"],
])("deletes neither schedule nor professional with %s far ahead", async (_, startTime, recurrenceRule) => {
  // The third row has no day in 2027 or the year before: after 2025 it comes again in 2028. A
  // search limited to the coming months would miss it and let the deletion through.
  await create({ startTime, recurrenceRule, resources: [{ resourceId: "marta" }] });
  await expect(call("DELETE", "/resources/marta")).rejects.toThrow("marcado");
  await expect(call("DELETE", "/schedules/salas")).rejects.toThrow("marcado");
  // Nothing is booked for "sala", so it can go. This shows that the refusals above come from the
  // appointments.
  await call("DELETE", "/resources/sala");
});

it("a page that was opened before neither moves nor revives what was cancelled since", async () => {
  const times = { startTime: "2027-03-05T14:00:00Z", endTime: "2027-03-05T15:00:00Z" };
  const { id } = (await create(times)).event!;
  await call("POST", `/agenda/events/${id}/cancel`, { reason: "Viagem" });
  const later = { newStartTime: "2027-03-05T16:00:00Z", newEndTime: "2027-03-05T17:00:00Z" };
  // Both ways of changing the event check its stored status: the move here and the masked status
  // change below are refused, so a cancelled appointment stays cancelled.
  await expect(call("POST", `/agenda/events/${id}/move`, later)).rejects.toThrow("já foi cancelado");
  const confirmed = { event: { status: "EVENT_STATUS_CONFIRMED" }, updateMask: { paths: ["status"] } };
  await expect(call("PUT", `/agenda/events/${id}`, confirmed)).rejects.toThrow("já foi cancelado");
});

it("lets an appointment be completed or cancelled after its professional and its schedule have gone", async () => {
  const past = async (day: string) =>
    (await create({ startTime: `2025-03-${day}T14:00:00Z`, resources: [{ resourceId: "marta" }] })).event!.id!;
  // Both events lie in 2025, before the set clock. Past appointments do not stop the two deletions
  // that follow.
  const [seen, missed] = [await past("03"), await past("04")];
  await call("DELETE", "/resources/marta");
  await call("DELETE", "/schedules/salas");
  const { event } = await call<{ event: EventJson }>("PUT", `/agenda/events/${seen}`, {
    event: { status: "EVENT_STATUS_COMPLETED" },
    updateMask: { paths: ["status"] },
  });
  // The names come from the event itself, which keeps those of the schedule and the professional
  // after their records are deleted.
  expect(event).toMatchObject({
    status: "EVENT_STATUS_COMPLETED",
    scheduleName: "salas",
    resources: [{ resourceId: "marta", resourceName: "marta" }],
  });
  // Cancelling works on an old event as well, without its schedule or professional being there to
  // check against.
  expect(
    (await call<{ event: EventJson }>("POST", `/agenda/events/${missed}/cancel`, { reason: "Não veio" })).event.status,
  ).toBe("EVENT_STATUS_CANCELLED");
  // New appointments are refused there.
  await expect(create({ startTime: "2027-03-05T14:00:00Z", resources: [{ resourceId: "marta" }] })).rejects.toThrow(
    "não existe mais",
  );
});
