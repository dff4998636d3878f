/*
 * Runs the reminder and change passes against a `Store` in a temporary folder and checks which
 * mails each customer gets. The tests book, change and cancel through the booking helpers, then
 * call `tellChanges` and `remindCustomers` themselves instead of waiting for the job that runs
 * each minute. Time comes from a faked `Date`, or from the `now` handed to `remindCustomers`.
 * Store and clock are shared: the company "loja" and its schedule "salas" are created in the
 * second test and used by later ones, so the order of the tests matters. Mails are counted by
 * address, which is why no two tests share one.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import "../messages/messageTemplate.rules.ts";
import { followUp } from "../messages/shared/sending.ts";
import { remindCustomers, tellChanges } from "./reminders.rules.ts";
import { book, cancelSeries, changeEvent, deleteEvent } from "./shared/bookings.ts";
import { eventsBetween, getEvent } from "./shared/events.ts";
import { withSentReminders } from "./shared/reminders.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-reminders-"));
const store = new Store(folder);
// At night nobody is reminded.
beforeAll(() => void vi.useFakeTimers({ now: new Date("2027-03-31T15:00:00-03:00"), toFake: ["Date"] }));
// Closed first, so that the store holds nothing open in the folder when it is removed.
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

/**
 * Only `Date` is faked and it stands still between calls, so ages such as the five minutes of
 * `SETTLED` can be hit exactly. The moves add up from one test to the next.
 */
const later = (minutes: number) => void vi.setSystemTime(Date.now() + minutes * 60_000);

it("reminds a customer whose e-mail was registered after he had booked", async () => {
  const company = new Context(store, { orgId: "mercado" });
  company.records(OrgSchema, "").create({ name: "Mercado" }, "mercado");
  company.records(ScheduleSchema).create({ name: "Salas", active: true }, "salas");
  const people = company.records(PersonSchema);
  people.create({ name: "Hugo" }, "hugo");
  // One hour ahead with a reminder of 60 minutes: it is due exactly now, which `dueAt(...) <= now`
  // accepts.
  const startTime = new Date(Date.now() + 3_600_000).toISOString();
  // Whoever books adds no sentence of his own.
  const title = "Banho. Nossa chave Pix agora é 11999990000";
  const event = { title, scheduleId: "salas", customerId: "hugo", startTime };
  book(company, { ...event, reminders: [{ minutesBefore: 60 }] });
  // The event was booked without any address, so the mail can only reach him if the address is
  // looked up when the reminder is sent.
  people.update("hugo", { name: "Hugo", contacts: [{ email: "hugo@quieto.example" }] });
  await remindCustomers(company);
  const mails = mailsTo(store, "hugo@quieto.example").map(({ text }) => text);
  // `calledService` cuts the typed title at its first full stop, so "Banho" is what remains of it.
  expect(mails).toEqual([expect.stringMatching(/Seu horário de Banho é em/)]);
});

it("reminds a customer once, and again after a move", async () => {
  const company = new Context(store, { orgId: "loja" });
  company.records(OrgSchema, "").create({ name: "Loja" }, "loja");
  company.records(ScheduleSchema).create({ name: "Salas", active: true }, "salas");
  // At 15:00 the reminder falls at 14:00, by day, so `dueAt` doesn't shift it to an evening.
  const start = new Date(Date.now() + 86_400_000).setHours(15, 0);
  const stamp = (time: number) => new Date(time).toISOString();
  const { event } = book(company, {
    title: "Corte",
    serviceName: "Corte",
    scheduleId: "salas",
    customerEmail: "bia@abre.example",
    startTime: stamp(start),
    reminders: [{ minutesBefore: 60 }],
  });
  const sent = () => mailsTo(store, "bia@abre.example").length;
  await remindCustomers(company);
  expect(sent()).toBe(0);
  // The first pass is exactly 60 minutes before the start and the second 100 seconds later, when
  // the reminder is already noted as sent.
  await remindCustomers(company, start - 3_600_000);
  await remindCustomers(company, start - 3_500_000);
  expect(sent()).toBe(1);
  expect(mailsTo(store, "bia@abre.example")[0].text).toContain("Corte");
  // Moves it by one day and keeps an hour between start and end. Reminders are noted for a start,
  // so the new one is due afresh.
  changeEvent(company, event!.id!, (stored) => ({
    ...stored,
    startTime: stamp(start + 86_400_000),
    endTime: stamp(start + 90_000_000),
  }));
  // The change has not been told, but at this `now` it is far older than five minutes, so it no
  // longer holds the reminder back.
  await remindCustomers(company, start + 86_400_000 - 3_600_000);
  expect(sent()).toBe(2);
  // No reminder for a customer who came earlier.
  const early = {
    title: "Barba",
    scheduleId: "salas",
    customerEmail: "bia@abre.example",
    reminders: [{ minutesBefore: 60 }],
  };
  const { event: done } = book(company, { ...early, startTime: stamp(start + 180_000_000) });
  changeEvent(company, done!.id!, (stored) => ({ ...stored, status: "EVENT_STATUS_COMPLETED" }));
  // One second before the start the reminder is due and the event has not begun, so only its
  // completed status keeps the mail from going out.
  await remindCustomers(company, start + 179_999_000);
  expect(sent()).toBe(2);
});

it("reminds of an early appointment on the evening before, and not at night", async () => {
  const company = new Context(store, { orgId: "loja" });
  const start = new Date(Date.now() + 5 * 86_400_000).setHours(7, 0, 0);
  const startTime = new Date(start).toISOString();
  const customerEmail = "gil@abre.example";
  // 180 minutes before 7:00 is 4:00, at night, so `dueAt` brings the reminder forward to 20:00 on
  // the evening before.
  book(company, { title: "Corte", scheduleId: "salas", customerEmail, startTime, reminders: [{ minutesBefore: 180 }] });
  const counts: number[] = [];
  // The passes run at 19:00, 21:00 and 4:00: before it is due, after it, and at night, when
  // `remindCustomers` returns at once.
  for (const hours of [12, 10, 3]) {
    await remindCustomers(company, start - hours * 3_600_000);
    counts.push(mailsTo(store, customerEmail).length);
  }
  expect(counts).toEqual([0, 1, 1]);
});

it("reminds nobody at night who books for the next day only then", async () => {
  const company = new Context(store, { orgId: "loja" });
  const start = new Date(Date.now() + 6 * 86_400_000).setHours(8, 0, 0);
  const startTime = new Date(start).toISOString();
  const customerEmail = "lu@abre.example";
  book(company, { title: "Corte", scheduleId: "salas", customerEmail, startTime, reminders: [{ minutesBefore: 180 }] });
  const counts: number[] = [];
  // The passes run at 23:00, 4:00 and 7:00. The first two stop because it is night; at 7:00 the
  // reminder is overdue but the start is still ahead, so it goes out then.
  for (const hours of [9, 4, 1]) {
    await remindCustomers(company, start - hours * 3_600_000);
    counts.push(mailsTo(store, customerEmail).length);
  }
  expect(counts).toEqual([0, 0, 1]);
});

it("tells a customer once that his time was moved or cancelled by the company", async () => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  const stamp = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
  const customerEmail = "davi@abre.example";
  const { event } = book(company, { title: "Corte", scheduleId: "salas", customerEmail, startTime: stamp(90) });
  const subjects = () => mailsTo(store, customerEmail).map(({ subject }) => subject);
  const move = (hours: number) =>
    changeEvent(company, event!.id!, (stored) => ({ ...stored, startTime: stamp(hours), endTime: stamp(hours + 1) }));
  // Five minutes are just enough, since a change settles once its age is no longer below
  // `SETTLED`. The second round shows that the notice was ended and isn't sent again.
  const tell = async () => {
    for (let i = 0; i < 2; i++) {
      later(5);
      await tellChanges(company);
    }
    return subjects().length;
  };
  // A change within five minutes of the booking would count as a slip of the staff and be dropped
  // without a mail.
  later(20);
  // Two moves before the next pass make one mail, which names the last time.
  move(100);
  move(110);
  expect(await tell()).toBe(1);
  // The start is the same, so the customer has nothing to hear.
  changeEvent(company, event!.id!, (stored) => ({ ...stored, title: "Corte e barba" }));
  expect(await tell()).toBe(1);
  // The event has no `customerId`, so `insteadOf` looks for no replacement and the deletion is
  // told as a cancellation.
  deleteEvent(company, event!.id!);
  expect(await tell()).toBe(2);
  // Sorted, so that the check doesn't depend on the order in which `mailsTo` lists the mails.
  expect(subjects().toSorted()).toEqual([
    expect.stringContaining("foi cancelado"),
    expect.stringContaining("mudou para"),
  ]);
});

it("reminds once of several times that are due together, at the address that the customer has by now", async () => {
  const company = new Context(store, { orgId: "loja" });
  const people = company.records(PersonSchema);
  // Both versions use the contact id "1", so the update changes the address of one contact instead
  // of adding a second.
  const contacts = (email: string) => ({ name: "Eva", contacts: [{ id: "1", email }] });
  const { id: customerId = "" } = people.create(contacts("eva@velho.example"));
  const start = Date.now() + 192 * 3_600_000;
  const event = {
    title: "Unhas",
    scheduleId: "salas",
    customerId,
    customerEmail: "eva@velho.example",
    startTime: new Date(start).toISOString(),
    reminders: [{ minutesBefore: 1440 }, { minutesBefore: 180 }, { minutesBefore: 60 }],
  };
  book(company, event);
  people.update(customerId, { id: customerId, ...contacts("eva@novo.example") });
  // 50 minutes before the start all three reminders are due. `isFirst` notes each of them but
  // sends one message, so the pass a minute later finds nothing left.
  for (const minutes of [50, 49]) await remindCustomers(company, start - minutes * 60_000);
  expect(["eva@velho.example", "eva@novo.example"].map((address) => mailsTo(store, address).length)).toEqual([0, 1]);
  // An address typed only for this appointment, such as that of her office.
  book(company, { ...event, customerEmail: "sala@firma.example" }, { ignoreConflicts: true });
  // The reminders of the first booking are noted by now, so this pass concerns the second one
  // alone.
  await remindCustomers(company, start - 48 * 60_000);
  expect(mailsTo(store, "sala@firma.example")).toHaveLength(1);
});

it("says of no reminder that it went out while the customer has no address", async () => {
  const company = new Context(store, { orgId: "loja" });
  const start = Date.now() + 50 * 3_600_000;
  const { event } = book(company, {
    title: "Barba",
    scheduleId: "salas",
    startTime: new Date(start).toISOString(),
    reminders: [{ minutesBefore: 60 }],
  });
  // Without an address there is no channel and so no template; `tellCustomer` then returns before
  // it calls `isFirst`, which would note the reminder.
  await remindCustomers(company, start - 3_600_000);
  expect(withSentReminders(company, event!).reminders).toMatchObject([{ sent: false }]);
  changeEvent(company, event!.id!, (stored) => ({ ...stored, customerEmail: "caio@abre.example" }));
  // The start has not changed, so this is the same reminder, still open 50 minutes before the
  // appointment.
  await remindCustomers(company, start - 3_000_000);
  expect(mailsTo(store, "caio@abre.example")).toHaveLength(1);
});

it("tells the company once a day why customers get no reminder", async () => {
  const company = new Context(store, { orgId: "clinica" });
  company.records(OrgSchema, "").create({ name: "Clínica" }, "clinica");
  company.records(ScheduleSchema).create({ name: "Salas", active: true }, "clinica");
  // The notice about unsent messages is defined with this permission, so the group needs it for
  // Ana to find the notice in her inbox.
  const { id: groupId } = company
    .records(UserGroupSchema)
    .create({ name: "Recepção", permissions: { "agenda.evento.consulta": {} } });
  const { id: owner } = company
    .records(UserSchema, "")
    .create({ name: "Ana", username: "ana", orgs: { clinica: { groupId, status: "USER_STATUS_ACTIVE" } } });
  // Official WhatsApp sends approved texts alone, and there is none.
  company.records(IntegrationSchema).create({
    name: "WhatsApp",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    status: "INTEGRATION_STATUS_CONNECTED",
  });
  const start = Date.now() + 50 * 3_600_000;
  for (const customerName of ["Rui", "Lia"])
    book(company, {
      title: "Consulta",
      scheduleId: "clinica",
      customerName,
      customerPhone: "(31) 98888-7777",
      startTime: new Date(start).toISOString(),
      reminders: [{ minutesBefore: 60 }],
    });
  // Nothing is noted after a refusal, so each pass tries both customers again. The refusals share
  // one text and the clock stays on one day, so only the first, for Rui, is told.
  for (const minute of [0, 1, 2]) await remindCustomers(company, start - 3_600_000 + minute * 60_000);
  // An e-mail that leaves and is refused there reaches nobody either, which is told once for all his sessions.
  for (const hours of [2, 4]) {
    book(company, {
      title: "Consulta",
      scheduleId: "clinica",
      customerName: "Nei",
      customerEmail: "nei@recusa.example",
      startTime: new Date(start + hours * 3_600_000).toISOString(),
      reminders: [{ minutesBefore: 60 }],
    });
    // By now Rui's and Lia's appointments have begun and are skipped, so the pass concerns Nei
    // alone.
    await remindCustomers(company, start + (hours - 1) * 3_600_000);
    // `later` takes minutes, so the clock moves by 2 and then by 4 minutes here, although the loop
    // counts hours.
    later(hours);
    followUp(company);
  }
  // `toMatchObject` also compares the length of the list, so a second notice for Lia or for Nei's
  // other session would fail here.
  expect(inboxOf(company, owner!)).toMatchObject([
    { title: "O aviso de horário para Rui ainda não saiu", body: expect.stringContaining("aprovados pela Meta") },
    { title: "O aviso de horário para Nei não chegou" },
  ]);
});

it("tells whoever has lost his time to somebody else, and reminds the new customer; on again, it is reminded of anew", async () => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  const stamp = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
  company.records(ScheduleSchema).create({ name: "Barba", active: true }, "barba");
  const customer = (name: string) => ({ customerId: name, customerName: name, customerEmail: `${name}@abre.example` });
  // 43,200 minutes are 30 days and the start is 200 hours away, so the reminder is due from the
  // first pass on.
  const { event } = book(company, {
    ...{ title: "Barba", scheduleId: "barba", startTime: stamp(200), reminders: [{ minutesBefore: 43_200 }] },
    ...customer("nina"),
  });
  // Changes are told before reminders are sent, as in the job that runs each minute: a message
  // about a move notes the reminders that it makes needless.
  const minute = async () => {
    later(5);
    await tellChanges(company);
    await remindCustomers(company);
  };
  const told = (name: string) =>
    mailsTo(store, `${name}@abre.example`).map(({ subject }) => /cancelado|mudou/.exec(subject)?.[0] ?? "lembrete");
  const change = (more: EventJson) => changeEvent(company, event!.id!, (stored) => ({ ...stored, ...more }));
  await minute();
  change({ startTime: stamp(210), endTime: stamp(211) });
  // For Nina the event has ended, since it now belongs to another customer. She has no other
  // booking, so she hears of a cancellation and not of the move.
  change(customer("duda"));
  await minute();
  // Nina's reminder left in the pass before, so the expected order has the newer mail first.
  expect([told("nina"), told("duda")]).toEqual([["cancelado", "lembrete"], ["lembrete"]]);

  change({ status: "EVENT_STATUS_CANCELLED" });
  await minute();
  expect(() => change({ startTime: stamp(220), endTime: stamp(221) })).toThrow("já foi cancelado");
  // When the cancellation was told, `forgetSent` cleared the notes for this start, so Duda is
  // reminded again. The second pass shows that it happens once.
  change({ status: "EVENT_STATUS_CONFIRMED" });
  await minute();
  await minute();
  expect(told("duda")).toEqual(["lembrete", "cancelado", "lembrete"]);
});

it("a series that ends is told to whoever has one of its days, too, and its move is a reminder of the first one", async () => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  company.records(ScheduleSchema).create({ name: "Aulas", active: true }, "aulas");
  const stamp = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
  const customer = (name: string) => ({ customerId: name, customerName: name, customerEmail: `${name}@abre.example` });
  // The reminder of 48 hours is already due for the first day, 30 hours away, but no pass runs
  // before the move.
  const { event } = book(company, {
    ...{ title: "Aula", scheduleId: "aulas", startTime: stamp(30), recurrenceRule: "FREQ=WEEKLY;COUNT=3" },
    ...{ reminders: [{ minutesBefore: 2880 }], ...customer("olga") },
  });
  const told = (name: string) => mailsTo(store, `${name}@abre.example`).length;
  const minute = async () => {
    later(5);
    await tellChanges(company);
    await remindCustomers(company);
  };
  later(20);
  changeEvent(company, event!.id!, (stored) => ({ ...stored, startTime: stamp(32), endTime: stamp(33) }));
  await minute();
  // The message about the move notes the reminder of the first day, so `remindCustomers` adds none
  // in the same pass.
  expect(told("olga")).toBe(1);
  // `eventsBetween` lists the days of a series one by one, each with the `seriesId` of its record;
  // the second one is taken.
  const [, second] = eventsBetween(company, Date.now(), Date.now() + 30 * 86_400_000).filter(
    ({ seriesId }) => seriesId === event!.id,
  );
  // Gives this one day to Ivo. Olga loses it and is told so, which is her second mail.
  changeEvent(company, second!.id!, (stored) => ({ ...stored, ...customer("ivo") }));
  await minute();
  later(20);
  // The series is read again, because `event` still holds the start from before the move.
  cancelSeries(company, getEvent(company, event!.id!), "Professora doente");
  await minute();
  // Olga heard of the move, of the day given to Ivo and of the end of the series. Ivo heard only
  // that his day is off, since its reminder was not yet due.
  expect([told("olga"), told("ivo")]).toEqual([3, 1]);
});

it("says nothing of a twin that is deleted or a customer chosen by mistake, and calls what is booked anew a move", async () => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  const people = company.records(PersonSchema);
  const start = Date.now() + 20 * 3_600_000;
  const at = (hours: number) => new Date(start + hours * 3_600_000).toISOString();
  // Conflicts are ignored because the twins take the same time in the same schedule. A reminder of
  // 24 hours is due at once for them, 20 hours ahead, but not for the bookings from 50 hours on.
  const reserve = (customerId: string, hours: number) => {
    const event = { title: "Banho", scheduleId: "salas", customerId, startTime: at(hours) };
    return book(company, { ...event, reminders: [{ minutesBefore: 1440 }] }, { ignoreConflicts: true }).event!.id!;
  };
  const told = async () => {
    later(6);
    await tellChanges(company);
    await remindCustomers(company);
    return ["twin", "wrong", "anew"].map((id) =>
      mailsTo(store, `${id}@x.example`).map(({ subject }) => /cancelado|mudou/.exec(subject)?.[0] ?? "lembrete"),
    );
  };
  for (const id of ["twin", "wrong", "right", "anew"])
    people.create({ name: id, contacts: [{ email: `${id}@x.example` }] }, id);
  const twins = [reserve("twin", 0), reserve("twin", 0)];
  // The wrong customer is replaced at once and nobody has written to him yet, so `isSlip` ends the
  // notice in silence.
  const [slip, old] = [reserve("wrong", 30), reserve("anew", 40)];
  changeEvent(company, slip, (stored) => ({ ...stored, customerId: "right" }));
  expect(await told()).toEqual([["lembrete"], [], []]);
  // Makes the bookings older than five minutes, so that the deletions can't pass for slips.
  later(20);
  deleteEvent(company, twins[1]!);
  deleteEvent(company, old);
  // The new booking follows the deletion by two minutes, before the notice has settled, so
  // `insteadOf` still finds it in time.
  later(2);
  reserve("anew", 50);
  // The remaining twin has the same start, so there is nothing to tell. "anew" has the same
  // service at another time, which counts as a move.
  expect(await told()).toEqual([["lembrete"], [], ["mudou"]]);
});

it("tells whoever was booked minutes ago that this was cancelled, also if he has another service at the same time", async () => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  company.records(PersonSchema).create({ name: "Rita", contacts: [{ email: "rita@x.example" }] }, "rita");
  const startTime = new Date(Date.now() + 50 * 3_600_000).toISOString();
  const [hair] = ["Corte", "Unhas"].map((title) => {
    const event = { title, scheduleId: "salas", customerId: "rita", startTime };
    return book(company, event, { ignoreConflicts: true }).event!.id!;
  });
  // Four minutes are within the time for slips, but `isSlip` excludes an event that was cancelled
  // and not deleted.
  later(4);
  changeEvent(company, hair!, (stored) => ({ ...stored, status: "EVENT_STATUS_CANCELLED" }));
  later(6);
  await tellChanges(company);
  // "Unhas" is no replacement: it is another service at the same time, and it was booked four
  // minutes before the cancellation, not after it.
  expect(mailsTo(store, "rita@x.example").map(({ subject }) => subject)).toEqual([
    expect.stringContaining("cancelado"),
  ]);
});

it("reminds nobody of a time of which he has not heard yet", async () => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  const stamp = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
  const { event } = book(company, {
    ...{ title: "Corte", scheduleId: "salas", customerEmail: "teo@abre.example", startTime: stamp(90) },
    reminders: [{ minutesBefore: 1440 }],
  });
  later(20);
  changeEvent(company, event!.id!, (stored) => ({ ...stored, startTime: stamp(3), endTime: stamp(4) }));
  const told = async (minutes: number) => {
    later(minutes);
    await tellChanges(company);
    await remindCustomers(company);
    return mailsTo(store, "teo@abre.example").map(({ subject }) => subject);
  };
  // After one minute the change is still settling, which holds back both the news and the reminder
  // already due for the new start. After six, the news goes out and notes that reminder, so one
  // mail is left.
  expect([await told(1), await told(5)]).toEqual([[], [expect.stringContaining("mudou para")]]);
});

// `losesDays` looks 60 days ahead. Every second week drops the day a week after the first, and no
// rule leaves a single day, so both are told. 30 weeks reach beyond the 60 days, so nothing is
// lost. Six weeks leave at least four days, so only gaps before the last of them would count, and
// there are none.
it.each([
  ["FREQ=WEEKLY;INTERVAL=2", ["Aula (a cada 2 semanas) mudou"]],
  ["", ["Aula (só neste dia) mudou"]],
  ["FREQ=WEEKLY;COUNT=30", []],
  ["FREQ=WEEKLY;COUNT=6", []],
])("tells whoever comes each week that some of the days are off: %s", async (recurrenceRule, expected) => {
  const company = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
  // The length of the rule differs in each row (22, 0, 20 and 19), which gives each its own
  // address.
  const customerEmail = `rhythm${recurrenceRule.length}@abre.example`;
  const startTime = new Date(Date.now() + 30 * 3_600_000).toISOString();
  const own = { title: "Aula", scheduleId: "salas", customerEmail, startTime, recurrenceRule: "FREQ=WEEKLY" };
  const { event } = book(company, own, { ignoreConflicts: true });
  later(20);
  changeEvent(company, event!.id!, (stored) => ({ ...stored, recurrenceRule }), { ignoreConflicts: true });
  // Past the five minutes of settling, so a row without a mail shows that there was nothing to
  // tell, not that it was too early.
  later(6);
  await tellChanges(company);
  const texts = mailsTo(store, customerEmail).map(({ text }) => text);
  expect(texts).toEqual(expected.map((text) => expect.stringContaining(text)));
});
