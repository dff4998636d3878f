/*
 * Drives the upkeep pass through whole scenarios: customers write through receive, operators act
 * through the service's calls, and a fake clock moves minute by minute. The setup builds one
 * company with three operators and one channel for each test, and replaces the check for open
 * consoles and the realtime sending with state kept here. Tests then read the stored
 * conversations, the recorded events or the pushes. Time stands still unless pass or a test moves
 * it, so a deadline is reached only by an explicit step.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { inboxOf, saveDevice } from "../../core/notifications.ts";
import { publicWeb } from "../../core/publicWeb.ts";
import * as realtime from "../../core/realtime.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { runAlarms } from "./alarms.ts";
import { receiveCall } from "./calls/calls.ts";
import { casesOf, messagesOf } from "./cases.ts";
import { configOf } from "./config.ts";
import { callerOf } from "./contacts.ts";
import { newCase, receive } from "./inbound.ts";
import { consoles } from "./presence.ts";
import { lookAfter } from "./upkeep.rules.ts";

const MINUTE = 60_000;
let companies: TestCompanies;
let system: Context;
/**
 * Users whose console counts as open. The replaced consoles.isOpen reads this set, so it must be
 * emptied after each test or presence would leak into the next.
 */
const online = new Set<string>();
let told: { address: string; event: string; data: Record<string, unknown> }[] = [];

beforeEach(async () => {
  // Only Date is faked, so real timers such as the 50 ms wait further down still run. The start is
  // noon in São Paulo on a Tuesday.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-12-22T15:00:00Z") });
  consoles.isOpen = (_, userId) => online.has(userId);
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  system = new Context(companies.store, { orgId: "loja" });
  for (const id of ["camila", "bruno", "diego"]) {
    companies.system.users.create(
      {
        name: id,
        email: `${id}@x.example`,
        username: id,
        defaultOrgId: "loja",
        orgs: { loja: memberOf("loja", "admin") },
      },
      id,
    );
    // The operator's id differs from the user's: channels list "op-camila", while assignments and
    // rings carry "camila".
    system.records(OperatorSchema).create({ userId: id, name: id }, `op-${id}`);
  }
  system
    .records(SupportChannelSchema)
    .create({ name: "Balcão", type: "CHANNEL_WHATSAPP", operatorIds: ["op-camila"] }, "zap");
  told = [];
  // Records each event instead of sending it, which lets calledToHelp look up afterwards who was
  // rung.
  vi.spyOn(realtime, "publish").mockImplementation(
    (address, event, data) =>
      void told.push({ address: String(address), event, data: data as Record<string, unknown> }),
  );
});
afterEach(() => {
  online.clear();
  companies.close();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Goes one minute at a time, running alarms and then upkeep after each step, as one big jump would
 * give a single pass. So pass(10) gives ten chances to ring someone twice.
 */
const pass = (minutes: number) => {
  for (let minute = 0; minute < minutes; minute++) {
    vi.setSystemTime(Date.now() + MINUTE);
    runAlarms(companies.store);
    lookAfter(system);
  }
};
const call = (who: string, path: string, body: object = {}, verb: "POST" | "PUT" = "POST") =>
  companies.call(companies.as(who, "loja"), verb, `/supportcenter/${path}`, body);
/**
 * The paths name the settings to change in snake case, while the config object uses camel case;
 * both must name the same setting.
 */
const settle = (config: object, ...paths: string[]) =>
  call("camila", "config", { config, updateMask: { paths } }, "PUT");
/**
 * Opens the console first and then reports the operator as available, since a person counts as
 * present here through both.
 */
const present = async (...ids: string[]) => {
  for (const id of ids) {
    online.add(id);
    await call(id, "operators/presence", { available: true, screenId: "s" });
  }
};
/**
 * The same address continues the customer's open conversation, so a second customer needs another
 * address. Returns the conversation's id.
 */
const write = (content: string, address = "31991110001") =>
  receive(system, { channelId: "zap", address, name: "Rita", content }).case!.id!;
/**
 * Turns the address of each rescue ring back into the user's id that it contains. Repeated calls
 * stay in the list, so its length shows whether someone was called twice.
 */
const calledToHelp = () =>
  told
    .filter(({ event, data }) => event === "case_ring" && data.rescue === true)
    .map(({ address }) => ["camila", "bruno", "diego"].find((id) => address.includes(id)));

it("calls the others to help once a customer has waited too long, and again only after an answer", async () => {
  await settle({ rescueMinutes: 5 }, "rescue_minutes");
  const id = write("Oi");
  await call("camila", `cases/${id}/assign`, { operatorId: "camila" });
  await present("camila", "bruno", "diego");
  // Four minutes are below the limit of five. The ten that follow pass it and go well beyond, yet
  // bruno and diego appear once each, and camila, who holds the conversation, not at all.
  pass(4);
  expect(calledToHelp()).toEqual([]);
  pass(10);
  expect(calledToHelp().sort()).toEqual(["bruno", "diego"]);
  expect(casesOf(system).get(id).rescuing).toBe(true);
  await call("bruno", `cases/${id}/join`);
  expect(casesOf(system).get(id)).toMatchObject({ operatorId: "camila", participantIds: ["camila", "bruno"] });
  await call("bruno", `cases/${id}/messages`, { content: "Já vejo" });
  expect(casesOf(system).get(id).rescuing ?? false).toBe(false);
  // Nobody waits during these ten minutes, so they add no call. The new message starts another
  // wait, and seven minutes exceed the limit again.
  pass(10);
  write("E então?");
  pass(7);
  // Two calls from the first round plus one now: camila and bruno are both in the conversation
  // already, which leaves diego.
  expect(calledToHelp()).toHaveLength(3);
});

it("gives whoever waits for a colleague who has left to the others, and leaves him the rest", async () => {
  const [waiting, answered] = [write("Oi"), write("Oi", "31991110002")];
  for (const id of [waiting, answered]) await call("bruno", `cases/${id}/assign`, { operatorId: "bruno" });
  await call("bruno", `cases/${answered}/messages`, { content: "Bom dia!" });
  await present("camila");
  pass(2);
  // Bruno has no console open here, but absence alone does not take the conversation from him;
  // only his leaving the company does, below.
  expect(casesOf(system).get(waiting).operatorId).toBe("bruno");
  const bruno = companies.system.users.get("bruno");
  const left = { ...bruno.orgs!.loja, status: "USER_STATUS_INACTIVE" as const };
  companies.system.users.update("bruno", { ...bruno, orgs: { loja: left } });
  pass(1);
  expect(casesOf(system).get(waiting)).toMatchObject({ status: "CASE_STATUS_WAITING", ringOperatorId: "camila" });
  expect(casesOf(system).get(answered).operatorId).toBe("bruno");
  // The answered conversation stayed with bruno while the customer owed the reply. This message
  // makes the customer wait, so the next pass takes it away from him.
  write("E o preço?", "31991110002");
  pass(1);
  expect(casesOf(system).get(answered).operatorId ?? "").toBe("");
});

it("closes what the customer leaves unanswered, without a word to him, and never what waits for us", async () => {
  await settle(
    { autoCloseTimeoutMinutes: 60, csat: true, resolvedNotice: true },
    "auto_close_timeout_minutes",
    "csat",
    "resolved_notice",
  );
  const [silent, waiting, late] = [write("Oi"), write("Oi", "31991110002"), write("Oi", "31991110003")];
  for (const id of [silent, late]) await call("camila", `cases/${id}/messages`, { content: "Bom dia!" });
  // The silent customer reaches 50 + 30 = 80 minutes without replying, beyond the limit of 60. The
  // late one writes at minute 50 and from then on waits for the team, so the same 80 minutes do
  // not close that conversation.
  pass(50);
  write("Obrigada", "31991110003");
  // Counts only messages that are not system lines. An equal count after the closing shows that
  // neither the survey nor the notice, both switched on above, was sent.
  const words = messagesOf(system).count({ match: { isSystem: false } });
  pass(30);
  expect([silent, waiting, late].map((id) => casesOf(system).get(id).status)).toEqual([
    "CASE_STATUS_CLOSED",
    "CASE_STATUS_WAITING",
    "CASE_STATUS_IN_SERVICE",
  ]);
  expect(messagesOf(system).count({ match: { isSystem: false } })).toBe(words);
  // Who answers late goes on with whoever had asked him; spam is over.
  expect(write("Voltei")).toBe(silent);
  expect(casesOf(system).get(silent)).toMatchObject({ status: "CASE_STATUS_IN_SERVICE", operatorId: "camila" });
  await call("camila", `cases/${silent}/close`, { spam: true });
  expect(write("Promoção")).not.toBe(silent);
});

it("reaches the telephone of who has no console open, once for what waits", async () => {
  const push = vi.spyOn(publicWeb, "post").mockResolvedValue({ status: 201, text: "" });
  saveDevice(companies.store, {
    userId: "bruno",
    endpoint: "https://push.example.net/1",
    p256dh: "BCVxsr7N_eNgVRqvHtD0zTZsEc6-VV-JvLexhqUzORcxaOzi6-AYWXvTBHm4bjyPjs7Vd8pZGH6SRpkNtoIAiw4",
    auth: "BTBZMqHH6r4Tts7J_aSIgg",
  } as never);
  await present("camila");
  const id = write("Nota fiscal");
  await call("camila", `cases/${id}/assign`, { operatorId: "camila" });
  // Bruno has a registered device but no open console, so this ring must reach him as a push and
  // leave an entry in his inbox.
  await call("camila", `cases/${id}/transfer`, { targetOperatorId: "bruno" });
  await vi.waitFor(() => expect(push).toHaveBeenCalledTimes(1));
  expect(inboxOf(system, "bruno")).toMatchObject([
    { title: "Atendimento chamando você", actionUrl: expect.stringMatching(/^\/atendimentos\/\d+$/) },
  ]);
  await call("bruno", `cases/${id}/accept-ring`);
  // Two messages in a row belong to one wait and bring one push, which makes two in all with the
  // transfer's.
  write("Alô?");
  write("Alguém aí?");
  await vi.waitFor(() => expect(push).toHaveBeenCalledTimes(2));
  // At an open console it rings there.
  await present("bruno");
  await call("bruno", `cases/${id}/messages`, { content: "Oi!" });
  write("Enfim");
  // Gives a wrongly sent push real time to show up before the count is checked.
  await new Promise((done) => setTimeout(done, 50));
  expect(push).toHaveBeenCalledTimes(2);
});

it("rings for whoever comes in the morning: the longest wait first, one at a time, and not for him again at once", async () => {
  const hours = { days: [1, 2, 3, 4, 5].map((weekday) => ({ weekday, active: true, start: "0800", end: "1800" })) };
  await settle({ businessHours: hours }, "business_hours");
  // Leaves out the operatorIds of the setup, which named only op-camila, because this test expects
  // rings at bruno.
  system.records(SupportChannelSchema).update("zap", { name: "Balcão", type: "CHANNEL_WHATSAPP" });
  vi.setSystemTime(Date.parse("2026-12-22T23:00:00-03:00"));
  const ids = [write("Oi"), write("Olá", "31991110002"), write("Boa noite", "31991110003")];
  const rung = () => ids.map((id) => casesOf(system).get(id).ringOperatorId ?? "");
  await present("bruno");
  // At 23:02 bruno is present, but the business hours ended at 18:00, so nothing rings.
  pass(2);
  expect(rung()).toEqual(["", "", ""]);
  vi.setSystemTime(Date.parse("2026-12-23T08:00:00-03:00"));
  pass(1);
  expect(rung()).toEqual(["bruno", "", ""]);
  await call("bruno", `cases/${ids[0]}/accept-ring`);
  pass(1);
  expect(rung()).toEqual(["", "bruno", ""]);
  // He lets it ring: the next one has its turn.
  pass(1);
  expect(rung()).toEqual(["", "", "bruno"]);
  await call("bruno", `cases/${ids[2]}/accept-ring`);
  // The second conversation still waits, but bruno let it ring once and is not rung again in these
  // ten minutes. It rings as soon as camila is there.
  pass(10);
  expect(rung()).toEqual(["", "", ""]);
  await present("camila");
  pass(1);
  expect(rung()).toEqual(["", "camila", ""]);
});

it("forgets nobody who has called in vain, though a colleague has closed his conversation while it rang", async () => {
  const { id = "" } = system.transaction(() => newCase(system, callerOf(system, "31991110005"), undefined));
  const ringUp = () => receiveCall(system, casesOf(system).get(id), { kind: "phone", number: "31991110005" });
  ringUp();
  await present("bruno");
  pass(1);
  expect(casesOf(system).get(id).ringOperatorId).toBe("bruno");
  await call("bruno", `cases/${id}/accept-ring`);
  // The second call comes while bruno has the conversation, and camila closes it before the next
  // pass. The caller must end up in service with one unread entry, not in a closed conversation.
  ringUp();
  await call("camila", `cases/${id}/close`);
  pass(1);
  expect(casesOf(system).get(id)).toMatchObject({ status: "CASE_STATUS_IN_SERVICE", unreadCount: 1 });
});

it("keeps the hours of each weekday that another page has changed meanwhile", async () => {
  const week = (...active: number[]) => ({
    timeZone: "America/Sao_Paulo",
    days: [0, 1, 2, 3, 4, 5, 6].map((weekday) => ({
      weekday,
      active: active.includes(weekday),
      start: "0800",
      end: "1800",
    })),
  });
  // Sends the whole week along with the week this page had seen, in which no day was active. Only
  // the days that differ between the two count as this page's change.
  const save = (...active: number[]) =>
    call(
      "camila",
      "config",
      {
        config: { businessHours: week(...active) },
        updateMask: { paths: ["business_hours"] },
        seen: { businessHours: week() },
      },
      "PUT",
    );
  await settle({ businessHours: week() }, "business_hours");
  await save(1);
  // This page still shows Monday as inactive, but it saw it so too, so the Monday saved just
  // before survives and both days end up active.
  await save(6);
  expect(configOf(system).businessHours).toEqual(week(1, 6));
});
