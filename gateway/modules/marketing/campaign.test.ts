/*
 * Exercises marketing campaigns from list and creative to delivery, clicks and unsubscribing, by
 * running the gateway's route handlers in process against a new store for each test. Tests build
 * their data with `make`, act through `call`, and check both what the campaign reports and what
 * `mailsTo` finds for an address. The clock is faked, so a test moves the time itself and then
 * reads the campaign or runs `startDue` to see what came of it. `ana` and the store behind her are
 * replaced before each test, while the temporary folder holding the stores is shared and removed
 * at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import type { IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import {
  CampaignSchema,
  type CampaignJson,
  type CampaignPreviewJson,
  type ListSendsResponseJson,
} from "#schema/marketing/campaign/campaign_pb.js";
import { FolderSchema } from "#schema/folder/folder_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import {
  SegmentSchema,
  type ContactJson,
  type CriterionJson,
  type SegmentJson,
} from "#schema/marketing/segment/segment_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { formatPhone } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { findPage } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import "../messages/clicks.rules.ts";
import { readerOf, setSubscription } from "../privacy/shared/subscriptions.ts";
import "./campaign.rules.ts";
import { startDue } from "./dispatch.ts";
import "./names.rules.ts";
import "./segment.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-marketing-"));
const stores: Store[] = [];
/**
 * The static imports above are evaluated before this line runs, so the rules files, imported for
 * their side effects, are in place before routes are looked up here.
 */
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;

beforeEach(() => {
  // Faking just `Date` leaves promises and `setTimeout` real. Work that yields between turns can
  // therefore still finish while a test decides what day it is.
  vi.useFakeTimers({ toFake: ["Date"] });
  // The number of stores opened so far names the subfolder: 0 for the first test, 1 for the
  // second. Because the push comes afterwards, no two tests share data.
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  // This context carries no user and serves to lay the foundations. The tests act through `ana`,
  // an active member of the administrator group created below, so the group has to exist under the
  // id her user refers to.
  const system = new Context(store, { orgId: "loja" });
  system.records(OrgSchema, "").create({ name: "Loja da Ana", status: "STATUS_ACTIVE" }, "loja");
  system.records(UserGroupSchema).create({ name: "Donos", administrator: true }, "donos");
  // Two messages a day, thirty seconds apart. With equal bounds the delay is fixed, which lets
  // tests state exact totals: one message at dispatch, the second within the next minute, the
  // third not before another day.
  const pace = { configWhatsapp: { dailySendLimit: 2, sendDelayMinSeconds: 30, sendDelayMaxSeconds: 30 } };
  system
    .records(IntegrationSchema)
    .create(
      { name: "zap", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED", providerInfo: pace },
      "zap",
    );
  const orgs = { loja: { groupId: "donos", status: "USER_STATUS_ACTIVE" } } as const;
  ana = new Context(store, { orgId: "loja", user: system.users.create({ name: "Ana", orgs }, "ana") });
});
afterEach(() => vi.useRealTimers());
// Stores stay open until all tests are done and are closed before their folder is deleted, since
// removing files that are still open fails on some platforms.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Looks up the handler and runs it directly, without an HTTP server, so a refusal reaches the test
 * as a rejected promise. `ana` is read at the time of the call and belongs to the running test.
 * The cast to `T` is unchecked, and an unknown path fails at the destructuring.
 */
async function call<T = JsonObject>(verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, ana)) as T;
}
/**
 * Moves the clock on from the time already set, so steps add up. It triggers nothing by itself:
 * tests follow it with a read, a dispatch or `startDue`.
 */
const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);
const read = async (id = "") => (await call<{ campaign: CampaignJson }>("GET", `/marketing/campaigns/${id}`)).campaign;
const sends = async (campaignId = "", request = {}) =>
  (await call<ListSendsResponseJson>("POST", "/marketing/campaigns/sends/list", { campaignId, ...request }))
    .campaignSendList!;

/**
 * Stores the list and the creative directly but creates the campaign through its route, so the
 * route's own checks apply to it. The default link is written with `&amp;`, as HTML demands,
 * whereas reports are expected to show the plain `&`.
 */
async function make(
  contacts: ContactJson[],
  changes: CampaignJson = {},
  htmlContent = '<p>Oi, {{nome}}</p><a href="https://loja.example/natal?a=1&amp;b=2">Veja</a>',
) {
  const segment = ana.records(SegmentSchema).create({ name: "Natal", kind: "list", contacts });
  const creative = ana
    .records(CreativeSchema)
    .create({ name: "Oferta", templateType: "email", htmlContent, textContent: "Oi, {{nome}}" });
  // `changes` is spread last and wins over every default. Passing `creativeId`, for instance,
  // makes two campaigns share one message, and the creative made just above is then left aside.
  const campaign = {
    name: "Natal",
    channel: "email",
    segmentId: segment.id,
    creativeId: creative.id,
    subject: "Natal",
    integrationId: "system_smtp",
    trackOpens: true,
    ...changes,
  };
  return (await call<{ campaign: CampaignJson }>("POST", "/marketing/campaigns", { campaign })).campaign;
}
/**
 * The name doubles as the contact's id, which is how tests can address a contact as "d" in a
 * preview or "b" in an update mask.
 */
const mail = (name: string, email: string): ContactJson => ({ id: name, name, email, status: "active" });

/**
 * Five of the eight can be written to: e2 repeats e's address in another case, f has no address
 * and g has unsubscribed. The domains decide what becomes of a mail in these tests: recusa
 * bounces, quieto is merely delivered, abre opens and clica clicks.
 */
const eight = [
  mail("a", "a@recusa.example"),
  mail("b", "b@quieto.example"),
  mail("c", "c@abre.example"),
  mail("d", "d@abre.example"),
  mail("e", "e@clica.example"),
  mail("e2", "E@clica.example"),
  mail("f", ""),
  { ...mail("g", "g@abre.example"), status: "unsubscribed" },
];

// The first campaign goes to c and a, the second to c and d with the same creative, then a clone
// of the first to c and a again. c is passed over twice, while a gets a second mail because the
// first one bounced, hence 1, 1 and 2.
it("reaches whoever stands in three lists once with the same message, and who refused it again by a clone", async () => {
  const [first, second, other] = [
    mail("c", "c@abre.example"),
    mail("d", "d@abre.example"),
    mail("a", "a@recusa.example"),
  ];
  const one = await make([first, other]);
  const two = await make([first, second], { creativeId: one.creativeId });
  const send = (id = "") => call("POST", `/marketing/campaigns/${id}/dispatch`);
  await send(one.id);
  // Time passes and the campaign is read, so that the bounce can be on record before the clone is
  // sent.
  later(1);
  await read(one.id);
  const creatives = ana.records(CreativeSchema);
  // Renaming the creative leaves its content alone, so the second campaign still counts as the
  // same message for c.
  creatives.update(one.creativeId!, { ...creatives.get(one.creativeId!), name: "Oferta de Natal" });
  await send(two.id);
  const { campaign: clone } = await call<{ campaign: CampaignJson }>("POST", "/marketing/campaigns/clone", {
    id: one.id,
  });
  await send(clone.id);
  const count = ({ email = "" }: ContactJson) => mailsTo(ana.store, email).length;
  expect([first, second, other].map(count)).toEqual([1, 1, 2]);
  // Repeats are held back for a limited time: three days later another clone does reach c, whose
  // count rises to 2.
  later(3 * 24 * 60);
  const { campaign: next } = await call<{ campaign: CampaignJson }>("POST", "/marketing/campaigns/clone", {
    id: one.id,
  });
  await send(next.id);
  expect(count(first)).toBe(2);
});

it("counts what became of five mails to eight contacts", async () => {
  const { id } = await make(eight);
  const sent = (await call<{ campaign: CampaignJson }>("POST", `/marketing/campaigns/${id}/dispatch`)).campaign;
  expect(sent).toMatchObject({
    status: "CAMPAIGN_STATUS_COMPLETED",
    totalRecipients: 5,
    totalSent: 5,
    dispatchMode: "manual",
  });
  // Of five mails a bounces, leaving 4 delivered. c and d open theirs, and e, who clicks, counts
  // as having opened too, which makes 3 opened and 1 clicked.
  later(1);
  expect(await read(id)).toMatchObject({
    totalOpened: 3,
    totalClicked: 1,
    totalBounced: 1,
    totalDelivered: 4,
    clickedLinks: [{ url: "https://loja.example/natal?a=1&b=2", recipients: 1, clicks: 1 }],
  });
  // `slice(21)` cuts off the prefix `CAMPAIGN_SEND_STATUS_`. Each send has one status, the
  // furthest it got, so e appears as CLICKED and not among the two OPENED.
  expect((await sends(id)).map(({ status }) => status?.slice(21)).toSorted()).toEqual([
    "BOUNCED",
    "CLICKED",
    "DELIVERED",
    "OPENED",
    "OPENED",
  ]);
  // A lower bound at the epoch lets through any click time whatever, so the single result shows
  // that sends without a click are left out instead of being treated as time zero.
  expect(await sends(id, { clickedAtGte: "1970-01-01T00:00:00Z" })).toHaveLength(1);
});

/**
 * Strips scheme and host and hands the rest to the page handler with a minimal request, as if the
 * link had been opened. An address that is already relative passes unchanged.
 */
const follow = (address: string) =>
  findPage("/ir")!(ana.store, { url: address.replace(/^https?:\/\/[^/]+/, ""), headers: {} } as IncomingMessage);

it("writes in the chosen name, and says where answers go", async () => {
  const names = { senderName: "Paula da Serra", senderEmail: "paula@serra.example" };
  const { id } = await make([mail("d", "d@quieto.example")], names);
  await call("POST", `/marketing/campaigns/${id}/simulate`, { destination: "eu@serra.example" });
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  // The trial goes to an address outside the list and must look like the real mail. Matching
  // against an array of one also proves that each address got exactly one message.
  for (const to of ["eu@serra.example", "d@quieto.example"])
    expect(mailsTo(ana.store, to)).toMatchObject([{ from: names.senderName, replyTo: names.senderEmail }]);
});

// The mail contact is on the quiet domain, so its one opening can come only from following the
// link. By SMS a click adds no opening. `to` is the phone as the outbox files it, formatted, not
// the bare digits stored on the contact.
it.each([
  { channel: "email", contact: mail("b", "b@quieto.example"), to: "b@quieto.example", opened: 1 },
  {
    channel: "sms",
    contact: { id: "s", name: "s", phone: "31988887777", status: "active" },
    to: "(31) 98888-7777",
    opened: 0,
  },
])("counts who follows a link by $channel, which leads nowhere else", async ({ channel, contact, to, opened }) => {
  ana
    .records(IntegrationSchema)
    .create({ name: "sms", channel: "CHANNEL_SMS", status: "INTEGRATION_STATUS_CONNECTED" }, "sms");
  // Spreading `false` adds nothing, so the mail case keeps the default account and only the SMS
  // case names the one created above.
  const { id, creativeId } = await make([contact], { channel, ...(channel === "sms" && { integrationId: "sms" }) });
  const creative = ana.records(CreativeSchema).get(creativeId!);
  // The full stop ends the sentence and is no part of the link. The SMS case would show it in the
  // target and in `clickedLinks` if the address were cut out too greedily.
  ana
    .records(CreativeSchema)
    .update(creativeId!, { ...creative, textContent: "Veja https://loja.example/natal?a=1&b=2." });
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  const { html, text } = mailsTo(ana.store, to)[0]!;
  // An SMS has no HTML part, so the link is then taken from its text. If nothing matches,
  // `address` becomes empty and the comparisons below fail.
  const [address = ""] = /https?:\/\/[^\s"]+\/ir\?l=[\w-]+/.exec(html ?? text) ?? [];
  const target = `https://loja.example/natal?a=1&b=2&utm_source=orbiva&utm_medium=${channel}&utm_campaign=Natal&campaign_id=${id}`;
  // The same person follows the link twice: one recipient has clicked, with two click events. The
  // target is the original address plus the campaign's tracking parameters.
  expect([follow(address).location, follow(address).location]).toEqual([target, target]);
  expect(await read(id)).toMatchObject({
    totalClicked: 1,
    totalClickEvents: 2,
    clickedLinks: [{ url: "https://loja.example/natal?a=1&b=2", recipients: 1, clicks: 2 }],
  });
  expect((await read(id)).totalOpened).toBe(opened);
  // The status must still say clicked after time has gone by and the sends are read again.
  later(1);
  expect(await sends(id)).toMatchObject([{ status: "CAMPAIGN_SEND_STATUS_CLICKED" }]);
  // A shortened token, one with its last four characters replaced, a plain address in place of a
  // token, and no token at all: none of them yields a redirect.
  for (const other of [address.slice(0, -3), `${address.slice(0, -4)}AAAA`, "/ir?l=https://outro.example", "/ir"])
    expect(follow(other).location).toBeUndefined();
});

it("sends once, whatever is pressed twice or saved by an old page", async () => {
  const draft = await make([mail("c", "c@abre.example")]);
  // Turns both outcomes into text, so that `Promise.all` does not reject at the refused press and
  // the pair can be compared. Sorting is needed because either press may win, and capital E sorts
  // before lowercase s.
  const press = () =>
    call("POST", `/marketing/campaigns/${draft.id}/dispatch`).then(
      () => "sent",
      (error: Error) => error.message,
    );
  expect((await Promise.all([press(), press()])).toSorted()).toEqual(["Esta campanha já foi enviada.", "sent"]);
  // `draft` is the campaign as it was before sending, like a page left open. Changing the subject
  // is refused, while a new name is accepted below without the stale status and totals overwriting
  // COMPLETED and 1.
  await expect(
    call("PUT", "/marketing/campaigns", { id: draft.id, campaign: { ...draft, subject: "Outro" } }),
  ).rejects.toThrow("só o nome e a pasta");
  await call("PUT", "/marketing/campaigns", { id: draft.id, campaign: { ...draft, name: "Natal 2026" } });
  expect(await read(draft.id)).toMatchObject({ name: "Natal 2026", status: "CAMPAIGN_STATUS_COMPLETED", totalSent: 1 });
  expect(await press()).toContain("já foi enviada");
  expect(mailsTo(ana.store, "c@abre.example")).toHaveLength(1);
});

it("keeps out who left by the link, though an old page saves him as active, until somebody takes him in again", async () => {
  const { id, segmentId } = await make(
    [mail("c", "c@abre.example"), mail("d", "d@abre.example")],
    {},
    '<p>Oi</p><a href="#" data-link="unsubscribe">cancele aqui</a>',
  );
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  const { html = "", action } = mailsTo(ana.store, "c@abre.example")[0]!;
  expect(action).toBeUndefined();
  const token = /token=([\w-]+)"/.exec(html)![1]!;
  // The reader leaves twice, first without and then with a reason. It stays one unsubscription,
  // and the later reason is kept.
  setSubscription(readerOf(ana.store, token), false);
  setSubscription(readerOf(ana.store, token), false, "Muitos e-mails");
  expect(await read(id)).toMatchObject({
    totalUnsubscribed: 1,
    unsubscribeReasons: [{ reason: "Muitos e-mails", count: 1 }],
  });
  expect(await sends(id, { status: "CAMPAIGN_SEND_STATUS_UNSUBSCRIBED" })).toMatchObject([
    { recipient: "c@abre.example", unsubscribeReason: "Muitos e-mails" },
  ]);
  // Saves the whole list without an update mask, so the incoming contact replaces nothing less
  // than the stored one. This is what a page opened before the reader left would send.
  const save = async (contact: ContactJson) =>
    (
      await call<{ segment: SegmentJson }>("PUT", "/marketing/segments", {
        id: segmentId,
        segment: { name: "Natal", kind: "list", contacts: [contact, mail("d", "d@abre.example")] },
      })
    ).segment;
  // The old page's "active" does not undo the leaving. `contactCount` covers just those who can be
  // written to, so it is 1 although both contacts remain in the list.
  expect(await save(mail("c", "c@abre.example"))).toMatchObject({
    contactCount: 1,
    contacts: [{ status: "unsubscribed" }, {}],
  });
  // With the clock standing still, the new `subscribedAt` would equal the moment of leaving. A
  // minute later it is clearly the more recent decision, and both contacts count again.
  later(1);
  expect(await save({ ...mail("c", "c@abre.example"), subscribedAt: new Date().toISOString() })).toMatchObject({
    contactCount: 2,
  });
});

it("takes back who has left by mistake, in every list, and leaves out whom the staff took off", async () => {
  // The same person stands in two lists: in the first with a capital letter in her address, in the
  // other taken off by the staff. The first checks that case does not matter, the second that her
  // own return does not undo the staff's decision.
  const staff = { ...mail("q", "paula@abre.example"), status: "unsubscribed", unsubscribedAt: "2026-01-01T12:00:00Z" };
  const { id } = await make([mail("p", "Paula@abre.example"), mail("d", "d@abre.example")]);
  const other = ana.records(SegmentSchema).create({ name: "Equipe", kind: "list", contacts: [staff] });
  const paula = { company: ana, email: "paula@abre.example" };
  const segment = ana.records(SegmentSchema).list({ match: { name: "Natal" } })[0]!;
  // Sends the complete list, as read before she left, but the mask names just the description.
  // Saving in between leaving and returning must not turn her own absence into a lasting mark.
  const save = (list: SegmentJson, paths: string[]) =>
    call("PUT", "/marketing/segments", {
      id: list.id,
      segment: { ...list, description: "Nova" },
      updateMask: { paths },
    });
  setSubscription(paula, false);
  await save(segment, ["description"]);
  later(1);
  setSubscription(paula, false, "Muitos e-mails");
  await save(other, ["description"]);
  setSubscription(paula, true);
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  expect(await read(id)).toMatchObject({ totalSent: 2 });
  expect(ana.records(SegmentSchema).get(other.id!).contacts).toMatchObject([{ status: "unsubscribed" }]);
});

// Both saves start from the same snapshot, and the mask names the contacts each person touched. A
// named contact missing from the request is removed; an unnamed one stays as stored, whatever the
// request says about it.
it("keeps what two people do to one list at the same time", async () => {
  const { segmentId: id = "" } = await make([
    mail("a", "a@x.example"),
    mail("b", "b@x.example"),
    mail("c", "c@x.example"),
    { name: "d", email: "D@x.example", status: "active" },
  ]);
  const read = async () => (await call<{ segment: SegmentJson }>("GET", `/marketing/segments/${id}`)).segment;
  const opened = await read();
  const save = (contacts: ContactJson[], ...ids: string[]) =>
    call("PUT", "/marketing/segments", {
      id,
      segment: { ...opened, contacts },
      updateMask: { paths: ids.map((one) => `contacts[${one}]`) },
    });
  const [a, b, c, d] = opened.contacts!;
  // The first save drops b and adds e. The second still carries b from its old copy, but does not
  // name it, so b stays away. d has no id and is named by its address in lowercase. Ana, c, e and
  // f remain.
  await save([a!, c!, d!, mail("e", "e@x.example")], "b", "e");
  await save([{ ...a!, name: "Ana" }, b!, c!, mail("f", "f@x.example")], "a", "d@x.example", "f");
  expect(await read()).toMatchObject({
    contactCount: 4,
    contacts: [{ name: "Ana" }, { name: "c" }, { name: "e" }, { name: "f" }],
  });
});

it("goes on the next day where the account has reached its limit, and can be stopped", async () => {
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  const phones = ["31988887771", "31988887772", "31988887773", "31988887774"].map((phone): ContactJson => ({
    id: phone,
    name: phone,
    phone,
    status: "active",
  }));
  const { id } = await make(phones, { channel: "whatsapp", integrationId: "zap" });
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_SENDING", totalSent: 1 });
  later(1);
  expect(await read(id)).toMatchObject({
    status: "CAMPAIGN_STATUS_PAUSED",
    totalSent: 2,
    errorMessage: expect.stringContaining("limite do dia"),
  });
  // A new day lifts the limit and the third message is out, but the fourth still has its thirty
  // seconds to wait. That leaves one message for the cancel to stop.
  vi.setSystemTime(new Date("2026-05-05T11:00:20Z"));
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_SENDING", totalSent: 3 });
  const { campaign } = await call<{ campaign: CampaignJson }>("POST", `/marketing/campaigns/${id}/cancel`);
  // Stopping completes the campaign and books the unsent message as failed: 3 sent and 1 failed
  // make up the 4 contacts. A day later nothing more may have gone out.
  expect(campaign).toMatchObject({
    status: "CAMPAIGN_STATUS_COMPLETED",
    totalSent: 3,
    totalFailed: 1,
    errorMessage: "Envio parado por Ana: 1 mensagem não saiu.",
  });
  later(60 * 24);
  expect(await read(id)).toMatchObject({ totalSent: 3 });
});

it("waits for an account that is offline, says so, and tells of no message that it has arrived before it left", async () => {
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  const accounts = ana.records(IntegrationSchema);
  const pace = { configWhatsapp: { dailySendLimit: 5, sendDelayMinSeconds: 5, sendDelayMaxSeconds: 5 } };
  // Five a day at five seconds apart, so that the lost connection, not the limit, is what first
  // holds the campaign up.
  accounts.update("zap", { ...accounts.get("zap"), providerInfo: pace });
  const contacts = [1, 2, 3, 4, 5, 6].map((number): ContactJson => ({
    id: `c${number}`,
    phone: `3198888777${number}`,
    status: "active",
  }));
  const { id } = await make(contacts, { channel: "whatsapp", integrationId: "zap" });
  const states = async () => (await sends(id)).map(({ status }) => status!.slice(21));
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  accounts.update("zap", { ...accounts.get("zap"), status: "INTEGRATION_STATUS_DISCONNECTED" });
  const offline = { status: "CAMPAIGN_STATUS_PAUSED", errorMessage: expect.stringContaining("desconectada") };
  expect(await read(id)).toMatchObject(offline);
  // Half an hour is far longer than all the delays together, yet the five unsent messages must
  // stay PENDING: their planned times have passed, but nothing has left. Waiting for the account
  // is no failure either.
  later(30);
  expect(await read(id)).toMatchObject({ ...offline, totalSent: 1, totalFailed: 0 });
  expect((await states()).filter((state) => state === "PENDING")).toHaveLength(5);
  accounts.update("zap", { ...accounts.get("zap"), status: "INTEGRATION_STATUS_CONNECTED" });
  // Once reconnected, four more messages go out and join the one sent before the break, which
  // fills the limit of five. The sixth has to wait for the next day, when the pause message
  // disappears too.
  for (let step = 0; step < 5; step++) {
    later(1);
    await read(id);
  }
  expect(await read(id)).toMatchObject({
    status: "CAMPAIGN_STATUS_PAUSED",
    totalSent: 5,
    errorMessage: expect.stringContaining("limite do dia"),
  });
  vi.setSystemTime(new Date("2026-05-05T12:00:00Z"));
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_COMPLETED", totalSent: 6 });
  expect((await read(id)).errorMessage).toBeFalsy();
  later(60);
  expect(await states()).not.toContain("PENDING");
});

it("writes to nobody who has left: not on the next day, and not because his address stands in the list twice", async () => {
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  const contact = (number: number, more: ContactJson = {}): ContactJson => ({
    id: `c${number}`,
    name: `c${number}`,
    phone: `3198888777${number}`,
    email: `c${number}@x.example`,
    status: "active",
    ...more,
  });
  // The second entry has another id and is marked active, but shares phone and mail with the one
  // who left. Neither may be written to, so 5 of the 7 entries are recipients.
  const gone = contact(6, { status: "unsubscribed", unsubscribedAt: "2026-01-01T12:00:00Z" });
  const contacts = [1, 2, 3, 4, 5].map((number) => contact(number));
  const list = [...contacts, gone, { ...gone, id: "again", status: "active" }];
  const { id, segmentId = "" } = await make(list, { channel: "whatsapp", integrationId: "zap" });
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  later(1);
  expect(await read(id)).toMatchObject({ totalRecipients: 5, totalSent: 2 });
  // c3 leaves by mail address although this campaign writes to phones, and c4 is taken off by the
  // staff. Both happen after the first day's two messages, when the recipients had already been
  // settled.
  setSubscription({ company: ana, email: "c3@x.example" }, false);
  await call("PUT", "/marketing/segments", {
    id: segmentId,
    segment: {
      name: "Natal",
      kind: "list",
      contacts: list.map((one) => (one.id === "c4" ? { ...one, status: "unsubscribed" } : one)),
    },
  });
  for (let day = 0; day < 3; day++) {
    later(24 * 60);
    await read(id);
  }
  // c1 and c2 went out on the first day and c5 later. The two who left in the meantime count as
  // failed, so 3 and 2 still add up to the 5 recipients.
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_COMPLETED", totalSent: 3, totalFailed: 2 });
  expect(contacts.map(({ phone }) => mailsTo(ana.store, formatPhone(phone)).length)).toEqual([1, 1, 0, 0, 1]);
});

it("sends what was planned when its time has come, once, and says why where it cannot", async () => {
  const at = new Date(Date.now() + 3_600_000).toISOString();
  const good = await make([mail("c", "c@abre.example")], { scheduledAt: at });
  const empty = await make([mail("c", "")], { scheduledAt: at });
  // Scheduling accepts the list without a mail address as well. What is wrong with it comes out
  // when its time arrives.
  for (const { id } of [good, empty]) await call("POST", `/marketing/campaigns/${id}/schedule`);
  await startDue(ana.store);
  expect(await read(good.id)).toMatchObject({ status: "CAMPAIGN_STATUS_SCHEDULED" });
  const yesterday = { scheduledAt: new Date(Date.now() - 86_400_000).toISOString() };
  await expect(
    call("PUT", "/marketing/campaigns", { id: good.id, campaign: yesterday, updateMask: { paths: ["scheduledAt"] } }),
  ).rejects.toThrow("já passou");
  // The second `startDue` checks that a campaign already started is not started again. Nobody is
  // waiting for an answer at this point, so the reason for the failure is kept on the campaign
  // itself.
  later(24 * 60);
  await startDue(ana.store);
  await startDue(ana.store);
  expect(await read(good.id)).toMatchObject({
    status: "CAMPAIGN_STATUS_COMPLETED",
    dispatchMode: "scheduled",
    totalSent: 1,
  });
  expect(await read(empty.id)).toMatchObject({
    status: "CAMPAIGN_STATUS_FAILED",
    errorMessage: "Nenhum contato desta lista tem e-mail.",
  });
});

it("sends thousands in turns, though the creative is thrown away, and leaves out who leaves meanwhile", async () => {
  const { id, creativeId } = await make(
    Array.from({ length: 1501 }, (_, index) => mail(String(index), `n${index}@quieto.example`)),
  );
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  // The last of the 1501 leaves right after dispatch, before his turn, and drops out of
  // `totalRecipients` too. Deleting the creative must not matter, as the rest of the messages
  // still need its content.
  setSubscription({ company: ana, email: "n1500@quieto.example" }, false);
  await call("DELETE", `/marketing/creatives/${creativeId}`);
  await vi.waitFor(
    async () =>
      expect(await read(id)).toMatchObject({
        status: "CAMPAIGN_STATUS_COMPLETED",
        totalSent: 1500,
        totalRecipients: 1500,
      }),
    { interval: 100 },
  );
  const addresses = new Set<string>();
  // Fifteen pages of 100. Collecting the addresses in a set proves that no page repeats or skips
  // anyone, since a duplicate would leave fewer than 1500.
  for (let skip = 0; skip < 1500; skip += 100)
    for (const { recipient } of await sends(id, { filter: { limit: 100, skip } })) addresses.add(recipient!);
  expect(addresses.size).toBe(1500);
  expect(addresses).not.toContain("n1500@quieto.example");
});

it.each([
  [{ kind: "segment", criteria: [] }, "não tem critérios"],
  [{ kind: "list", contacts: [] }, "não tem contatos"],
  [{ kind: "list", contacts: [{ ...mail("a", "a@x.example"), status: "unsubscribed" }] }, "se descadastraram"],
  [{ kind: "list", contacts: [mail("a", "")] }, "Nenhum contato desta lista tem e-mail."],
] as [SegmentJson, string][])("says why there is nobody to write to: %#", async (segment, reason) => {
  const { id, segmentId = "" } = await make([]);
  // `make` needs a list to create the campaign, so each case is put in afterwards. The audience
  // route returns the reason as data, whereas dispatch rejects with it.
  ana.records(SegmentSchema).update(segmentId, { name: "Natal", ...segment });
  expect(await call("POST", "/marketing/campaigns/audience", { segmentId, channel: "email" })).toMatchObject({
    refusal: expect.stringContaining(reason),
  });
  await expect(call("POST", `/marketing/campaigns/${id}/dispatch`)).rejects.toThrow(reason);
});

it("shows a contact his message, and which variables stay empty", async () => {
  const { id } = await make(eight, {}, '<p>{{nome}} de {{cidade}} {{nmoe}}</p><img alt="" src="/api/filemanager/7">');
  const preview = await call<CampaignPreviewJson>("POST", `/marketing/campaigns/${id}/preview`, { contactId: "d" });
  expect(preview).toMatchObject({
    selectedContact: { id: "d" },
    totalRecipients: 5,
    totalLeftOut: 3,
    missingVariables: ["cidade", "nmoe"],
    renderedHtml: expect.stringMatching(/^<p>d de {2}<\/p><img alt="" src="https?:\/\/[^/"]+\/api\/filemanager\/7">$/),
  });
});

it("finds people by what criteria say: alternatives, operators, and one sale that meets them all", async () => {
  const people = ana.records(PersonSchema);
  const add = (id: string, city: string, limiteCredito: number) =>
    people.create({ name: id, status: "PERSON_STATUS_ACTIVE", address: [{ city }], cliente: { limiteCredito } }, id);
  add("ana", "Tiradentes", 100);
  add("bia", "Ouro Preto", 900);
  add("caio", "Mariana", 900);
  // The sale's `turma` follows from comparing the day as text: "2026-01-01" sorts before "2026-04"
  // and gives Verão, "2026-05-01" gives Outono.
  const sell = (id: string, valorTotal: number, day: string, situacao = "FECHADO") =>
    ana.records(PedidoSchema).create({
      ...{ tipo: "ped", situacao, valorTotal, pessoa: { id, nome: id }, dataHoraFechamento: `${day}T12:00:00Z` },
      customFields: { turma: day < "2026-04" ? "Verão" : "Outono" },
    });
  vi.setSystemTime(new Date("2026-05-04T12:00:00Z"));
  sell("ana", 500, "2026-05-01");
  sell("bia", 500, "2026-01-01");
  sell("bia", 10, "2026-05-01");
  sell("caio", 500, "2026-01-01");
  sell("caio", 800, "2026-05-01", "CANCELADO");
  const found = async (...criteria: CriterionJson[]) =>
    (await call<{ contacts: ContactJson[] }>("POST", "/marketing/segments/count", { criteria })).contacts
      .map(({ id }) => id)
      .toSorted();
  const credit: CriterionJson = { field: "cliente.limiteCredito", operator: "GTE", value: "500", fieldType: "FLOAT" };
  const city = (value: string, filterOperator?: string): CriterionJson => ({
    field: "address[*].city",
    operator: "CONTAINS",
    value,
    filterOperator,
  });
  const large: CriterionJson = {
    module: "pedido",
    field: "valorTotal",
    operator: "GTE",
    value: "100",
    fieldType: "FLOAT",
  };
  const recent: CriterionJson = {
    module: "pedido",
    field: "dataHoraFechamento",
    operator: "GTE",
    value: "2026-04-01",
    fieldType: "DATE",
  };
  // No criteria, or just a blank value, finds nobody. Read as "no restriction", it would select
  // every person in the store.
  expect(await found()).toEqual([]);
  expect(await found({ field: "name", value: " " })).toEqual([]);
  expect(await found(credit)).toEqual(["bia", "caio"]);
  // OR ties a criterion to the one before it: credit and (ouro or tira) leaves bia. Read from left
  // to right as (credit and ouro) or tira, it would let in ana, whose credit is 100.
  expect(await found(credit, city("ouro"), city("tira", "OR"))).toEqual(["bia"]);
  // One and the same sale must be both large and recent. bia has a large one in January and a
  // small one in May, and caio's large sale in May was cancelled, so neither qualifies.
  expect(await found(large, recent)).toEqual(["ana"]);
  const course: CriterionJson = { module: "pedido", field: "customFields.turma", operator: "EQUALS", value: "Outono" };
  expect(await found(course)).toEqual(["ana", "bia"]);
  expect(await found(large, course)).toEqual(["ana"]);
  // From 1 January to 4 May are 123 days. This asks whether some sale is older than 90 days, so
  // bia matches in spite of her sale in May. `semComprarHa` below goes by the latest purchase and
  // leaves her out.
  expect(
    await found({ module: "pedido", field: "diasDesde(dataHoraFechamento)", operator: "GT", value: "90" }),
  ).toEqual(["bia", "caio"]);
  // Dora has paid for a whole year.
  add("dora", "Betim", 0);
  const contract = { recurrenceDueDate: "2027-01-01T03:00:00Z", status: "CONTRACT_STATUS_ACTIVE" } as const;
  // `sell` also stores an ordinary sale in January, which alone would make dora someone who has
  // not bought for 123 days. The contract, due in 2027, is what keeps her out of the next result.
  ana.records(PedidoSchema).create({ ...sell("dora", 500, "2026-01-01"), tipo: "TIPO_CONTRACT", contract, id: "" });
  expect(await found({ module: "pedido", field: "semComprarHa", operator: "GT", value: "90" })).toEqual(["caio"]);
  expect(await found(city("tira"), { ...recent, filterOperator: "OR" })).toEqual(["ana", "bia"]);
});

it("sends no empty messages where the text was written for another channel", async () => {
  const contact = { id: "s", name: "s", phone: "31988887777", status: "active" };
  const { id, creativeId } = await make([contact], {
    channel: "whatsapp",
    integrationId: "zap",
    scheduledAt: new Date(Date.now() + 60_000).toISOString(),
  });
  // The creative still has its HTML, but WhatsApp needs the text. The planned time given above
  // rules out a missing date as the reason why scheduling is refused.
  ana.records(CreativeSchema).update(creativeId!, { ...ana.records(CreativeSchema).get(creativeId!), textContent: "" });
  for (const [step, request] of [
    ["dispatch", {}],
    ["schedule", {}],
    ["simulate", { destination: "31988887777" }],
  ] as const) {
    await expect(call("POST", `/marketing/campaigns/${id}/${step}`, request)).rejects.toThrow(
      "não tem mensagem para este canal",
    );
  }
  expect(await sends(id)).toEqual([]);
});

it("schedules again nothing that has ended", async () => {
  // The planned time still lies ahead after the dispatch, so the refusal must come from the
  // campaign having been sent.
  const { id } = await make([mail("c", "c@abre.example")], {
    scheduledAt: new Date(Date.now() + 60_000).toISOString(),
  });
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  await expect(call("POST", `/marketing/campaigns/${id}/schedule`)).rejects.toThrow("já foi enviada");
  expect(ana.records(CampaignSchema).get(id!).status).toBe("CAMPAIGN_STATUS_COMPLETED");
});

it("fills variables in links, also where their values have signs of their own", async () => {
  const link = "https://loja.example/cupom?para={{ nome }}&b=2";
  const people = [mail("João & Ana", "ja@quieto.example"), mail("Bia", "bia@quieto.example")];
  const { id } = await make(people, {}, `<a href="${link}">Veja</a>`);
  const { renderedHtml } = await call<CampaignPreviewJson>("POST", `/marketing/campaigns/${id}/preview`);
  // The value is encoded as it is filled in: the name's own `&` becomes `%26`, otherwise it would
  // start a new parameter. The link's real separators appear as `&amp;` because they stand in
  // HTML.
  const shown = "https://loja.example/cupom?para=Jo%C3%A3o%20%26%20Ana&amp;b=2&amp;utm_source=orbiva";
  expect(renderedHtml).toContain(shown);
  await call("POST", `/marketing/campaigns/${id}/dispatch`);
  for (const { email = "" } of people)
    follow(/https?:\/\/[^\s"]+\/ir\?l=[\w-]+/.exec(mailsTo(ana.store, email)[0]!.html!)![0]);
  // The two recipients are led to different addresses, but their clicks are counted together under
  // the link as written in the creative, variable included.
  expect((await read(id)).clickedLinks).toEqual([{ url: link, recipients: 2, clicks: 2 }]);
});

it("bears the names of its folder, list and text as they are now, and is found by them and its number", async () => {
  const folder = ana.records(FolderSchema).create({ name: "Festas", area: "marketing.campaign" });
  // The campaign is saved with the folder's name of that moment. The reads below must show the
  // current one instead, so the saved copy may not be what they return.
  const { id, number, segmentId = "", creativeId = "" } = await make([], { folderId: folder.id, folderName: "Festas" });
  ana.records(FolderSchema).update(folder.id!, { ...folder, name: "Datas" });
  ana.records(SegmentSchema).update(segmentId, { ...ana.records(SegmentSchema).get(segmentId), name: "Clube" });
  ana.records(CreativeSchema).update(creativeId, { ...ana.records(CreativeSchema).get(creativeId), name: "Cesta" });
  expect(await read(id)).toMatchObject({ folderName: "Datas", segmentName: "Clube", creativeName: "Cesta" });
  // While the folder is deleted its name is blank, not the last one known; restoring it brings the
  // name back without touching the campaign.
  ana.records(FolderSchema).delete(folder.id!, false);
  expect((await read(id)).folderName ?? "").toBe("");
  ana.records(FolderSchema).restore(folder.id!);
  expect(await read(id)).toMatchObject({ folderName: "Datas" });
  const found = (main: string) => ana.records(CampaignSchema).list({ main }).length;
  // The search follows the renames as well and ignores case. "natal" still matches through the
  // campaign's own name, while the folder's former name finds nothing.
  expect([String(number), "clube", "cesta", "natal", "festas"].map(found)).toEqual([1, 1, 1, 1, 0]);
});
