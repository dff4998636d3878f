/*
 * Drives the CRM side of the support desk through the gateway's routes and checks what arrives at
 * a played CRM or at a webhook. Each test starts with a new company, an admin, a connected account
 * and one conversation, whose id is kept in item. The helpers read item at the moment of the call,
 * so a test that reassigns it moves on to another conversation. While mode cuts the CRM off,
 * actions pile up in the queue; a later action, a connection test or drain sends them. Steps
 * within a test therefore depend on their order.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type {
  CrmConfigJson,
  CrmContextJson,
  CrmDealJson,
  GetCrmConfigResponseJson,
  SearchCrmContactsResponseJson,
  SuggestCrmDealResponseJson,
  TestCrmConnectionResponseJson,
} from "#schema/supportcenter/crm/crm_pb.js";
import { CaseSchema } from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { memberOf } from "../../../core/access/companies.ts";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { switchCounterpart } from "../../../core/counterparts.ts";
import { documentToken } from "../../orders/links.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../../core/testCompanies.ts";
import { receive } from "../inbound.ts";
import { mergeVisitorsOf, revertVisitorMerge } from "../merging.ts";
import { drain, web } from "./handOff.ts";
import { keepPlayed, playedRecords } from "./playedCrm.ts";

/**
 * Keeps the real function, because the webhook test assigns its own to the shared web object and
 * afterEach has to put this one back.
 */
const { post } = web;
let companies: TestCompanies;
let camila: Context;
let item: string;

beforeEach(async () => {
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  companies.system.users.create(
    {
      name: "Camila Nogueira",
      email: "c@x.example",
      username: "camila",
      defaultOrgId: "loja",
      orgs: { loja: memberOf("loja", "admin") },
    },
    "camila",
  );
  camila = companies.as("camila", "loja");
  camila.records(IntegrationSchema).create(
    {
      name: "Conta",
      service: "pipedrive",
      status: "INTEGRATION_STATUS_CONNECTED",
      activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
    },
    "conta",
  );
  camila.records(SupportChannelSchema).create({ name: "Balcão", type: "CHANNEL_WHATSAPP" }, "zap");
  // Rita is known by name and telephone only. With no e-mail, findThere skips that way of
  // identifying her and goes on to the telephone, which most matches below rest on.
  item = receive(camila, {
    channelId: "zap",
    address: "31991110001",
    name: "Rita Aguiar",
    content: "Quanto custa a cesta?",
  }).case!.id!;
  await configure({});
});
afterEach(() => {
  // The web object outlives a test: without this, later tests would post into the replacement of
  // an earlier one.
  web.post = post;
  companies.close();
});

/**
 * The mapping of operatorUsers is what makes the owner of a recorded activity "crm-camila" instead
 * of the gateway's own user id.
 */
const usual: CrmConfigJson = {
  provider: "pipedrive",
  integrationId: "conta",
  autoLink: true,
  operatorUsers: [{ userId: "camila", crmUserId: "crm-camila" }],
};
const call = <T>(verb: "GET" | "POST" | "PUT", path: string, body: object = {}) =>
  companies.call<T>(camila, verb, `/supportcenter/crm/${path}`, body);
/**
 * Changes are laid over usual, not over what an earlier call sent: a test that needs a special
 * field in two calls has to give it twice.
 */
const configure = (changes: CrmConfigJson) =>
  call<{ config: CrmConfigJson }>("PUT", "config", { config: { ...usual, ...changes } });
const act = (what: string, body: object = {}) =>
  call<{ context: CrmContextJson; queued?: boolean; deal?: CrmDealJson }>("POST", `cases/${item}/${what}`, body);
const stateNow = async () => (await call<{ context: CrmContextJson }>("GET", `cases/${item}`)).context;
/**
 * The configuration travels with the request, so a test can try one that was never saved, such as
 * another webhook address.
 */
const test = (config: CrmConfigJson = usual) => call<TestCrmConnectionResponseJson>("POST", "test", { config });
const mode = (name: "ok" | "down" | "silent") => switchCounterpart(companies.store, "crm", { mode: name, seconds: 0 });
/**
 * Tasks and activities are shown by title, contacts by name, in the order in which playedRecords
 * gives them.
 */
const arrived = () => playedRecords(camila).map(({ kind, data }) => `${kind} ${data.title ?? data.name}`);

it.each(["down", "silent"] as const)(
  "lets activity and task wait while the CRM is %s; they arrive once, in their order",
  async (state) => {
    expect(await stateNow()).toMatchObject({ state: "none", providerName: "Pipedrive", integrationId: "conta" });
    // The contact is made before the outage. Its link is stored on our side, so contextOf can
    // still answer "linked" when the CRM does not respond.
    expect((await act("contact")).context).toMatchObject({ state: "linked", contact: { name: "Rita Aguiar" } });
    mode(state);
    expect((await act("activity", { mode: "CRM_ACTIVITY_MODE_TRANSCRIPT" })).queued).toBe(true);
    // Two wait: the activity of the step before and this task. submitNow tries to drain the queue
    // first, gets no answer, and puts the task behind the activity.
    expect(await act("task", { title: "Ligar", dueAt: "2026-12-24T21:00:00Z" })).toMatchObject({
      queued: true,
      context: { waiting: 2, state: "linked" },
    });
    expect((await test()).ok ?? false).toBe(false);
    // Switching back sends nothing by itself; it is the next action that empties the queue.
    mode("ok");
    // What comes next does not overtake.
    expect((await act("task", { title: "Escrever" })).queued ?? false).toBe(false);
    // "Escrever" was done at once, but only after submitNow had drained the two older actions. Had
    // it skipped that, it would stand before "activity".
    expect(arrived()).toEqual(["contact Rita Aguiar", "activity Atendimento #1", "task Ligar", "task Escrever"]);
    // Nothing is left to send here, since the task before has already emptied the queue.
    expect(await test()).toMatchObject({ ok: true, pendingSent: 0 });
    expect(playedRecords(camila, "activity")[0]!.data).toMatchObject({
      text: expect.stringMatching(/Rita Aguiar: Quanto custa a cesta\?$/),
      owner: "crm-camila",
    });
  },
);

it("sends what waited when the connection is tested, and tells in the conversation what the CRM refused", async () => {
  // All three actions below wait, the contact too. It has to be sent first, because a task needs a
  // contact to belong to.
  mode("down");
  await act("contact");
  await act("task", { title: "Ligar", dealId: "deal-extinto" });
  await act("task", { title: "Escrever" });
  mode("ok");
  // Three waited and two count as sent: the task for the missing deal is refused, taken off the
  // queue and not counted. A refusal does not stop drain, whereas a missing answer does.
  expect(await test()).toMatchObject({ ok: true, pendingSent: 2 });
  expect(arrived()).toEqual(["contact Rita Aguiar", "task Escrever"]);
  const { interactions } = await companies.call<{ interactions: { content: string }[] }>(
    camila,
    "POST",
    `/supportcenter/cases/${item}/messages/list`,
  );
  // The user who asked for the task got "queued" as the answer, so drain adds the later refusal as
  // a line at the end of the conversation.
  expect(interactions.at(-1)!.content).toContain("O negócio não existe mais no CRM.");
});

it("records an ending once, also if the customer writes before the conversation is resolved", async () => {
  await act("contact");
  // Records first and resolves afterwards, so a refused resolve leaves an activity and a task
  // behind that the next attempt must find again.
  const end = async (seenMessageId: string) => {
    await act("activity", { onResolve: true });
    await act("task", { title: "Ligar", onResolve: true });
    return outcome(companies.call(camila, "POST", `/supportcenter/cases/${item}/resolve`, { seenMessageId }));
  };
  const write = (content: string) =>
    receive(camila, { channelId: "zap", address: "31991110001", content }).interaction!.id!;
  // Both messages are written before the first attempt. Resolving with the id of the older one is
  // refused, because the newer one has not been seen.
  const seen = write("Fico com duas.");
  const late = write("Ou melhor, três!");
  expect(await end(seen)).toContain("acabou de escrever");
  expect(await end(late)).toBe("done");
  // Two attempts, yet one activity and one task: endingOf returns the same reference until
  // closeEnding removes it, so the second attempt updates the records of the first.
  expect(arrived()).toEqual(["contact Rita Aguiar", "activity Atendimento #1", "task Ligar"]);
  // Reopened by a new question, it ends a second time.
  expect(await end(write("E a entrega?"))).toBe("done");
  // The successful ending gave up its reference, so the one after reopening gets a new one and
  // adds a second activity.
  expect(playedRecords(camila, "activity")).toHaveLength(2);
});

it("makes no second contact, and none that nobody asked for", async () => {
  // Without autoCreate, perform finds neither a link nor a match and refuses instead of creating a
  // contact silently.
  expect(await outcome(act("activity"))).toContain("ainda não está no CRM");
  await configure({ autoCreate: "CRM_AUTO_CREATE_ON_LOG", fieldMappings: [{ source: "phone", target: "celular" }] });
  // The first activity creates the contact under an id derived from its own and keeps the link;
  // the second finds that link and creates nothing.
  await act("activity");
  await act("activity");
  expect(arrived().filter((text) => text.startsWith("contact"))).toHaveLength(1);
  expect(playedRecords(camila, "contact")[0]!.data.celular).toBe("31991110001");
  // Another conversation of hers finds her.
  item = receive(camila, { channelId: "zap", address: "31991110001", content: "Oi" }).case!.id!;
  // keepLink also stores the link under the visitor unless rememberLink is off, and linkOf falls
  // back to it when the conversation has none of its own.
  expect((await stateNow()).state).toBe("linked");
  const { deal } = await act("deal", { title: "Cesta", amount: 149.9, attachConversation: true });
  expect(deal).toMatchObject({ title: "Cesta", amount: 149.9 });
  expect((await stateNow()).deals).toMatchObject([{ id: deal!.id }]);
});

it("makes one contact where two colleagues create it at the same time", async () => {
  // The telephones differ, so a match by number cannot explain a single contact. submit chains the
  // actions of one customer, and the second call finds the link that the first has just stored.
  const made = await Promise.all(["31 99111-0002", "31 99111-0003"].map((phone) => act("contact", { phone })));
  expect(new Set(made.map(({ context }) => context.contact?.id)).size).toBe(1);
  expect(playedRecords(camila, "contact")).toHaveLength(1);
});

it("finds, once it is back, whom it knows already", async () => {
  // The number is written with country code, spaces and hyphen, unlike Rita's 31991110001, and
  // still has to match. No link exists yet, hence "offline" and not "linked" below.
  const { id } = keepPlayed(camila, "contact", { name: "R. Aguiar", phone: "+55 31 99111-0001" });
  mode("down");
  expect((await stateNow()).state).toBe("offline");
  expect((await act("activity")).queued).toBe(true);
  mode("ok");
  expect(await test()).toMatchObject({ pendingSent: 1 });
  // The activity was queued without a contact. Only when it is sent does perform look her up by
  // telephone and fill in contactId.
  expect(playedRecords(camila, "activity")[0]!.data.contactId).toBe(id);
});

it("links nobody again who was refused, finds others, and makes another contact with the same telephone", async () => {
  const wrong = keepPlayed(camila, "contact", { name: "Pai da Rita", phone: "31991110001" });
  const right = keepPlayed(camila, "contact", { name: "Rita A.", email: "rita@x.example" });
  expect((await stateNow()).contact?.id).toBe(wrong.id);
  // An empty contactId rejects the link. The rejected id is remembered, so the next lookup by
  // telephone does not link the same contact again.
  expect((await act("link", { contactId: "" })).context).toMatchObject({ state: "none" });
  expect((await stateNow()).state).toBe("none");
  const { contacts } = await call<SearchCrmContactsResponseJson>("POST", "contacts/search", { text: "rita a" });
  expect(contacts).toMatchObject([{ id: right.id }]);
  // Once a contact was refused, perform sends isOther along, which allows a new contact although
  // the telephone is already taken.
  expect((await act("contact")).context.contact).toMatchObject({ name: "Rita Aguiar" });
  expect((await stateNow()).contact?.id).not.toBe(wrong.id);
  expect((await act("link", { contactId: right.id })).context.contact?.id).toBe(right.id);
});

it("forgets whom it took a customer for while he was merged with another by mistake", async () => {
  // Both contacts have the same name, so only the telephone can tell them apart: the one ending in
  // 1 is Rita's, the one ending in 2 Bruno's.
  const [rita, bruno] = [1, 2].map((digit) =>
    keepPlayed(camila, "contact", { name: "X", phone: `3199111000${digit}` }),
  );
  const other = receive(camila, { channelId: "zap", address: "31991110002", name: "Bruno", content: "Oi" }).case!;
  const targetId = camila.records(CaseSchema).get(item).visitorId!;
  const { id: audit } = mergeVisitorsOf(camila, targetId, other.visitorId!);
  const his = async () => (await call<{ context: CrmContextJson }>("GET", `cases/${other.id}`)).context.contact?.id;
  // This lookup is a needed step, not just a check: it stores the wrong link under Bruno's
  // conversation, which the revert then has to remove.
  expect(await his()).toBe(rita!.id);
  revertVisitorMerge(camila, audit!);
  expect(await his()).toBe(bruno!.id);
  expect((await stateNow()).contact?.id).toBe(rita!.id);
});

it("suggests a deal from the last link and price", async () => {
  await companies.call(camila, "POST", `/supportcenter/cases/${item}/messages`, {
    content: "R$ 1.149,90: https://loja.example/p/cesta-de-natal?x=1",
  });
  // The price is in Brazilian notation, so 1.149,90 becomes 1149.9. The title comes from the last
  // part of the path, while the link keeps its query.
  expect(await call<SuggestCrmDealResponseJson>("POST", `cases/${item}/suggest-deal`)).toMatchObject({
    title: "Cesta de natal",
    amount: 1149.9,
    link: "https://loja.example/p/cesta-de-natal?x=1",
  });
  // A quote is opened by its link: its name and total say more, and nobody outside is to know the link.
  const quote = camila.records(PedidoSchema).create({ tipo: "orc", numero: 12, valorTotal: 3410.4 });
  const secret = documentToken(camila, quote);
  const suggested = async (content: string) => {
    await companies.call(camila, "POST", `/supportcenter/cases/${item}/messages`, { content });
    return call<SuggestCrmDealResponseJson>("POST", `cases/${item}/suggest-deal`);
  };
  const offer = await suggested(`Veja: http://localhost:3000/documento/${secret}`);
  expect(offer).toMatchObject({ title: "Orçamento Nº 12", amount: 3410.4 });
  // Neither a token under another path nor a bare identifier makes a usable title, so the
  // suggestion falls back to the customer's name.
  for (const address of [`/outra/${secret}`, "/p/6b2e79352240294513efad2a"])
    expect((await suggested(`https://x.example${address}`)).title).toMatch(/^Rita Aguiar/);
});

it("signs what goes to a webhook, keeps the secret to itself, and gives it to no other address", async () => {
  const letters: Record<string, string>[] = [];
  web.post = async (_, headers) => {
    letters.push(headers);
    // The first request fails with 503, which callWebhook treats as no answer, so the activity is
    // queued; later ones succeed.
    return { status: letters.length === 1 ? 503 : 200, text: "" };
  };
  const own = { provider: "webhook", webhookUrl: "https://crm.example/in" };
  const { config } = await configure({ ...own, webhookSecret: "segredo" });
  expect(config).toMatchObject({ hasWebhookSecret: true });
  expect(JSON.stringify([config, await call<GetCrmConfigResponseJson>("GET", "config")])).not.toContain("segredo");
  expect((await stateNow()).state).toBe("send-only");
  expect((await act("activity")).queued).toBe(true);
  // No secret is passed here; testWebhook takes the stored one because the address is unchanged.
  // The test itself is letters[1] and the repeated activity letters[2], hence the indexes below.
  expect(await test({ ...usual, ...own })).toMatchObject({ ok: true, pendingSent: 1 });
  // The same action under the same number, signed each time.
  expect(new Set([letters[0]!["idempotency-key"], letters[2]!["idempotency-key"]]).size).toBe(1);
  expect(letters.every((headers) => headers["x-signature"]?.startsWith("sha256="))).toBe(true);
  await test({ ...usual, ...own, webhookUrl: "https://outro.example/in" });
  // With another address and no secret typed in, the request goes out unsigned.
  expect(letters.at(-1)!["x-signature"]).toBeUndefined();
  expect((await configure({ ...own, webhookUrl: "https://outro.example/in" })).config.hasWebhookSecret ?? false).toBe(
    false,
  );
  expect(await outcome(configure({ ...own, webhookUrl: "http://10.0.0.1" }))).toContain("https://");
  vi.restoreAllMocks();
});

it("who changes the CRM takes nobody's id along, and hands over nothing while there is none", async () => {
  const old = keepPlayed(camila, "contact", { name: "Outra pessoa" });
  await act("link", { contactId: old.id });
  mode("down");
  // The action remembers the account it was made for. Its deal id means nothing in another one.
  await act("activity", { mode: "CRM_ACTIVITY_MODE_SUMMARY", text: "Quer a cesta", dealId: "negocio-antigo" });
  mode("ok");
  await configure({ provider: "", integrationId: "" });
  // With no CRM chosen, drain stops before the first action and leaves it in the queue.
  expect(await drain(camila)).toBe(0);
  expect(playedRecords(camila, "activity")).toEqual([]);

  camila.records(IntegrationSchema).create(
    {
      name: "Nova",
      service: "hubspot",
      status: "INTEGRATION_STATUS_CONNECTED",
      activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
    },
    "nova",
  );
  const rita = keepPlayed(camila, "contact", { name: "Rita Aguiar", phone: "31991110001" });
  await configure({ provider: "hubspot", integrationId: "nova" });
  expect(await drain(camila)).toBe(1);
  const [{ data }] = playedRecords(camila, "activity");
  // The old link belongs to the former account and is ignored, so Rita is found anew by telephone.
  // readdressed drops the deal id but keeps the text.
  expect(data).toMatchObject({ contactId: rita.id, text: "Quer a cesta" });
  expect(data!.dealId).toBeUndefined();
});
