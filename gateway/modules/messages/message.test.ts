/*
 * Tests the messages through the routes and the sending queue, against a real store in a temporary
 * folder and a clock the tests set by hand. Each test gets a new shop with three accounts and the
 * user Ana, whose context `call` uses for its requests. Time moves only through `later` or
 * `vi.setSystemTime`, and waiting messages advance only when something follows up, such as a
 * listing. What reached a customer is read from the outbox with `mailsTo`.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  MessageSchema,
  type ListResponseJson,
  type MessageJson,
  type SendResponseJson,
} from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import { setSubscription } from "../privacy/shared/subscriptions.ts";
import "../marketing/campaign.rules.ts";
import { formatPhone } from "../../../src/core/format/text.ts";
import { clearQueue, followUp, lookAgain, sendInTurn } from "./shared/sending.ts";
import "./message.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-messages-"));
const stores: Store[] = [];
/**
 * Loaded after the static imports above, whose modules register their rules as they run.
 */
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;

beforeEach(() => {
  // Only the date is faked. Real timers and promises keep running, so awaiting a route does not
  // hang.
  vi.useFakeTimers({ toFake: ["Date"] });
  // The count of stores so far names the next one: "0", "1" and so on, so no test finds what
  // another left behind.
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  // A context without a user sets up the shop before Ana exists.
  const system = new Context(store, { orgId: "loja" });
  system.records(OrgSchema, "").create({ name: "Loja da Ana" }, "loja");
  for (const [id, channel, status] of [
    ["zap", "CHANNEL_WHATSAPP", "CONNECTED"],
    ["velho", "CHANNEL_WHATSAPP", "ERROR"],
    ["sms", "CHANNEL_SMS", "CONNECTED"],
  ] as const) {
    // One account that works, one that is offline and one of another channel. There is none for
    // Telegram, which a case below relies on.
    system.records(IntegrationSchema).create({ name: id, channel, status: `INTEGRATION_STATUS_${status}` }, id);
  }
  ana = new Context(store, { orgId: "loja", user: system.users.create({ name: "Ana" }, "ana") });
});
afterEach(() => vi.useRealTimers());
// Stores are closed first, so that none still holds files in the folder when it is removed.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Finds the route by verb and path as a request would, and runs it as Ana. It reads `ana` at each
 * call, so a test can replace the context halfway.
 */
async function call<T = JsonObject>(verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, ana)) as T;
}
/**
 * Listing also follows up, so after `later` it both moves the messages on and shows the result.
 */
const list = async (request = {}) => (await call<ListResponseJson>("POST", "/messages/list", request)).messageList!;
/**
 * Moves the clock and nothing else; a message due in the meantime leaves at the next follow-up.
 * Fractions work: 0.5 is thirty seconds.
 */
const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);

// Both entries in `to` are the same number in different spellings, so just one message may come
// out of it.
it("accepts a message, shows it in the outbox, and brings it to its recipient as time goes by", async () => {
  const { messages, status } = await call<SendResponseJson>("POST", "/messages/send/whatsapp", {
    to: ["31988887777", "+55 (31) 98888-7777"],
    content: "Chegou o queijo",
    integrationId: "zap",
  });
  expect([status, (await list())[0].status]).toEqual(["STATUS_PENDING", "STATUS_PENDING"]);
  // The outbox has the message at once, while its status is still pending.
  expect(mailsTo(ana.store, "(31) 98888-7777")).toMatchObject([{ channel: "WhatsApp", text: "Chegou o queijo" }]);
  later(60);
  const [message, ...others] = await list();
  expect(others).toEqual([]);
  expect(message).toMatchObject({
    id: messages![0].id,
    creatorName: "Ana",
    integrationName: "zap",
    priority: "PRIORITY_MEDIUM",
  });
  // After an hour it may or may not have been read, so both states are accepted.
  expect(["STATUS_DELIVERED", "STATUS_READ"]).toContain(message.status);
  const times = message.trackingEvents!.map(({ occurredAt }) => occurredAt!);
  // ISO times sort as text in the order of time, so comparing with a sorted copy is enough.
  expect(times).toEqual(times.toSorted());
});

// The number has ten digits, a landline. Sending is accepted, and the failure shows only a minute
// later, with its reason in the tracking events.
it("tells why a message did not arrive", async () => {
  await call("POST", "/messages/send/sms", { to: ["3133334444"], content: "Chegou" });
  later(1);
  expect(await list()).toMatchObject([
    { status: "STATUS_FAILED", trackingEvents: [{ detail: "Número não recebe SMS." }] },
  ]);
});

// The first number receives text messages, the second is a landline that fails.
it("sends a stored message once, and again only when it came back", async () => {
  const stored = { channel: "CHANNEL_SMS", content: "Chegou" } as const;
  const [good, bad] = ["31988887777", "3133334444"].map(
    (number) => ana.records(MessageSchema).create({ ...stored, participantIds: [number] }).id!,
  );
  // The good id is given twice on purpose and must still leave once.
  await call("POST", "/messages/send", { messageIds: [good, good, bad] });
  later(1);
  await expect(call("POST", "/messages/send", { messageIds: [good] })).rejects.toThrow("já foi enviada");
  await call("POST", "/messages/send", { messageIds: [bad] });
  // The landline counts two because the outbox keeps each attempt, the failed one included.
  expect(
    [mailsTo(ana.store, "(31) 98888-7777"), mailsTo(ana.store, "(31) 3333-4444")].map(({ length }) => length),
  ).toEqual([1, 2]);
});

// Each row holds the name of the case, the end of the path, the body, and a piece of the reason
// expected.
it.each([
  ["without a recipient", "whatsapp", { to: [], content: "a" }, "destinatário"],
  ["without a text", "whatsapp", { to: ["31988887777"], content: " " }, "Escreva"],
  [
    "through an account that is offline",
    "whatsapp",
    { to: ["31988887777"], content: "a", integrationId: "velho" },
    "desconectada",
  ],
  [
    "through an account of another channel",
    "whatsapp",
    { to: ["31988887777"], content: "a", integrationId: "sms" },
    "não envia WhatsApp",
  ],
  ["on a channel without an account", "telegram", { chatId: "1", content: "a" }, "Nenhuma conta"],
  [
    "with files, which would be lost",
    "whatsapp",
    { to: ["31988887777"], content: "a", attachments: [{ name: "a.pdf" }] },
    "anexos",
  ],
  ["as a deal", "sms", { to: ["31988887777"], content: "a", type: "MESSAGE_TYPE_DEAL" }, "CRM"],
])("sends nothing %s", async (_, channel, body, reason) => {
  await expect(call("POST", `/messages/send/${channel}`, body)).rejects.toThrow(reason);
  // A refused call must also leave no message in the register.
  expect(await list()).toEqual([]);
});

// Three notices and a deal with two to a page: the deal must neither appear nor take a place on a
// page.
it("lists page by page, without the deals that share the record", async () => {
  const records = ana.records(MessageSchema);
  records.create({ type: "MESSAGE_TYPE_DEAL", title: "Venda" });
  for (const title of ["a", "b", "c"]) records.create({ type: "MESSAGE_TYPE_NOTICE", title });
  const first = await call<ListResponseJson>("POST", "/messages/list", { pageSize: 2 });
  const second = await call<ListResponseJson>("POST", "/messages/list", {
    pageSize: 2,
    pageToken: first.nextPageToken,
  });
  // Sorted, because the test is about which messages come, not in which order.
  expect([...first.messageList!, ...second.messageList!].map(({ title }) => title).toSorted()).toEqual(["a", "b", "c"]);
  expect(second.nextPageToken).toBe("");
});

it("shows deals to those alone who may see them, and changes none", async () => {
  const records = ana.records(MessageSchema);
  const { id } = records.create({ type: "MESSAGE_TYPE_DEAL", title: "Venda" });
  // Without the right, neither asking by type nor by id brings the deal out.
  expect([...(await list({ type: "MESSAGE_TYPE_DEAL" })), ...(await list({ ids: [id] }))]).toEqual([]);
  await expect(call("GET", `/messages/${id}`)).rejects.toThrow("não encontrado");
  // Grants reading of deals and nothing more.
  const seller = ana.records(UserGroupSchema).create({ name: "Vendas", permissions: { "crm.deal.consulta": {} } });
  ana.users.update("ana", { ...ana.user, orgs: { loja: { groupId: seller.id } } });
  // A new context is built so that it carries the user with the new group.
  ana = new Context(ana.store, { orgId: "loja", user: ana.users.get("ana") });
  expect(await list({ type: "MESSAGE_TYPE_DEAL" })).toHaveLength(1);
  expect((await call<{ message: MessageJson }>("GET", `/messages/${id}`)).message.title).toBe("Venda");
  // Seeing a deal does not allow changing it through messages: update, delete and a new note are
  // all refused.
  await expect(call("PUT", "/messages", { id, message: { title: "a" } })).rejects.toThrow("oportunidade");
  await expect(call("DELETE", `/messages/${id}`)).rejects.toThrow("oportunidade");
  await expect(call("POST", `/messages/${id}/interactions`, { interaction: { content: "a" } })).rejects.toThrow(
    "oportunidade",
  );
});

// The author sent by the caller is ignored, and the blanks around the text are cut off.
it("keeps who wrote an interaction, whatever the caller says", async () => {
  const { id } = ana.records(MessageSchema).create({ title: "a" });
  await call("POST", `/messages/${id}/interactions`, {
    interaction: { content: " ligar amanhã ", authorName: "Chefe" },
  });
  await expect(call("POST", `/messages/${id}/interactions`, { interaction: { content: " " } })).rejects.toThrow(
    "Escreva",
  );
  expect((await call<{ message: MessageJson }>("GET", `/messages/${id}`)).message.interactions).toMatchObject([
    { content: "ligar amanhã", authorName: "Ana" },
  ]);
});

// Of five contacts one remains. The two spellings of Bia's address are the same and the later
// entry wins; Caio left the mailings, Davi is unsubscribed, and the last contact has no e-mail.
it("sends a campaign once to each address, and to nobody who left the mailings", async () => {
  const contacts = [
    { name: "Bia <3", email: "bia@x.example", status: "active" },
    { name: "Bia de novo", email: "BIA@x.example", status: "active" },
    { name: "Caio", email: "caio@x.example", status: "active" },
    { name: "Davi", email: "davi@x.example", status: "unsubscribed" },
    { name: "Sem e-mail", phone: "31988887777", status: "active" },
  ];
  // Kept apart from the contact list, where Caio still counts as active, so the campaign must look
  // at both.
  setSubscription({ company: ana, email: "caio@x.example" }, false);
  const segment = ana.records(SegmentSchema).create({ name: "Todos", kind: "list", contacts });
  const creative = ana
    .records(CreativeSchema)
    .create({ name: "Oferta", htmlContent: "<p>Oi, {{nome}} de {{cidade}}</p>" });
  const campaign = {
    name: "Oferta",
    channel: "email",
    segmentId: segment.id,
    creativeId: creative.id,
    subject: "Para {{nome}}",
    integrationId: "system_smtp",
  };
  const { id } = (await call<{ campaign: CampaignJson }>("POST", "/marketing/campaigns", { campaign })).campaign;
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  // The creative asks for a city that no contact has; the gap stays empty instead of showing the
  // placeholder.
  expect(await list()).toMatchObject([
    {
      participantIds: ["BIA@x.example"],
      type: "MESSAGE_TYPE_CAMPAIGN",
      title: "Para Bia de novo",
      content: "<p>Oi, Bia de novo de </p>",
    },
  ]);
  // Each mailing carries a way to leave it.
  expect(mailsTo(ana.store, "BIA@x.example")[0].action?.path).toMatch(/^\/descadastro/);
  await expect(call("POST", `/marketing/campaigns/${id}/dispatch`)).rejects.toThrow("já foi enviada");
});

// The first message leaves at once and the second waits for its turn, which leaves time to delete
// it.
it("what is deleted before its turn does not leave", async () => {
  const to = ["31988886661", "31988886662"];
  const [, second] = sendInTurn(
    ana,
    to.map((phone) => ({ channel: "CHANNEL_WHATSAPP", participantIds: [phone], content: "Oi", integrationId: "zap" })),
  );
  await call("DELETE", `/messages/${second!.id}`);
  later(60);
  // Follows up after an hour, long enough for the second to have left had it still been waiting.
  followUp(ana);
  expect(to.map((phone) => mailsTo(ana.store, formatPhone(phone)).length)).toEqual([1, 0]);
});

// Three messages a day, thirty seconds apart. Five of a mailing are queued first and the link to
// pay last, yet it is among the three of the first day; the other three follow the next day.
it("a link to pay doesn't wait for days behind a mailing, which keeps to its pace", () => {
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  ana.records(IntegrationSchema).update("zap", {
    ...ana.records(IntegrationSchema).get("zap"),
    providerInfo: { configWhatsapp: { dailySendLimit: 3, sendDelayMinSeconds: 30, sendDelayMaxSeconds: 30 } },
  });
  const to = (phone: string, type: MessageJson["type"]): MessageJson => ({
    type,
    channel: "CHANNEL_WHATSAPP",
    participantIds: [phone],
    content: "Oi",
    integrationId: "zap",
  });
  const phones = [1, 2, 3, 4, 5, 6].map((last) => `3198888666${last}`);
  const [charged, ...others] = phones;
  // The comma runs the follow-up first and then gives the phones that have mail.
  const reached = () => (followUp(ana), phones.filter((phone) => mailsTo(ana.store, formatPhone(phone)).length));
  sendInTurn(
    ana,
    others.map((phone) => to(phone, "MESSAGE_TYPE_CAMPAIGN")),
  );
  sendInTurn(ana, [to(charged!, "MESSAGE_TYPE_NOTICE")]);
  later(60);
  expect(reached()).toHaveLength(3);
  expect(reached()).toContain(charged);
  vi.setSystemTime(new Date("2026-05-05T15:00:00Z"));
  expect(reached()).toHaveLength(6);
});

// One message a minute. One of the mailing leaves at 12:00, then three hours pass without a
// follow-up. What was missed must not leave all at once afterwards.
it("links to pay keep to the pace as well after the gateway was off, and go before the mailing that waits", () => {
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  ana.records(IntegrationSchema).update("zap", {
    ...ana.records(IntegrationSchema).get("zap"),
    providerInfo: { configWhatsapp: { dailySendLimit: 50, sendDelayMinSeconds: 60, sendDelayMaxSeconds: 60 } },
  });
  const sendTo = (phones: readonly string[], type: MessageJson["type"]) => {
    const rest = { type, channel: "CHANNEL_WHATSAPP", content: "Oi", integrationId: "zap" } as const;
    sendInTurn(
      ana,
      phones.map((phone) => ({ ...rest, participantIds: [phone] })),
    );
  };
  // Makes fourteen numbers for the mailing and five for the links, which differ in their seventh
  // digit.
  const [many, charged] = [14, 5].map((count, part) =>
    Array.from({ length: count }, (_, index) => `319888${part + 4}${index + 1000}`),
  );
  // Does not follow up, unlike its counterparts in other tests, so counting cannot send anything
  // by itself.
  const reached = (phones: readonly string[]) =>
    phones.filter((phone) => mailsTo(ana.store, formatPhone(phone)).length).length;
  sendTo(many!, "MESSAGE_TYPE_CAMPAIGN");
  later(180);
  sendTo(charged!, "MESSAGE_TYPE_NOTICE");
  expect([reached(many!), reached(charged!)]).toEqual([1, 1]);
  // The first round finds no new minute gone by. The next four send the remaining links, and the
  // sixth returns to the mailing: two of it and five links in the end.
  for (let minute = 0; minute < 6; minute++) {
    followUp(ana);
    later(1);
  }
  expect([reached(many!), reached(charged!)]).toEqual([2, 5]);
});

// With a limit of one, one message leaves. Raised to four the same day, it lets three more go, as
// the first one counts; the fifth waits for the next day.
it("a pace that somebody changes also holds for what is waiting", () => {
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  const pace = (dailySendLimit: number) =>
    ana.records(IntegrationSchema).update("zap", {
      ...ana.records(IntegrationSchema).get("zap"),
      providerInfo: { configWhatsapp: { dailySendLimit, sendDelayMinSeconds: 30, sendDelayMaxSeconds: 30 } },
    });
  const phones = [1, 2, 3, 4, 5].map((last) => `3198888555${last}`);
  const left = () => (followUp(ana), phones.filter((phone) => mailsTo(ana.store, formatPhone(phone)).length).length);
  pace(1);
  sendInTurn(
    ana,
    phones.map((phone) => ({
      channel: "CHANNEL_WHATSAPP",
      participantIds: [phone],
      content: "Oi",
      integrationId: "zap",
    })),
  );
  later(60);
  expect(left()).toBe(1);
  pace(4);
  later(60);
  expect(left()).toBe(4);
  vi.setSystemTime(new Date("2026-05-05T12:00:00Z"));
  expect(left()).toBe(5);
});

// Three a day at thirty seconds: one leaves at once, the second after half a minute, the third
// within the hour.
it("sends bulk messages at the account's pace, and stops those that still wait", async () => {
  ana.records(IntegrationSchema).update("zap", {
    ...ana.records(IntegrationSchema).get("zap"),
    providerInfo: { configWhatsapp: { dailySendLimit: 3, sendDelayMinSeconds: 30, sendDelayMaxSeconds: 30 } },
  });
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  const phones = ["31988887771", "31988887772", "31988887773", "31988887774", "31988887775"];
  const messages = phones.map((phone): MessageJson => ({
    channel: "CHANNEL_WHATSAPP",
    participantIds: [phone],
    content: "Oi",
    integrationId: "zap",
  }));
  sendInTurn(ana, messages);
  const left = () => {
    followUp(ana);
    return phones.filter((phone) => mailsTo(ana.store, formatPhone(phone)).length).length;
  };
  expect(left()).toBe(1);
  later(0.5);
  expect(left()).toBe(2);
  later(60);
  expect(left()).toBe(3);
  // The limit of the day is reached; one that was paid meanwhile does not leave the next morning.
  lookAgain((_context, { participantIds: [to] = [] }) => (to === phones[3] ? "Já foi pago." : undefined));
  vi.setSystemTime(new Date("2026-05-05T11:00:00Z"));
  expect(left()).toBe(3);
  sendInTurn(ana, messages.slice(0, 2));
  // Three are stopped: the fifth of the first batch and the two just added. The fourth is no
  // longer among them, since it was dropped as paid. A second call finds nothing left.
  expect([clearQueue(ana), clearQueue(ana)]).toEqual([3, 0]);
  later(24 * 60);
  // A day later nothing more has left, so the stopped messages did not just wait for a new limit.
  expect(left()).toBe(3);
  const details = ana
    .records(MessageSchema)
    .list()
    .flatMap(({ status, trackingEvents = [] }) =>
      status === "STATUS_FAILED" ? trackingEvents.flatMap(({ detail }) => detail ?? []) : [],
    );
  // Both reasons must be kept with the failed messages: the one from the check before leaving, and
  // who stopped the queue.
  expect(details).toEqual(expect.arrayContaining(["Já foi pago.", "Envio parado por Ana."]));
});
