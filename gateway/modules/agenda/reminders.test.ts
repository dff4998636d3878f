import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import "../messages/messageTemplate.rules.ts";
import { remindCustomers } from "./reminders.rules.ts";
import { book, changeEvent } from "./shared/bookings.ts";
import { withSentReminders } from "./shared/reminders.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-reminders-"));
const store = new Store(folder);
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

it("reminds a customer once, and again after a move", async () => {
  const company = new Context(store, { orgId: "loja" });
  company.records(OrgSchema, "").create({ name: "Loja" }, "loja");
  company.records(ScheduleSchema).create({ name: "Salas", active: true }, "salas");
  const start = Date.now() + 2 * 3_600_000;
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
  await remindCustomers(company, start - 3_600_000);
  await remindCustomers(company, start - 3_500_000);
  expect(sent()).toBe(1);
  expect(mailsTo(store, "bia@abre.example")[0].text).toContain("Corte");
  changeEvent(company, event!.id!, (stored) => ({
    ...stored,
    startTime: stamp(start + 86_400_000),
    endTime: stamp(start + 90_000_000),
  }));
  await remindCustomers(company, start + 86_400_000 - 3_600_000);
  expect(sent()).toBe(2);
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
  await remindCustomers(company, start - 3_600_000);
  expect(withSentReminders(company, event!).reminders).toMatchObject([{ sent: false }]);
  changeEvent(company, event!.id!, (stored) => ({ ...stored, customerEmail: "caio@abre.example" }));
  await remindCustomers(company, start - 3_000_000);
  expect(mailsTo(store, "caio@abre.example")).toHaveLength(1);
});
