/** What happens to campaigns while somebody else changes, deletes or stops them. */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { AudienceResponseJson, CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema, type ContactJson, type SegmentJson } from "#schema/marketing/segment/segment_pb.js";
import type { AutomationJson } from "#schema/marketing_automation/marketing_automation_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { SocialPostSchema, type SocialPostJson } from "#schema/socialpost/socialpost_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { formatPhone } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { followUp } from "../messages/shared/sending.ts";
import { setSubscription } from "../privacy/shared/subscriptions.ts";
import { receive } from "../supportcenter/inbound.ts";
import { startDue } from "./dispatch.ts";
import { publishAllDue } from "./posts.ts";

/**
 * Both are set anew before each test and closed after it. The helpers below read them when they
 * are called and not when they are defined, so no state passes from one test to the next.
 */
let shop: TestCompanies;
let ana: Context;

beforeEach(async () => {
  // Only Date is replaced, so promises and real timers run on as usual, while the time stands
  // still until a test moves it. 15:00 UTC is noon in Brasília, well inside the sending hours from
  // 8h to 20h, so tests that do not care about the hour are not held back by it.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-05-04T15:00:00Z") });
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // With the shortest and the longest pause both at 60 seconds nothing is left to chance: message
  // n of a campaign is due n minutes after the first one. The limit of 300 a day is far above what
  // the tests send, and those that need a tight one lower it themselves.
  const providerInfo = { configWhatsapp: { dailySendLimit: 300, sendDelayMinSeconds: 60, sendDelayMaxSeconds: 60 } };
  ana
    .records(IntegrationSchema)
    .create({ name: "zap", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED", providerInfo }, "zap");
});
afterEach(() => {
  // Date is global, so the real clock has to come back here, or the frozen one would reach into
  // later tests.
  vi.useRealTimers();
  shop.close();
});

/** A user of the company with these permissions only. */
function colleague(...rights: string[]): Context {
  // Each right becomes a key with an empty object as its value: "a" and "b" give { a: {}, b: {} }.
  // What is not named is missing from the group, and the tests on refusals depend on that.
  const permissions = Object.fromEntries(rights.map((right) => [right, {}]));
  // The ids "textos" and "bia" are fixed, so a test calls this once and passes all the rights it
  // needs in that call.
  ana.records(UserGroupSchema).create({ name: "Textos", permissions }, "textos");
  const orgs = { loja: { orgId: "loja", groupId: "textos", status: "USER_STATUS_ACTIVE" } } as const;
  shop.system.users.create({ name: "Bia", defaultOrgId: "loja", orgs }, "bia");
  return shop.as("bia");
}

/**
 * Acts as the administrator unless another context is given as the last argument. The path is put
 * behind /marketing/, so messages and social posts, which lie elsewhere, go through shop.call
 * directly.
 */
const call = <T = object>(verb: string, path: string, body: object = {}, by = ana) =>
  shop.call<T>(by, verb, `/marketing/${path}`, body);
/**
 * Moves the clock first and then lets the waiting messages be worked through once, at the new
 * time. It does not start planned campaigns or journeys; a test that needs those calls startDue as
 * well.
 */
const later = (minutes: number) => {
  vi.setSystemTime(Date.now() + minutes * 60_000);
  followUp(ana);
};
/**
 * Asks the server anew on each call, since the object returned by make keeps the state from before
 * the dispatch.
 */
const read = async (id = "") => (await call<{ campaign: CampaignJson }>("GET", `campaigns/${id}`)).campaign;
/**
 * The same index gives the same contact each time: phones(1)[0] equals phones(4)[0], with
 * 31988887000 as its number. Tests can therefore build a contact again in place of keeping it, and
 * lists of different lengths overlap.
 */
const phones = (count: number): ContactJson[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `c${index}`,
    name: `c${index}`,
    phone: `3198888${7000 + index}`,
    status: "active",
  }));
/**
 * Counts, and does not just say yes or no, so that a message sent twice shows up as 2. An e-mail
 * address goes before the phone; to ask about the phone of somebody who has both, pass the phone
 * alone. Texts without "Oferta", the content that make gives its creative, are left out.
 */
const got = ({ phone = "", email = "" }: ContactJson) =>
  mailsTo(ana.store, email || formatPhone(phone)).filter(({ text = "" }) => text.includes("Oferta")).length;

/**
 * Puts segment and creative straight into the records, but creates the campaign through the
 * server, so that its checks and defaults apply. Nothing is sent yet. What is passed in `more` is
 * spread last and wins over the WhatsApp defaults, which is how byMail turns the same campaign
 * into an e-mail.
 */
async function make(contacts: ContactJson[], more: CampaignJson = {}): Promise<CampaignJson> {
  const segment = ana.records(SegmentSchema).create({ name: "Clube", kind: "list", contacts });
  const creative = ana
    .records(CreativeSchema)
    .create({ name: "Texto", templateType: "whatsapp", textContent: "Oferta", htmlContent: "<p>Oferta</p>" });
  const ids = { segmentId: segment.id, creativeId: creative.id };
  const campaign = { name: "Natal", channel: "whatsapp", integrationId: "zap", ...ids, ...more };
  return (await call<{ campaign: CampaignJson }>("POST", "campaigns", { campaign })).campaign;
}
const byMail = { channel: "email", integrationId: "system_smtp", subject: "Oi" };

it("sends what the sender has seen, and not what a colleague has made of it since", async () => {
  const seen = await make(phones(1));
  // The revision is fetched before anything changes, so it stands for the text as the sender saw
  // it, just as `seen` stands for the campaign.
  const { textRevision } = await call<{ textRevision: string }>("POST", `campaigns/${seen.id}/preview`);
  const other = ana.records(SegmentSchema).create({ name: "Todos", kind: "list", contacts: phones(4) });
  const change = (campaign: CampaignJson) =>
    call("PUT", "campaigns", { id: seen.id, campaign, updateMask: { paths: ["segment_id"] } });
  const send = () => outcome(call("POST", `campaigns/${seen.id}/dispatch`, { seen, textRevision }));
  // Only the segment differs at this point, so this refusal comes from `seen`: one reader was
  // shown, and four would now get the message.
  await change({ segmentId: other.id });
  expect(await send()).toContain("CHANGED_MEANWHILE");
  // The first segment is put back before the text is touched. Otherwise the next refusal could
  // still be due to the segment and would prove nothing about the text.
  await change({ segmentId: seen.segmentId });
  const creative = ana.records(CreativeSchema).get(seen.creativeId!);
  ana.records(CreativeSchema).update(creative.id!, { ...creative, textContent: "Rascunho" });
  expect(await send()).toContain("CHANGED_MEANWHILE");
  // With the old values back in place the same `seen` and `textRevision` are accepted, although
  // both records have been saved in between.
  ana.records(CreativeSchema).update(creative.id!, creative);
  expect(await send()).toBe("done");
});

it("who changes the text of a planned campaign is who sends it", async () => {
  const { id, creativeId } = await make(phones(1), { scheduledAt: "2026-05-05T15:00:00Z" });
  await call("POST", `campaigns/${id}/schedule`);
  expect((await read(id)).sentByName).toBe(ana.user.name);
  // She needs both rights: one to change the text and one to send campaigns, because her change
  // makes her the sender. Without the second the change is refused, as a later test shows.
  const bia = colleague("marketing.criativo.altera", "marketing.campanha.cria");
  await call(
    "PUT",
    "creatives",
    { id: creativeId, creative: { textContent: "Outra" }, updateMask: { paths: ["text_content"] } },
    bia,
  );
  expect((await read(id)).sentByName).toBe("Bia");
});

it("keeps back a message that was deleted while it waited, and ends the campaign without it", async () => {
  const contacts = phones(3);
  const { id } = await make(contacts);
  await call("POST", `campaigns/${id}/dispatch`);
  // A waiting message carries the campaign in documentId and the receiver's number in
  // participantIds, so this finds the one for the second contact. The first has left with the
  // dispatch; the second is due a minute later and can still be deleted.
  const waiting = ana.records(MessageSchema).list({ match: { documentId: id, participantIds: contacts[1]!.phone } });
  await shop.call(ana, "DELETE", `/messages/${waiting[0]!.id}`);
  // Ten minutes are more than the two pauses between three messages, so nothing is still waiting
  // when the result is read.
  later(10);
  expect(contacts.map(got)).toEqual([1, 0, 1]);
  // The deleted message counts as failed. Only so do 2 sent and 1 failed add up to the 3
  // recipients, and the campaign can end.
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_COMPLETED", totalSent: 2, totalFailed: 1 });
});

it("writes to many only by day, and says before when the last one has it", async () => {
  // Ten minutes before the evening limit, with a message a minute: ten leave from 19:50 to 19:59,
  // and the eleventh would fall on 20:00.
  vi.setSystemTime(new Date("2026-05-04T19:50:00-03:00"));
  const contacts = phones(20);
  const { id, segmentId } = await make(contacts);
  const { lastAt } = await call<AudienceResponseJson>("POST", "campaigns/audience", {
    segmentId,
    channel: "whatsapp",
    integrationId: "zap",
  });
  // The other ten start at 08:00 on the next day, one a minute, so the last one is due at 08:09 in
  // Brasília, which is 11:09 UTC. The answer comes before the dispatch, from the segment, channel
  // and account alone.
  expect(lastAt).toBe("2026-05-05T11:09:00.000Z");
  await call("POST", `campaigns/${id}/dispatch`);
  // 144 steps of five minutes make twelve hours, from 19:50 to 07:50. The short steps let the
  // evening's messages leave at about their time, and the end lies just before the morning
  // opening, so the count must still be ten.
  for (let step = 0; step < 12 * 12; step++) later(5);
  const count = () => contacts.filter(got).length;
  expect([count(), (await read(id)).errorMessage]).toEqual([10, expect.stringContaining("das 8h às 20h")]);
  // Now it is 08:50. The rest was due between 08:00 and 08:09, and a single pass sends all that is
  // due.
  later(60);
  expect([count(), (await read(id)).status]).toEqual([20, "CAMPAIGN_STATUS_COMPLETED"]);
});

it("wishes nobody a happy Sunday on Monday, when the gateway is on again, unless somebody wants it", async () => {
  const { id } = await make(phones(1), { scheduledAt: "2026-05-10T09:00:00-03:00" });
  await call("POST", `campaigns/${id}/schedule`);
  // Monday, about 23 hours after the planned time. startDue runs here for the first time since the
  // campaign was planned, as after a gateway that was switched off.
  vi.setSystemTime(new Date("2026-05-11T08:05:00-03:00"));
  await startDue(shop.store);
  const errorMessage = expect.stringContaining("desligado em 10/05, às 09:00");
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_FAILED", errorMessage });
  // A campaign that failed in this way can still be sent by hand. No later() is needed before
  // counting: 08:05 is within the hours, and the first message leaves with the dispatch itself.
  await call("POST", `campaigns/${id}/dispatch`);
  expect(got(phones(1)[0]!)).toBe(1);
});

it("wakes nobody with a text message for which only the day was chosen", async () => {
  vi.setSystemTime(new Date("2026-05-04T19:50:00-03:00"));
  const account = { name: "sms", channel: "CHANNEL_SMS", status: "INTEGRATION_STATUS_CONNECTED" } as const;
  ana.records(IntegrationSchema).create(account, "sms");
  // Midnight in Brasília is what remains when a day is chosen without an hour. Planning moves it
  // to 08:00, which is 11:00 UTC.
  const sms = { channel: "sms", integrationId: "sms", scheduledAt: "2026-05-05T00:00:00-03:00" };
  const { id } = await make(phones(1), sms);
  await call("POST", `campaigns/${id}/schedule`);
  expect((await read(id)).scheduledAt).toBe("2026-05-05T11:00:00.000Z");
  // Moved back to midnight afterwards.
  const campaign = { scheduledAt: sms.scheduledAt };
  await call("PUT", "campaigns", { id, campaign, updateMask: { paths: ["scheduled_at"] } });
  // From 19:50 this leads to 00:50, past the midnight that was set again. The campaign is due by
  // its date, yet startDue must not let the message out at night.
  later(5 * 60);
  await startDue(shop.store);
  expect(got(phones(1)[0]!)).toBe(0);
  // Eight hours more make 08:50, and the same campaign leaves without anybody planning it again.
  later(8 * 60);
  await startDue(shop.store);
  expect(got(phones(1)[0]!)).toBe(1);
});

it("goes on where it was stopped, with those who have nothing yet", async () => {
  const contacts = phones(6);
  const { id } = await make(contacts);
  await call("POST", `campaigns/${id}/dispatch`);
  // The first message left with the dispatch and the second after this minute, so the stop finds
  // two sent and four waiting. Those four are counted as failed and named in the message.
  later(1);
  await call("POST", `campaigns/${id}/cancel`);
  expect(await read(id)).toMatchObject({ totalSent: 2, totalFailed: 4, errorMessage: expect.stringContaining("4") });
  await call("POST", `campaigns/${id}/dispatch`);
  later(30);
  // Exactly one each: the second start took only the four without a message. A 2 in the first two
  // places would mean that it began from the top.
  expect(contacts.map(got)).toEqual([1, 1, 1, 1, 1, 1]);
  // The totals are those of the whole campaign and not of the second run: six sent, and the four
  // that were counted as failed are taken back.
  expect(await read(id)).toMatchObject({
    status: "CAMPAIGN_STATUS_COMPLETED",
    totalRecipients: 6,
    totalSent: 6,
    totalFailed: 0,
  });
  expect(await outcome(call("POST", `campaigns/${id}/dispatch`))).toContain("já foi enviada");
});

it("lets only those change a planned campaign who may send it, and keeps its list and text", async () => {
  // She may change campaigns and texts but lacks marketing.campanha.cria, the right to send.
  const bia = colleague("marketing.campanha.consulta", "marketing.campanha.altera", "marketing.criativo.altera");
  const { id, creativeId, segmentId } = await make(phones(1), { scheduledAt: "2026-05-05T15:00:00Z" });
  await call("POST", `campaigns/${id}/schedule`);
  const change = (campaign: CampaignJson, path: string) =>
    outcome(call("PUT", "campaigns", { id, campaign, updateMask: { paths: [path] } }, bia));
  // Moving the time to one minute from now would come to the same as sending, so it needs the
  // right to send. A new name changes nothing for the readers and goes through.
  expect(await change({ scheduledAt: "2026-05-04T15:01:00Z" }, "scheduled_at")).toContain("só quem pode enviar");
  expect(await change({ name: "Natal 2026" }, "name")).toBe("done");
  const text = { id: creativeId, creative: { textContent: "X" }, updateMask: { paths: ["text_content"] } };
  expect(await outcome(call("PUT", "creatives", text, bia))).toContain("só quem pode enviar");
  // Here the administrator herself is refused, so it is not a matter of rights: a planned campaign
  // holds on to its list and its text. The message shows the name that was changed just above.
  for (const path of [`segments/${segmentId}`, `creatives/${creativeId}`])
    expect(await outcome(call("DELETE", path))).toContain('a campanha programada "Natal 2026"');
  vi.setSystemTime(new Date("2026-05-05T15:00:01Z"));
  await startDue(ana.store);
  // The colleague's successful change of the name has not made her the sender, unlike a change of
  // the text by somebody who may send.
  expect(await read(id)).toMatchObject({ totalSent: 1, sentByName: ana.user.name });
});

it("lets an approved post go out by itself only where somebody has planned it who may publish", async () => {
  const bia = colleague("social.post.consulta", "social.post.altera");
  const publication = { id: "p", network: "SOCIAL_NETWORK_X", status: "PUBLICATION_STATUS_DRAFT" } as const;
  const post: SocialPostJson = {
    content: "Oi",
    approvalStatus: "APPROVAL_STATUS_APPROVED",
    publications: [publication],
  };
  const { id } = ana.records(SocialPostSchema).create(post);
  // The same change to the same post, with three things left open: who saves, the title, and
  // whether the publication goes out by itself. The mask names the publications each time, so the
  // flag is part of what is judged.
  const save = (by: Context, publishNow: boolean, title: string) =>
    outcome(
      shop.call(by, "PUT", "/social-posts", {
        id,
        socialPost: { ...post, title, publications: [{ ...publication, publishNow }] },
        updateMask: { paths: ["title", "publications"] },
      }),
    );
  expect(await save(bia, true, "X")).toMatch(/^(FORBIDDEN|PERMISSION)/);
  // The elements of the array are awaited in order, so the colleague saves first and the
  // administrator after her. What was refused above is the flag and not the editing: without it
  // the colleague may save the post.
  expect([await save(bia, false, "Natal"), await save(ana, true, "Natal")]).toEqual(["done", "done"]);
});

it("tells whoever wrote a post that it did not go out on its day", async () => {
  const plan = { network: "SOCIAL_NETWORK_FACEBOOK", scheduledAt: new Date(Date.now() + 60_000).toISOString() };
  await shop.call(ana, "POST", "/social-posts", {
    socialPost: { title: "Natal", content: "Oi", publications: [plan] },
  });
  later(2);
  await publishAllDue(ana.store);
  // The second round is there on purpose: the failure must not be reported again each time the due
  // posts are looked through, and so the inbox has to hold exactly one entry.
  await publishAllDue(ana.store);
  expect(inboxOf(ana, "loja.admin").map(({ title }) => title)).toEqual(['O post "Natal" não saiu no Facebook']);
});

it("takes SAIR in answer to a mailing for what it means", async () => {
  const contacts = phones(1);
  const { id } = await make(contacts);
  await call("POST", `campaigns/${id}/dispatch`);
  // The channel hangs on the account "zap" that sent the mailing, so the answer comes in where the
  // campaign went out. It has to exist before receive, which names it by its id.
  ana
    .records(SupportChannelSchema)
    .create({ name: "Balcão", type: "CHANNEL_WHATSAPP", integrationId: "zap" }, "balcao");
  // Written "Sair" and not in capitals, so the case must not matter. The only contact of the next
  // campaign has then left, and the dispatch is refused for want of readers.
  receive(ana, { channelId: "balcao", address: contacts[0]!.phone!, content: "Sair" });
  const again = await make(contacts);
  expect(await outcome(call("POST", `campaigns/${again.id}/dispatch`))).toContain("se descadastraram");
});

it("reaches those of the register where they are now, and nobody who is inactive or deleted there", async () => {
  const people = ana.records(PersonSchema);
  const person = people.create({ name: "Rita", contacts: [{ email: "velho@x.example", phone: "31988887001" }] });
  // The list keeps its own copy of the old addresses. Only the id ties it to the register, and the
  // checks below depend on that tie.
  const contact = { id: person.id, name: "Rita", email: "velho@x.example", phone: "31988887001", status: "active" };
  const send = async (more = byMail as CampaignJson) => {
    const { id } = await make([contact], more);
    return outcome(call("POST", `campaigns/${id}/dispatch`));
  };
  people.update(person.id!, { ...person, contacts: [{ email: "novo@x.example", phone: "31988887002" }] });
  expect(await send()).toBe("done");
  expect([got({ email: "velho@x.example" }), got({ email: "novo@x.example" })]).toEqual([0, 1]);
  // The person is read again before she is changed. Spreading the first `person` would bring back
  // her old address along with the new status.
  people.update(person.id!, { ...people.get(person.id!), status: "PERSON_STATUS_INACTIVE" });
  expect(await send()).toContain("inativos ou excluídos");
  // The person is deleted after the start, while her message waits.
  people.update(person.id!, { ...people.get(person.id!), status: "PERSON_STATUS_ACTIVE" });
  // The stranger stands first, so his message leaves with the dispatch while hers waits a minute.
  // That leaves time to delete her. The empty object replaces the e-mail default of this helper's
  // sibling above and keeps the campaign on WhatsApp.
  const { id } = await make([phones(1)[0]!, contact], {});
  await call("POST", `campaigns/${id}/dispatch`);
  people.hide(person.id!);
  later(5);
  expect([got({ phone: "31988887002" }), (await read(id)).totalSent]).toEqual([0, 1]);
});

it("tells nobody that he is missed who has bought while the message waited", async () => {
  const [early, back, away] = ["Lia", "Rui", "Davi"].map((name, index) =>
    ana.records(PersonSchema).create({
      name,
      status: "PERSON_STATUS_ACTIVE",
      contacts: [{ id: "1", phone: `3198888700${index}` }],
    }),
  );
  const sell = ({ id }: PersonJson, at: string) =>
    ana
      .records(PedidoSchema)
      .create({ tipo: "ped", situacao: "FECHADO", dataHoraFechamento: at, valorTotal: 50, pessoa: { id } });
  // From 10 January to 4 May are 114 days, so all three meet the condition of more than 60 days
  // without buying.
  for (const person of [early!, back!, away!]) sell(person, "2026-01-10T15:00:00Z");
  const { id, segmentId = "" } = await make([]);
  // make builds a fixed list, so the segment is turned into one with criteria before the dispatch.
  // Its members then follow from the sales and can change while messages wait.
  const criteria = [{ module: "pedido", field: "semComprarHa", value: "60" }];
  ana.records(SegmentSchema).update(segmentId, { name: "Sumidos", kind: "segment", criteria });
  const zap = ana.records(IntegrationSchema).get("zap");
  const { configWhatsapp } = zap.providerInfo!;
  // One message a day spreads three people over three days. The pauses are carried over by the
  // spread, since only the limit should differ.
  const providerInfo = { configWhatsapp: { ...configWhatsapp, dailySendLimit: 1 } };
  ana.records(IntegrationSchema).update("zap", { ...zap, providerInfo });
  // The segment stays as it was before the start.
  later(1);
  await call("POST", `campaigns/${id}/dispatch`);
  later(60);
  // Who comes first is not assumed: the two without a message are found by looking. One of them
  // buys now, and the other serves as the proof that sending still goes on.
  const waiting = [early!, back!, away!].filter(({ contacts }) => !got(contacts![0]!));
  expect(waiting).toHaveLength(2);
  sell(waiting[0]!, new Date().toISOString());
  for (const _ of [1, 2, 3]) later(24 * 60);
  // The first of the two must get nothing and the second exactly one message: the purchase counts
  // although it came after the start.
  expect(waiting.map(({ contacts }) => got(contacts![0]!))).toEqual(waiting.map((_, index) => (index ? 1 : 0)));
});

it("ends a mailing whose criteria can no longer be read, and holds up no other message", async () => {
  for (const place of [1, 2])
    ana.records(PersonSchema).create({ name: "Lia", contacts: [{ id: "1", phone: `3198888700${place}` }] });
  const { id, segmentId = "" } = await make([]);
  const change = (field: string) =>
    ana
      .records(SegmentSchema)
      .update(segmentId, { name: "Lias", kind: "segment", criteria: [{ module: "person", field, value: "Lia" }] });
  change("name");
  await call("POST", `campaigns/${id}/dispatch`);
  // The first message has left with the dispatch. From here on the criterion points to a custom
  // field that does not exist, so nobody can tell whether the second Lia still belongs.
  change("customFields.apagado.nada");
  later(60);
  // The message in doubt is counted as failed rather than sent or left waiting, so 1 and 1 make
  // the two recipients and the campaign ends.
  expect(await read(id)).toMatchObject({ status: "CAMPAIGN_STATUS_COMPLETED", totalSent: 1, totalFailed: 1 });
});

it("writes to nobody at his new address who has left by his former one", async () => {
  const people = ana.records(PersonSchema);
  const [duda, firm] = ["duda", "compras"].map((name) =>
    people.create({ name, contacts: [{ name, email: `${name}@antigo.example` }] }),
  );
  setSubscription({ company: ana, email: "duda@antigo.example" }, false);
  setSubscription({ company: ana, email: "compras@antigo.example" }, false);
  // The entry keeps its name and gets a new address: it is the same reader, so the refusal goes
  // along.
  people.update(duda!.id!, { ...duda, contacts: [{ name: "duda", email: "duda@novo.example" }] });
  // Here another name stands at the new address. Renata never refused anything, so the refusal
  // given at the old address of the company does not bind her.
  people.update(firm!.id!, { ...firm, contacts: [{ name: "Renata", email: "renata@novo.example" }] });
  // The address in the list belongs to neither of them and was never unsubscribed. The outcome can
  // therefore come only from the register, by way of the id.
  const contacts = [duda, firm].map((one) => ({
    id: one!.id,
    name: one!.name,
    status: "active",
    email: "x@antigo.example",
  }));
  const { id } = await make(contacts, byMail);
  await call("POST", `campaigns/${id}/dispatch`);
  const mails = ["duda", "renata"].map((name) => mailsTo(ana.store, `${name}@novo.example`).length);
  expect(mails).toEqual([0, 1]);
});

it("keeps nobody in a list who was deleted from the register", async () => {
  const { id = "" } = ana.records(PersonSchema).create({ name: "Caio", contacts: [{ email: "caio@x.example" }] });
  const contacts = [...phones(1), { id, name: "Caio", email: "caio@x.example", status: "active" }];
  const { segmentId } = await make(contacts, byMail);
  // Only the person is deleted and the segment is not touched. Reading the segment must leave him
  // out, while the contact who is not in the register stays.
  ana.records(PersonSchema).hide(id);
  const { segment } = await call<{ segment: SegmentJson }>("GET", `segments/${segmentId}`);
  expect(segment.contacts).toHaveLength(1);
});

it("a journey's e-mail waits until the WhatsApp before it has left, which waits for the morning", async () => {
  // 20:30 in Brasília.
  vi.setSystemTime(new Date("2026-05-04T23:30:00Z"));
  const contact = { id: "1", name: "Bia", phone: "31988887000", email: "bia@x.example", status: "active" };
  const segment = ana.records(SegmentSchema).create({ name: "Clube", kind: "list", contacts: [contact] });
  // The configuration travels as JSON text inside the step, so it is turned into a string here.
  const step = (type: string, configuration: object) => ({ type, configuration: JSON.stringify(configuration) });
  const { automation } = await call<{ automation: AutomationJson }>("POST", "automations", {
    automation: {
      name: "Jornada",
      segmentId: segment.id,
      steps: [
        step("WHATSAPP", { integrationId: "zap", text: "Oferta" }),
        step("WAIT", { hours: 2 }),
        step("EMAIL", { integrationId: "system_smtp", subject: "Viu?", text: "Viu o nosso WhatsApp?" }),
      ],
    },
  });
  const changes = { automation: { status: "active" }, updateMask: { paths: ["status"] } };
  await call("PUT", "automations", { id: automation.id, ...changes });
  const left: string[] = [];
  // Ninety rounds of ten minutes lead from 20:30 to 11:30. startDue moves the journey on and
  // later() sends what waits, so both are needed in each round.
  for (let minutes = 0; minutes < 15 * 60; minutes += 10) {
    await startDue(ana.store);
    later(10);
    // Three hours are taken off because toISOString gives UTC. The slice keeps day, hour and
    // minute: 2026-05-05T08:00 becomes 05T08:00.
    const at = new Date(Date.now() - 3 * 3_600_000).toISOString().slice(8, 16);
    if (got({ phone: contact.phone }) && left.length === 0) left.push(`WhatsApp ${at}`);
    // An e-mail that left before the WhatsApp would stand first in the array and fail the
    // comparison, so the order is tested along with the times.
    if (mailsTo(ana.store, contact.email).length && left.length < 2) left.push(`E-mail ${at}`);
  }
  // The two hours count from the real departure at eight, not from the evening, when they would
  // have ended at 22:30.
  expect(left).toEqual([expect.stringMatching(/^WhatsApp 05T08/), expect.stringMatching(/^E-mail 05T10/)]);
});

it("a journey that is paused sends nothing more of what still waits, and goes on with those who have nothing yet", async () => {
  const contacts = phones(3);
  const pace = { configWhatsapp: { dailySendLimit: 1, sendDelayMinSeconds: 60, sendDelayMaxSeconds: 60 } };
  const accounts = ana.records(IntegrationSchema);
  accounts.update("zap", { ...accounts.get("zap"), providerInfo: pace });
  const segment = ana.records(SegmentSchema).create({ name: "Clube", kind: "list", contacts });
  const configuration = JSON.stringify({ integrationId: "zap", text: "Oferta" });
  const { automation } = await call<{ automation: AutomationJson }>("POST", "automations", {
    automation: { name: "Natal", segmentId: segment.id, steps: [{ type: "WHATSAPP", configuration }] },
  });
  // Sets the status, gives the journey one chance to start something, and then lets whole days
  // pass. As the account sends one message a day, the number of days is the number of further
  // messages that could leave.
  const reached = async (status: string, days: number) => {
    const updateMask = { paths: ["status"] };
    await call("PUT", "automations", { id: automation.id, automation: { status }, updateMask });
    await startDue(ana.store);
    for (let day = 0; day < days; day++) later(24 * 60);
    return contacts.map(got);
  };
  expect(await reached("active", 0)).toEqual([1, 0, 0]);
  // Three days would be enough for both who wait, so the unchanged result is due to the pause and
  // not to the limit.
  expect(await reached("paused", 3)).toEqual([1, 0, 0]);
  // Each has exactly one: the journey has gone on with the other two and has not written to the
  // first again.
  expect(await reached("active", 3)).toEqual([1, 1, 1]);
});

it("respects in all lists and segments what somebody has told the staff", async () => {
  const contact: ContactJson = { id: "rita", name: "Rita", email: "rita@x.example", phone: "31988887001" };
  const list = ana.records(SegmentSchema).create({ name: "A", kind: "list", contacts: [contact] });
  const set = (changes: ContactJson) =>
    call("PUT", "segments", {
      id: list.id,
      segment: { contacts: [{ ...contact, ...changes }] },
      updateMask: { paths: ["contacts"] },
    });
  // Asks how many would be reached and sends nothing. Each call makes a new list, so a refusal
  // noted in list A counts here only if it holds for the whole company.
  const reaches = async (contacts: ContactJson[], more = {}) => {
    const { segmentId, channel } = await make(contacts, more);
    return (await call<AudienceResponseJson>("POST", "campaigns/audience", { segmentId, channel })).totalRecipients;
  };
  // Another id and another way of writing the number: the person can be recognised by the phone
  // alone.
  const elsewhere = [{ id: "x", phone: "(31) 98888-7001", status: "active" }];
  await set({ status: "unsubscribed", unsubscribedAt: new Date().toISOString(), unsubscribeReason: "Pediu" });
  expect([await reaches(elsewhere), await reaches([{ ...contact, status: "active" }], byMail)]).toEqual([0, 0]);
  // The clock stands still between calls. Without this minute, leaving and coming back would bear
  // the same instant, and it would be open which came last.
  later(1);
  await set({ status: "active", subscribedAt: new Date().toISOString() });
  expect(await reaches(elsewhere)).toBe(1);

  // Back again by another list; its page, which was opened before, has changed nothing.
  const other = ana.records(SegmentSchema).create({ name: "B", kind: "list", contacts: [{ ...contact, id: "r" }] });
  // Sends the whole segment as it was first loaded, without a mask, as a page does that has been
  // open for a while.
  const setThere = (changes: ContactJson) =>
    call("PUT", "segments", { id: other.id, segment: { ...other, contacts: [{ ...contact, id: "r", ...changes }] } });
  later(1);
  await set({ status: "unsubscribed", unsubscribedAt: new Date().toISOString() });
  // The status alone is no new consent. Without a subscribedAt the refusal noted in the other list
  // stays in force.
  await setThere({ status: "active" });
  const present = async () =>
    (await call<{ segment: SegmentJson }>("GET", `segments/${list.id}`)).segment.contacts!.map(({ status }) => status);
  expect(await present()).toEqual(["unsubscribed"]);
  later(1);
  // Now the contact comes with a time of subscription later than the refusal. List A was not
  // written to, and still it shows her as active.
  await setThere({ status: "active", subscribedAt: new Date().toISOString() });
  expect(await present()).toEqual(["active"]);
});

it("tells who has written another text meanwhile, in place of replacing it unseen", async () => {
  const bia = colleague("marketing.criativo.altera", "social.post.altera");
  const text = ana.records(CreativeSchema).create({ name: "Texto", htmlContent: "<p>um</p>", folderName: "" });
  const post = ana.records(SocialPostSchema).create({ title: "Queijo", content: "um" });
  // Both writers start from the records as they were first created. For the first that is the
  // current state; for the second it is out of date, and this is what the refusal rests on. The
  // minute sets the two savings apart in time.
  const write = (by: Context, content: string) => {
    later(1);
    const [creative, socialPost] = [
      { ...text, htmlContent: content },
      { ...post, content },
    ];
    return Promise.all([
      outcome(call("PUT", "creatives", { id: text.id, creative, updateMask: { paths: ["html_content"] } }, by)),
      outcome(shop.call(by, "PUT", "/social-posts", { id: post.id, socialPost, updateMask: { paths: ["content"] } })),
    ]);
  };
  expect(await write(bia, "<p>dois</p>")).toEqual(["done", "done"]);
  expect(await write(ana, "<p>três</p>")).toEqual(Array(2).fill(expect.stringContaining("Bia gravou outro valor em")));
  // The refused text has left no trace, and the one that was saved first still stands.
  expect(ana.records(CreativeSchema).get(text.id!).htmlContent).toBe("<p>dois</p>");
});
