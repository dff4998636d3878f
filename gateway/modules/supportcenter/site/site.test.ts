/*
 * Drives the site chat through the routes that visitors and operators use, against a company built
 * anew before each test, and checks what either side sees, which channel an answer takes, how
 * calls ring and end, and how visits and uploads are counted. A visitor is known by the secret
 * that track hands out; operators act in their own contexts on the case his first message opens.
 * Incoming calls, arrivals and uploads go straight to their functions. Date is faked and stands
 * still, so call deadlines pass when later moves the clock and runs the alarms. Open consoles are
 * played by the online set.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { CaseInteractionJson, CaseJson, ListCaseResponseJson } from "#schema/supportcenter/case/case_pb.js";
import type { StartCallResponseJson } from "#schema/supportcenter/case/calls_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import type {
  ListSiteChatResponseJson,
  SiteCallResponseJson,
  TrackVisitorResponseJson,
} from "#schema/supportcenter/visitor/site_pb.js";
import type { VisitorStatsResponseJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { WidgetConfigSchema } from "#schema/supportcenter/widget/widget_pb.js";
import { memberOf } from "../../../core/access/companies.ts";
import type { Context } from "../../../core/context.ts";
import { publish } from "../../../core/realtime.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../../core/testCompanies.ts";
import { runAlarms } from "../alarms.ts";
import { callsOf, receiveCall, sites } from "../calls/calls.ts";
import { casesOf, messagesOf } from "../cases.ts";
import { consoles, visits } from "../presence.ts";
import { customerChatCode, widgetKey } from "../shared/widgets.ts";
import { countUploads, MOST_OF_ALL, MOST_OF_ONE } from "./uploads.ts";
import { arrivalOf } from "./visits.ts";

// With spy the real publish still runs and its calls are recorded, which the test about who is
// rung again reads.
vi.mock("../../../core/realtime.ts", { spy: true });

let companies: TestCompanies;
let system: Context;
let camila: Context;
let bruno: Context;
let key = "";
const SECOND = 1000;
const online = new Set<string>();
// Replaces the real check for an open console for the whole file. A test closes a console by
// taking its user out of the set, or both by clearing it.
consoles.isOpen = (_, userId) => online.has(userId);
sites.has = () => true;

beforeEach(async () => {
  // Fakes Date alone, so promises and real timers go on working. The start is noon at -03:00,
  // which leaves the visit test room to move forward within one day.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-12-22T15:00:00Z") });
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const { store, as } = companies;
  // A context with the prototype of companies.system, but with its own store and a caller that
  // names the company alone. The tests use it to read and write records of loja directly, without
  // a user.
  system = Object.assign(Object.create(Object.getPrototypeOf(companies.system)) as Context, {
    store,
    caller: { orgId: "loja" },
  });
  // The lower-case first name is the user id, and the operator record gets the same with op-
  // before it: camila and op-camila. Channels list operator ids, while rung and call_operator_id
  // hold user ids.
  for (const name of ["Camila Nogueira", "Bruno Cardoso"]) {
    const id = name.split(" ")[0].toLowerCase();
    companies.system.users.create(
      { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja", orgs: { loja: memberOf("loja", "admin") } },
      id,
    );
    system.records(OperatorSchema).create({ userId: id, name }, `op-${id}`);
  }
  [camila, bruno] = [as("camila", "loja"), as("bruno", "loja")];
  system.records(WidgetConfigSchema).create({ name: "Site", allowVideoCalls: true, allowFiles: true }, "site");
  system
    .records(SupportChannelSchema)
    .create(
      { name: "Site", type: "CHANNEL_WEB", widgetConfigId: "site", operatorIds: ["op-camila", "op-bruno"] },
      "web",
    );
  key = widgetKey(system, "site");
  // Both start out with an open console and available, so a call that belongs to nobody rings for
  // the two of them unless a test changes that.
  for (const context of [camila, bruno]) {
    online.add(context.user.id!);
    await companies.call(context, "POST", "/supportcenter/operators/presence", { available: true, screenId: "s" });
  }
});
afterEach(() => {
  // The set is emptied and not replaced, because isOpen holds on to this very object.
  online.clear();
  companies.close();
  vi.useRealTimers();
});

/**
 * Alarms do not go off by themselves under a faked Date. One call makes one pass at the new time,
 * so a test that needs several deadlines handled one after another moves in several steps.
 */
const later = (milliseconds: number) => {
  vi.setSystemTime(Date.now() + milliseconds);
  runAlarms(companies.store);
};
/**
 * The body is spread last, so a widgetKey in it wins over the shared one. The test with a
 * signed-in customer needs that.
 */
const site = <T>(path: string, body: object) =>
  companies.call<T>(companies.system, "POST", `/public/site-chat/${path}`, { widgetKey: key, ...body });
/**
 * Each call without a secret makes another visitor. Pass the secret in more to let a known one
 * open a further page.
 */
const visit = async (url = "https://loja.example/", more = {}) =>
  (await site<TrackVisitorResponseJson>("track", { url, title: "Início", isNewPage: true, ...more })).secret!;
const seen = (secret: string) => site<ListSiteChatResponseJson>("messages", { secret });
const post = <T>(context: Context, path: string, body = {}) =>
  companies.call<T>(context, "POST", `/supportcenter/cases/${path}`, body);
/**
 * A call and the message that records it share one id, so the status can still be read here after
 * the call itself has gone from callsOf.
 */
const statusOf = (id: string) => messagesOf(system).get(id).channelMetadata?.call_status;

/** Somebody on the site whom Camila serves. */
async function served(): Promise<{ secret: string; item: CaseJson }> {
  const secret = await visit();
  await site("send", { secret, content: "Tem canastra?" });
  // The store is new for each test, so the first case in the list is the one this visitor has just
  // opened.
  const item = (await post<ListCaseResponseJson>(camila, "list", {})).caseList![0];
  await post(camila, `${item.id}/messages`, { content: "Temos sim" });
  // Read again after the answer, since the copy from the list is older than it. The calls tests
  // need the case as it stands now, with Camila as its operator: receiveCall then rings for her
  // alone.
  return { secret, item: casesOf(system).get(item.id!) };
}

it("shows a visitor what was said to him, and nothing else", async () => {
  const { secret, item } = await served();
  // A note is for colleagues. The exact list below would fail if it reached the visitor.
  await post(camila, `${item.id}/notes`, { content: "Cliente exigente" });
  // A false own may be left out of the JSON, hence the fallback.
  expect((await seen(secret)).messages!.map(({ content, own }) => [content, own ?? false])).toEqual([
    ["Tem canastra?", true],
    ["Temos sim", false],
  ]);
  const other = await visit();
  expect((await seen(other)).messages ?? []).toEqual([]);
  // An unknown secret is refused, and so is a real secret that comes with the wrong widget key:
  // the two have to fit together.
  expect(await outcome(seen("palpite"))).toContain("NOT_FOUND");
  expect(
    await outcome(companies.call(companies.system, "POST", "/public/site-chat/messages", { widgetKey: "x", secret })),
  ).toContain("NOT_FOUND");
});

it("answers by mail whoever has left the site, and there whoever is still on it", async () => {
  system.records(SupportChannelSchema).create({ name: "Contato", type: "CHANNEL_EMAIL" }, "mail");
  const secret = await visit();
  await site("identify", { secret, name: "Rita", email: "rita@x.example" });
  await site("send", { secret, content: "Fazem bolo para sábado?" });
  const item = (await post<ListCaseResponseJson>(camila, "list", {})).caseList![0];
  const answer = async () =>
    (await post<{ interaction: CaseInteractionJson }>(camila, `${item.id}/messages`, { content: "Fazemos" }))
      .interaction;
  // Stands for a page that is still open. After mockRestore the real check finds no visit going
  // on, and the same answer goes to the mail address she gave.
  const here = vi.spyOn(visits, "isGoingOn").mockReturnValue(true);
  expect(await answer()).toMatchObject({ channelId: "web" });
  here.mockRestore();
  expect(await answer()).toMatchObject({ channelId: "mail", channelMetadata: { address: "rita@x.example" } });
  // Back on the site she hears where it is.
  const read = (await seen(secret)).messages!.map(({ content }) => content);
  // Fazemos appears once although it was sent twice. In place of the mailed answer the chat shows
  // a notice that it went to her contact.
  expect(read).toEqual(["Fazem bolo para sábado?", "Fazemos", "Respondemos no contato que você informou."]);
});

// The parameter is the part played by the visitor who gave the address. Both directions are tried
// because a merge treats its two sides differently.
it.each(["target", "source"])(
  "mails a customer's answers to nobody who has given her name, and was merged with her as %s",
  async (as) => {
    const secrets = [await visit(), await visit()];
    const [own, other] = secrets as [string, string];
    await site("identify", { secret: own, name: "Rita" });
    await site("identify", { secret: other, name: "Rita", email: `${as}@x.example` });
    for (const secret of secrets) await site("send", { secret, content: "Saiu o exame?" });
    // Visitors are handled by secret on the site but merged by id, and track called with a secret
    // gives the id of that visitor.
    const idOf = async (secret: string) =>
      (await site<TrackVisitorResponseJson>("track", { secret, url: "https://loja.example/" })).visitor!.id!;
    const [ownId, otherId] = [await idOf(own), await idOf(other)];
    // With target, the visitor who gave only a name is merged into the one with the address; with
    // source it is the other way round.
    const [targetId, sourceId] = as === "target" ? [otherId, ownId] : [ownId, otherId];
    await companies.call(camila, "POST", "/supportcenter/visitor-merges", { targetId, sourceId });
    await site("send", { secret: own, content: "E agora?" });
    const cases = (await post<ListCaseResponseJson>(camila, "list", {})).caseList!;
    // Both wrote the same first question, so the later message is what tells their cases apart.
    const { id } = cases.find(({ lastMessagePreview }) => lastMessagePreview?.includes("E agora"))!;
    const { interaction } = await post<{ interaction: CaseInteractionJson }>(camila, `${id}/messages`, {
      content: "Sim",
    });
    expect(interaction.channel).toBe("CHANNEL_WEB");
  },
);

it("drops what blocked visitors write, without telling them", async () => {
  const secret = await visit();
  const [visitor] = (
    await companies.call<{ visitorList: { id: string }[] }>(camila, "POST", "/supportcenter/visitors/list", {})
  ).visitorList;
  await companies.call(camila, "PUT", `/supportcenter/visitors/${visitor.id}`, {
    visitor: { blocked: true },
    updateMask: { paths: ["blocked"] },
  });
  // The reply looks like that of a message that was taken, so the visitor notices nothing. That no
  // case exists shows it was dropped.
  expect(await site("send", { secret, content: "oi" })).toMatchObject({ message: { content: "oi" } });
  expect(casesOf(system).count()).toBe(0);
});

it("rings for all who are free; who says yes first has the call, the second one hears who it was", async () => {
  const { item } = await served();
  // The case has Camila as its operator, so she alone is rung, and her refusal is enough to make
  // the call DECLINED.
  const own = receiveCall(system, item, { kind: "audio" })!;
  expect(own.rung).toEqual(["camila"]);
  await post(camila, `${item.id}/calls/${own.id}/reject`);
  expect(statusOf(own.id)).toBe("DECLINED");
  // Without an operator on the case the call goes to both. The ids are sorted because the order of
  // ringing does not matter here.
  const video = receiveCall(system, { ...item, operatorId: "" }, { kind: "video" })!;
  expect(video.rung.toSorted()).toEqual(["bruno", "camila"]);
  await post(bruno, `${item.id}/calls/${video.id}/accept`);
  expect(await outcome(post(camila, `${item.id}/calls/${video.id}/accept`))).toContain("Bruno Cardoso já atendeu");
  // Having been rung gives no right to hang up: the call is Bruno's once he has accepted it.
  expect(await outcome(post(camila, `${item.id}/calls/${video.id}/end`))).toContain("PERMISSION_DENIED");
  // The clock stood still since Bruno accepted, so the duration comes out as exactly 12. It is a
  // string, like the other values in channelMetadata.
  later(12 * SECOND);
  await post(bruno, `${item.id}/calls/${video.id}/end`);
  expect(messagesOf(system).get(video.id).channelMetadata).toMatchObject({
    call_status: "ENDED",
    call_duration_seconds: "12",
    call_operator_id: "bruno",
  });
});

it("rings for nobody who is already in a call, whatever else he has open", async () => {
  const { item } = await served();
  // Two calls ring for both operators at once. Bruno takes the audio call, and the video call goes
  // on ringing.
  const [first] = ["audio", "video"].map((kind) =>
    receiveCall(system, { ...item, operatorId: "" }, { kind: kind as "audio" | "video" })!,
  );
  await post(bruno, `${item.id}/calls/${first!.id}/accept`);
  // Counts what was published so far, so that the first rings are cut off below and only those
  // caused by the new screens remain.
  const rung = vi.mocked(publish).mock.calls.length;
  for (const context of [bruno, camila])
    await companies.call(context, "POST", "/supportcenter/operators/presence", { available: true, screenId: "other" });
  const rings = vi
    .mocked(publish)
    .mock.calls.slice(rung)
    .filter(([, event]) => event === "call_ring");
  // One element checks two things: a single ring went out, and it went to Camila. Bruno is
  // available too, but his accepted call keeps the video call from ringing on his new screen.
  expect(rings.map(([channel]) => String(channel).includes("camila"))).toEqual([true]);
});

it("gives a telephone call to whoever clicks first, and lets it ring on if his microphone fails", async () => {
  const { item } = await served();
  const { id = "" } =
    receiveCall(system, { ...item, operatorId: "" }, { kind: "phone", number: "31991110001", line: "linha" }) ?? {};
  // The signal is itself JSON inside the JSON body. With data true an operator claims the
  // telephone call, with false he gives it back and it rings on.
  const click = (who: Context, data = true) =>
    outcome(post(who, `${item.id}/calls/${id}/signal`, { signal: JSON.stringify({ type: "answering", data }) }));
  later(40 * SECOND);
  await click(bruno);
  expect(await click(camila)).toContain("Bruno Cardoso já atendeu");
  // The claim guards the answer as well as the click, so a second microphone cannot take over the
  // line.
  expect(await outcome(post(camila, `${item.id}/calls/${id}/answer`, { sdp: "v=0" }))).toContain(
    "Bruno Cardoso já atendeu",
  );
  // The call is now 50 seconds old and not missed, because it was claimed at 40. Bruno gives it
  // back and Camila claims it in the same instant.
  later(10 * SECOND);
  await click(bruno, false);
  await click(camila);
  // Her page is gone; the caller has all his time once more.
  later(16 * SECOND);
  // Two steps, because her claim has to lapse first. That happens at 66 seconds, and the ringing
  // time counts from there: at 106 seconds the call has rung for 40 and is still RINGING.
  later(40 * SECOND);
  expect(statusOf(id)).toBe("RINGING");
  // Her refusal takes her off the list but does not end the call, as Bruno is still being rung.
  // Ten seconds later it has rung for 50 and is MISSED.
  await post(camila, `${item.id}/calls/${id}/reject`);
  expect(callsOf(system)[0].rung).toEqual(["bruno"]);
  later(10 * SECOND);
  expect(statusOf(id)).toBe("MISSED");
});

it("ends a call whose page never came back for it, and one that nobody takes", async () => {
  const { secret, item } = await served();
  const start = async () =>
    (await post<StartCallResponseJson>(camila, `${item.id}/calls`, { kind: "CALL_KIND_VIDEO" })).interaction!.id!;
  // No alive signal follows this start, so after 16 seconds the call is CANCELLED rather than
  // MISSED.
  const lost = await start();
  later(16 * SECOND);
  expect(statusOf(lost)).toBe("CANCELLED");

  const silent = await start();
  // One alive signal shows that the page came back. The call now lives until its ringing time is
  // over, and 50 seconds without a visitor accepting make it MISSED.
  await post(camila, `${item.id}/calls/${silent}/signal`, { signal: '{"type":"alive"}' });
  for (let turn = 0; turn < 5; turn++) later(10 * SECOND);
  expect(statusOf(silent)).toBe("MISSED");

  const taken = await start();
  await post(camila, `${item.id}/calls/${taken}/signal`, { signal: '{"type":"alive"}' });
  const { call } = await site<SiteCallResponseJson>("call", { secret, action: "accept", callId: taken });
  expect(call?.status).toBe("ACCEPTED");
  // Both pages are closed: nobody is left to hang up.
  online.clear();
  // Goes in steps of 12 seconds, so that the alarms get three passes. Afterwards the call is gone
  // from the list and its message says ENDED.
  for (let turn = 0; turn < 3; turn++) later(12 * SECOND);
  expect([statusOf(taken), callsOf(system).length]).toEqual(["ENDED", 0]);
});

it("knows where visitors come from", () => {
  const table: [landing: string, referrer: string, source: string, name: string][] = [
    ["https://loja.example/", "", "DIRECT", ""],
    ["https://loja.example/", "https://www.google.com/", "SEARCH", "google.com"],
    ["https://loja.example/?utm_source=jornal&utm_medium=cpc", "https://www.google.com/", "ADVERTISEMENT", "jornal"],
    ["https://loja.example/?gclid=1", "", "ADVERTISEMENT", ""],
    ["https://loja.example/?utm_source=boletim&utm_medium=email", "", "EMAIL", "boletim"],
    ["https://loja.example/", "https://blog.example/queijos", "REFERRAL", "blog.example"],
    ["https://loja.example/b", "https://www.loja.example/a", "DIRECT", ""],
    ["javascript:alert(1)", "data:x", "DIRECT", ""],
  ];
  for (const [landing, referrer, source, name] of table) {
    expect(arrivalOf(landing, referrer)).toMatchObject({
      trafficSource: `TRAFFIC_SOURCE_${source}`,
      trafficSourceName: name,
    });
  }
});

it("counts visits by the support's own days, and a return after half an hour as another visit", async () => {
  const secret = await visit("https://loja.example/", { referrer: "https://blog.example/" });
  // Ten minutes later is the same visit. The next page comes 31 minutes after that one and opens a
  // second visit, and the visitor without a secret makes the third: 3 visits by 2 visitors.
  later(10 * 60 * SECOND);
  await visit("https://loja.example/b", { secret });
  later(31 * 60 * SECOND);
  await visit("https://loja.example/c", { secret });
  await visit();
  // The range is one day at -03:00, and the key must name the day by that clock.
  const stats = await companies.call<VisitorStatsResponseJson>(camila, "POST", "/supportcenter/visitors/stats", {
    from: "2026-12-22T00:00:00-03:00",
    to: "2026-12-22T23:59:59-03:00",
  });
  expect(stats.totals).toMatchObject({ visits: 3, visitors: 2, newVisitors: 2 });
  expect(stats.days).toHaveLength(1);
  expect(stats.days![0].key).toBe("2026-12-22");
});

it("marks a stranger whose first word is a link, until somebody has looked", async () => {
  const secret = await visit();
  await site("send", { secret, content: "Ganhe dinheiro: https://golpe.example" });
  const [item] = (await post<ListCaseResponseJson>(camila, "list", {})).caseList!;
  expect(item).toMatchObject({ suspect: true });
  // Dismissing is what clears the mark here. A false value may be missing from the JSON.
  expect((await post<{ case: CaseJson }>(camila, `${item.id}/dismiss-suspect`)).case.suspect ?? false).toBe(false);
  // Logs a call that was made elsewhere. The number is kept as digits only, and the app loses the
  // prefix of its enum.
  const { interaction } = await post<{ interaction: CaseInteractionJson }>(camila, `${item.id}/calls/log`, {
    phone: "(31) 99111-0001",
    app: "PHONE_CALL_APP_WHATSAPP",
  });
  expect(interaction.channelMetadata).toMatchObject({
    call_status: "LOGGED",
    call_app: "WHATSAPP",
    call_number: "31991110001",
  });
});

it("knows the customer who is signed in where the chat stands, and shows him nobody else's talk", async () => {
  // The key carries the person, so two customers get different keys for the same widget, and the
  // name need not be asked.
  const [ana, rui] = ["Ana Prado", "Rui Sá"].map((name) => system.records(PersonSchema).create({ name }).id!);
  expect(widgetKey(system, "site", ana)).not.toBe(widgetKey(system, "site", rui));
  const track = async (personId: string, secret = "") =>
    (
      await site<TrackVisitorResponseJson>("track", {
        widgetKey: widgetKey(system, "site", personId),
        url: "https://loja.example/portal",
        secret,
        isNewPage: true,
      })
    ).secret!;
  const secret = await track(ana);
  await site("send", { secret, content: "Quero a segunda via" });
  const [item] = (await post<ListCaseResponseJson>(camila, "list", {})).caseList!;
  expect(item).toMatchObject({ visitorName: "Ana Prado", personId: ana });
  // Rui has a key for the same widget, but his visitor is another one and starts with an empty
  // chat.
  expect((await seen(await track(rui))).messages ?? []).toEqual([]);
  // Once the channel is no longer active, customerChatCode has no code to give to a customer.
  system
    .records(SupportChannelSchema)
    .update("web", { ...system.records(SupportChannelSchema).get("web"), active: false });
  expect(customerChatCode(system, ana)).toBe("");
});

it("shows whoever gives a customer's name nothing of that customer, also once somebody has merged them", async () => {
  const maria = await visit();
  await site("identify", { secret: maria, name: "Maria Souza", email: "maria@x.example" });
  await site("send", { secret: maria, content: "Saiu o meu exame?" });
  // Gives the same name but no address, which proves nothing about who is writing.
  const other = await visit();
  await site("identify", { secret: other, name: "Maria Souza" });
  await site("send", { secret: other, content: "Sou a Maria" });
  const cases = (await post<ListCaseResponseJson>(camila, "list", {})).caseList!;
  const of = (preview: string) => cases.find(({ lastMessagePreview }) => lastMessagePreview?.includes(preview))!;
  const [own, strange] = [of("exame"), of("Sou a")];
  await post(camila, `${own.id}/messages`, { content: "Saiu: positivo" });
  const merge = { targetId: own.visitorId, sourceId: strange.visitorId };
  // The stranger's visitor is merged into Maria's. The two secrets must still lead to separate
  // talks, each with its own question and answer.
  await companies.call(camila, "POST", "/supportcenter/visitor-merges", merge);
  const words = async (secret: string) => (await seen(secret)).messages!.map(({ content }) => content);
  await post(camila, `${strange.id}/messages`, { content: "Oi, Maria" });
  expect([await words(maria), await words(other)]).toEqual([
    ["Saiu o meu exame?", "Saiu: positivo"],
    ["Sou a Maria", "Oi, Maria"],
  ]);
  // The reply of track is another way for her data to get out, so the address must be missing
  // there as well.
  const { visitor } = await site<TrackVisitorResponseJson>("track", { secret: other, url: "https://loja.example/" });
  expect(visitor!.email ?? "").toBe("");
  // What the company begins by itself reaches him on whichever page he has open.
  for (const { id } of [own, strange]) await post(camila, `${id}/close`);
  const begun = `/supportcenter/visitors/${own.visitorId}/conversation`;
  await companies.call(camila, "POST", begun, { visitorId: own.visitorId, message: "Precisa de ajuda?" });
  expect([(await words(maria)).at(-1), (await words(other)).at(-1)]).toEqual(Array(2).fill("Precisa de ajuda?"));
});

it("takes so many files of one visitor in a day, and of all together", () => {
  const send = (visitor: string, size: number) => {
    try {
      // Base64 takes four characters for three bytes: a size of 6 becomes 8 characters.
      countUploads(system, visitor, [{ base64Content: "a".repeat((size / 3) * 4) }]);
      return "taken";
    } catch (error) {
      return (error as Error).message;
    }
  };
  // The second file would go 3 bytes over the limit of one visitor.
  expect([send("a", MOST_OF_ONE - 3), send("a", 6)]).toEqual([
    "taken",
    expect.stringContaining("muitos arquivos hoje"),
  ]);
  // Each of these stays below his own limit, so only the common one can refuse him. Visitor a has
  // already used almost a full share, which leaves too little room for the last one but enough for
  // those before him.
  const others = [...Array(MOST_OF_ALL / MOST_OF_ONE).keys()].map((n) => send(`b${n}`, MOST_OF_ONE - 3));
  expect(new Set(others.slice(0, -1))).toEqual(new Set(["taken"]));
  expect(others.at(-1)).toContain("não recebe mais arquivos hoje");
  // A day later there is room again, both for visitor a and in the common total.
  vi.setSystemTime(Date.now() + 24 * 3600 * SECOND);
  expect(send("a", 6)).toBe("taken");
});
