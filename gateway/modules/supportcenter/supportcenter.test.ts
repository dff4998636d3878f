/*
 * Plays whole stories against the support center: customers write through receive(), operators act
 * through the HTTP paths, and the tests look at cases, messages, notices and delivery states. A
 * fresh company with two operators and four channels is built before each test. Only the date is
 * faked, and time passes in steps: later() moves the clock and runs the alarms that are due, while
 * lookAfter() is called by hand for the upkeep. Who sits at a console is kept in a set that the
 * tests fill through present().
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import type {
  CaseInteractionJson,
  CaseJson,
  CaseReplyChannelJson,
  ListCaseMessagesResponseJson,
  ListCaseResponseJson,
  ListCaseTemplatesResponseJson,
} from "#schema/supportcenter/case/case_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { seal } from "../../core/vault.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";
import { runAlarms } from "./alarms.ts";
import { refusesMailings } from "../privacy/shared/subscriptions.ts";
import { casesOf } from "./cases.ts";
import { configOf, saveConfig } from "./config.ts";
import { findVisitor, visitorsOf } from "./contacts.ts";
import { setHabits } from "./customers.ts";
import { receive, receiveFromDevice, type Inbound } from "./inbound.ts";
import { BY_ITSELF } from "./ownWords.ts";
import { consoles } from "./presence.ts";
import { customerCases, customerMessages } from "./shared/customerView.ts";
import { lookAfter } from "./upkeep.rules.ts";

/**
 * Noon of a Tuesday in São Paulo, which is three hours behind UTC. The test about business hours
 * depends on both the weekday and the hour.
 */
const NOON = Date.parse("2026-12-22T15:00:00Z");
const SECOND = 1000;
const HOUR = 3600 * SECOND;

let companies: TestCompanies;
let system: Context;
let camila: Context;
let bruno: Context;
/**
 * The users whose console counts as open; it outlives a single test and is therefore cleared after
 * each.
 */
const online = new Set<string>();
// Replaces the real check of open consoles for the whole file, since no browser is connected here.
consoles.isOpen = (_, userId) => online.has(userId);

beforeEach(async () => {
  // Timers and promises stay real, so awaited calls finish by themselves, while the date stands
  // still until a test moves it.
  vi.useFakeTimers({ toFake: ["Date"], now: NOON });
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const { store, as } = companies;
  // Takes over the prototype of the system's context, so its methods work, but reads and writes in
  // the company "loja".
  system = Object.assign(Object.create(Object.getPrototypeOf(companies.system)) as Context, {
    store,
    caller: { orgId: "loja" },
  });
  // The first name in lower case is the user id, and "op-" before it the operator id: "camila" and
  // "op-camila". Both are administrators, so no call below fails for lack of rights.
  for (const name of ["Camila Nogueira", "Bruno Cardoso"]) {
    const id = name.split(" ")[0].toLowerCase();
    companies.system.users.create(
      { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja", orgs: { loja: memberOf("loja", "admin") } },
      id,
    );
    system.records(OperatorSchema).create({ userId: id, name }, `op-${id}`);
  }
  [camila, bruno] = [as("camila", "loja"), as("bruno", "loja")];
  // The two connections differ in kind, though both of their support channels are of type
  // WhatsApp. The rule about templates after 24 hours is tested through this one.
  system
    .records(IntegrationSchema)
    .create({ name: "Oficial", channel: "CHANNEL_WHATSAPP_OFFICIAL", status: "INTEGRATION_STATUS_CONNECTED" }, "meta");
  system
    .records(IntegrationSchema)
    .create({ name: "Balcão", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" }, "balcao");
  system.records(AutoReplySchema).create({ name: "Noite", message: "Abrimos às 8h." }, "noite");
  const channels = system.records(SupportChannelSchema);
  // Both operators serve all four channels, so either can be rung for any case that has no
  // department.
  const operatorIds = ["op-camila", "op-bruno"];
  // The only channel with an automatic reply, which is why "Abrimos às 8h." turns up in
  // conversations on "zap" and not in those by mail or Instagram.
  channels.create(
    {
      name: "Balcão",
      type: "CHANNEL_WHATSAPP",
      integrationId: "balcao",
      operatorIds,
      autoReply: { enabled: true, autoReplyId: "noite" },
    },
    "zap",
  );
  channels.create({ name: "Oficial", type: "CHANNEL_WHATSAPP", integrationId: "meta", operatorIds }, "oficial");
  // The mailbox and Instagram have no connection, so their cases carry no integrationId.
  channels.create({ name: "Contato", type: "CHANNEL_EMAIL", operatorIds }, "mail");
  channels.create({ name: "Instagram", type: "CHANNEL_INSTAGRAM", operatorIds }, "insta");
});
afterEach(() => {
  online.clear();
  companies.close();
  vi.useRealTimers();
});

/**
 * Setting the clock alone sets off nothing; the alarms run once, after the jump. A chain in which
 * one alarm sets the next therefore needs several calls.
 */
const later = (milliseconds: number) => {
  vi.setSystemTime(Date.now() + milliseconds);
  runAlarms(companies.store);
};
const post = <T>(context: Context, path: string, body = {}) =>
  companies.call<T>(context, "POST", `/supportcenter/cases/${path}`, body);
const list = (context: Context, request = {}) => post<ListCaseResponseJson>(context, "list", request);
/**
 * Gives back the case as the server answers it, so that the state after a step can be checked
 * without reading it again.
 */
const act = async (context: Context, id: string, what: string, body = {}) =>
  (await post<{ case: CaseJson }>(context, `${id}/${what}`, body)).case;
const messages = async (id: string) =>
  (await post<ListCaseMessagesResponseJson>(camila, `${id}/messages/list`)).interactions!;
/**
 * Drops system notices only. Automatic replies and internal notes stay in, and the expected lists
 * below count them.
 */
const spoken = async (id: string) =>
  (await messages(id)).filter(({ isSystem }) => !isSystem).map(({ content }) => content);
/**
 * The fields in "more" join the request, such as the channel, the recipient or a quoted message.
 */
const send = async (context: Context, id: string, content: string, more = {}) =>
  (await post<{ interaction: CaseInteractionJson }>(context, `${id}/messages`, { content, ...more })).interaction;
/**
 * The usual customer on the "zap" channel. Whatever is given in "more" replaces the defaults, so
 * another address makes it another customer.
 */
const rita = (content: string, more: Partial<Inbound> = {}) =>
  receive(system, { channelId: "zap", address: "31991110001", name: "Rita", content, ...more });
/**
 * Sets both signs of presence: the open console in the set above and the operator's own word to
 * the server that he is available.
 */
const present = async (...users: Context[]) => {
  for (const context of users) {
    online.add(context.user.id!);
    await companies.call(context, "POST", "/supportcenter/operators/presence", { available: true, screenId: "s" });
  }
};

it("rings for one operator after the other; who accepts has it, and a late yes is refused", async () => {
  await present(bruno, camila);
  const { case: item } = rita("Vocês abrem no sábado?");
  // Which of the two is rung first is not fixed, so the test reads it and derives the roles from
  // it.
  const first = item!.ringOperatorId!;
  // Half a minute is the time one operator is given before the ring passes on.
  later(30 * SECOND);
  const [row] = (await list(camila)).caseList!;
  expect([first, row.ringOperatorId].sort()).toEqual(["bruno", "camila"]);
  const [early, late] = first === "bruno" ? [bruno, camila] : [camila, bruno];
  // The ring has moved on by now, but nobody has taken the case, so the refusal speaks of the
  // ring. Once it is taken, the same attempt below names the colleague who has it.
  expect(await outcome(act(early, item!.id!, "accept-ring"))).toContain("RING_OVER");
  expect(await act(late, item!.id!, "accept-ring")).toMatchObject({
    operatorId: late.user.id,
    status: "CASE_STATUS_IN_SERVICE",
  });
  expect(await outcome(act(early, item!.id!, "accept-ring"))).toContain(late.user.name);

  const { id } = await send(late, item!.id!, "Abrimos das 8h às 13h.");
  // Delivery goes on in steps, each set off by an alarm, so three separate jumps are needed before
  // the message counts as read.
  for (const wait of [SECOND, SECOND, 2 * SECOND]) later(wait);
  expect((await messages(item!.id!)).find((message) => message.id === id)?.channelMetadata?.delivery_status).toBe(
    "READ",
  );
  // The preview of an answer begins with the first name of whoever wrote it.
  const own = { lastMessagePreview: `${late.user.name!.split(" ")[0]}: Abrimos das 8h às 13h.` };
  expect(await list(late, { queue: "mine" })).toMatchObject({ mineCount: 1, mineUnreadCount: 0, caseList: [own] });
});

/**
 * The titles of the notices in a user's inbox, in the order in which the inbox gives them.
 */
const heard = (context: Context) => inboxOf(system, context.user.id!).map(({ title }) => title);

// Nobody calls present() here, so there is no console to ring at and the notice takes its place.
it("tells operators who are at no console that a customer waits, once, and at night when the day begins", async () => {
  rita("Tem bolo para hoje?");
  // The second message belongs to the same wait and brings no second notice.
  rita("Alô?");
  expect([heard(camila), heard(bruno)]).toEqual([["Rita espera atendimento"], ["Rita espera atendimento"]]);
  // Opens on Wednesdays only, from 8 to 18. The clock stands at Tuesday noon, so from here on the
  // company is closed.
  const days = [{ weekday: 3, active: true, start: "0800", end: "1800" }];
  saveConfig(system, { ...configOf(system), businessHours: { timeZone: "America/Sao_Paulo", days } });
  for (const number of [2, 3])
    receive(system, { channelId: "zap", address: `3199111000${number}`, name: `Cliente ${number}`, content: "Oi" });
  lookAfter(system);
  expect(heard(camila)).toHaveLength(1);
  // 11:00 in UTC is 8:00 in São Paulo, the minute in which Wednesday's hours begin.
  vi.setSystemTime(Date.parse("2026-12-23T11:00:00Z"));
  // The second round shows that the morning's notice is not repeated.
  for (const _ of [1, 2]) lookAfter(system);
  expect(heard(camila)).toEqual(["Rita espera atendimento", "2 clientes esperam atendimento"]);
});

it("tells everybody who may see it of a customer to whom no operator has come for a day, once", () => {
  const orgs = { loja: memberOf("loja", "admin") };
  // An administrator without an operator record: no customer rings for her, but she may see the
  // cases.
  const dona = system.users.create({ name: "Dona", email: "dona@x.example", orgs }, "dona");
  rita("Meu pedido não chegou");
  // The hours add up to 1, 23, 25 and 49 since the message. The first two lie within the day and
  // bring nothing, the third brings the notice, and the fourth does not repeat it.
  for (const hours of [1, 22, 2, 24]) {
    later(hours * 60 * 60 * SECOND);
    lookAfter(system);
    expect(inboxOf(system, dona.id!)).toHaveLength(hours === 1 || hours === 22 ? 0 : 1);
  }
});

it("gathers the customers who wait in one notice once there are many, so that they cover no others", () => {
  for (const number of [1, 2, 3, 4, 5, 6])
    receive(system, { channelId: "zap", address: `3199111000${number}`, name: `Cliente ${number}`, content: "Oi" });
  // The notices that stood for single customers are archived once the joint one takes their place,
  // so only what is still shown is counted.
  const waiting = inboxOf(system, "camila").filter(({ archived }) => !archived);
  expect(waiting.map(({ title }) => title)).toEqual(["6 clientes esperam atendimento"]);
  // Sorted before comparing, because the order of the names in the text does not matter.
  expect(waiting[0].body!.split(", ").sort()).toEqual([1, 2, 3, 4, 5, 6].map((number) => `Cliente ${number}`));
});

it("tells colleagues of a customer whose operator has not come for an hour, or has left his computer on", async () => {
  const id = rita("A festa é hoje").case!.id!;
  await act(camila, id, "assign", { operatorId: "camila" });
  // Counts only what is new since the call. The steps reach 30, 61 and 71 minutes: the middle one
  // passes the hour, and the last shows that the notice comes once.
  const told = () => {
    const before = heard(bruno).length;
    for (const wait of [30, 31, 10]) {
      later(wait * 60 * SECOND);
      lookAfter(system);
    }
    return heard(bruno).slice(before);
  };
  expect(told()).toEqual(["Rita espera atendimento"]);
  // From here the operator counts as present, yet does nothing for over an hour, and the colleague
  // is told all the same.
  await present(camila);
  await send(camila, id, "Já vejo");
  rita("E então?");
  expect(told()).toEqual(["Rita espera atendimento"]);
  await send(camila, id, "Está a caminho");
  rita("E o bolo?");
  // Having read the message is a sign that somebody is there, so the colleague hears nothing in
  // the same 71 minutes.
  await post(camila, `${id}/messages/list`, { markRead: true });
  expect(told()).toEqual([]);
  await send(camila, id, "Chega às 15h");
  // Thanks need no answer, so nobody is called for them.
  rita("Muito obrigada!");
  expect(told()).toEqual([]);
});

it("rings for others when the customer of an operator who was switched off writes", async () => {
  const id = rita("A festa é hoje").case!.id!;
  await act(camila, id, "assign", { operatorId: "camila" });
  await present(bruno);
  // The whole operator record is sent back with one field changed; the colleague does it, as the
  // operator himself may be gone.
  await companies.call(bruno, "PUT", "/supportcenter/operators/op-camila", {
    operator: { ...system.records(OperatorSchema).get("op-camila"), active: false },
  });
  // It is the upkeep that takes the case from the operator who was switched off and rings for the
  // one who is present.
  lookAfter(system);
  const { operatorId, ringOperatorId } = casesOf(system).get(id);
  expect([operatorId, ringOperatorId]).toEqual([undefined, "bruno"]);
});

it("tells colleagues again of a customer whom somebody took, and who comes back to the queue unanswered", async () => {
  const id = rita("A festa é hoje").case!.id!;
  await act(camila, id, "assign", { operatorId: "camila" });
  await companies.call(bruno, "PUT", "/supportcenter/operators/op-camila", {
    operator: { ...system.records(OperatorSchema).get("op-camila"), active: false },
  });
  lookAfter(system);
  // One notice from the first message and a second from the return to the queue. Having been
  // assigned in between makes it a new wait, although the customer wrote only once.
  expect(heard(bruno)).toEqual(["Rita espera atendimento", "Rita espera atendimento"]);
});

it("does not find the former owner of a number again, once an operator has taken him from the contact", async () => {
  system.records(PersonSchema).create({ name: "Dono antigo", contacts: [{ phone: "31991110001" }] }, "antigo");
  const { visitorId = "", personId } = rita("Oi").case!;
  // The telephone number alone has linked the contact to the person who once had it.
  expect(personId).toBe("antigo");
  // Empty strings clear the link, and the mask limits the change to these two fields. The server
  // must remember that it was cleared by hand, or the next message would find the person by his
  // number again.
  await companies.call(camila, "PUT", `/supportcenter/visitors/${visitorId}`, {
    visitor: { id: visitorId, personId: "", personName: "" },
    updateMask: { paths: ["person_id", "person_name"] },
  });
  expect(rita("Meu CPF é …").case!.personId ?? "").toBe("");
});

it("writes to a customer at her new number, and not to whoever has the former one by now", async () => {
  const people = system.records(PersonSchema);
  // The id is taken out, so that the rest can be written back with the changed contact. The
  // contact keeps its own id "c", which marks the new number as the successor of the old.
  const { id: personId, ...person } = people.create({ name: "Rita", contacts: [{ id: "c", phone: "31991110001" }] });
  const { id = "", visitorId } = rita("Avisem quando o relógio ficar pronto").case!;
  later(HOUR);
  people.update(personId!, { ...person, contacts: [{ id: "c", phone: "(31) 98000-9999" }] });
  const recipientOf = async (caseId: string) =>
    (await send(camila, caseId, "Seu relógio está pronto")).channelMetadata?.address;
  // The number is brought into one form: "(31) 98000-9999" in the record becomes 31980009999 as
  // the address.
  expect(await recipientOf(id)).toBe("31980009999");
  await act(camila, id, "close");
  later(25 * HOUR);
  // A conversation begun from the contact's page, after the old one is over, has to choose the new
  // number as well, though the contact first wrote from the old one.
  const path = `/supportcenter/visitors/${visitorId}/conversation`;
  const { conversationId } = await companies.call<{ conversationId: string }>(camila, "POST", path, { visitorId });
  expect(await recipientOf(conversationId)).toBe("31980009999");
  await act(camila, conversationId, "close");
  later(25 * HOUR);
  // Somebody writes from the former number. The staff is warned in the conversation, and the
  // answer goes to the number that wrote, not to the one in the record.
  const other = rita("Quem é você?").case!.id!;
  expect((await messages(other)).map(({ content }) => content).join()).toContain("não está mais no cadastro de Rita");
  expect(await recipientOf(other)).toBe("31991110001");
});

it("takes who shares a telephone for the customer of her name, and for none where the name tells nothing", () => {
  const people = system.records(PersonSchema);
  const make = (name: string, phone: string) => people.create({ name, contacts: [{ id: "c", phone }] }).id;
  // The mother is stored first under the same number, so taking the first match would give the
  // wrong person.
  const [, daughter] = ["Ana Souza", "Bia Souza"].map((name) => make(name, "31991110007"));
  for (const name of ["Padaria Sol", "Mercado Lua"]) make(name, "31991110008");
  // Two persons alike in name and number cannot be told apart, and the one stored first is
  // expected.
  const [twin] = ["Caio Reis", "Caio Reis"].map((name) => make(name, "31991110009"));
  const personOf = (address: string, name: string) =>
    receive(system, { channelId: "zap", address, name, content: "Oi" }).case!.personId || undefined;
  // The first name is enough, and the sign behind it does no harm.
  expect(personOf("31991110007", "Bia ✨")).toBe(daughter);
  // The name fits neither of the two companies that share the number, so the contact stays without
  // a person instead of getting one by chance.
  expect(personOf("31991110008", "Contador Rui")).toBeUndefined();
  expect(personOf("31991110009", "Caio")).toBe(twin);
});

it("takes nobody for a customer whose number a colleague has changed to his own, until it has stood there long enough", () => {
  const people = system.records(PersonSchema);
  const { id, ...person } = people.create({ name: "Rita Prado", contacts: [{ id: "c", phone: "31991110009" }] });
  // Puts the number from which rita() writes into the record of a customer who had another one
  // until now.
  people.update(id!, { ...person, contacts: [{ id: "c", phone: "31991110001" }] });
  // A number changed a moment ago is no proof of who writes, or whoever can edit a record could
  // have a stranger taken for its owner.
  expect(rita("Quanto eu devo?").case!.personId ?? "").toBe("");
  // 31 days later the same number counts, although nothing else has changed.
  later(31 * 24 * HOUR);
  expect(rita("Mudei de número").case!.personId).toBe(id);
});

it("says in the conversation that only the staff takes a number for the customer's", async () => {
  const told = async (id = "") =>
    (await messages(id)).filter(({ content }) => content?.includes("foi a equipe que o ligou"));
  const own = rita("Bom dia").case!;
  const { id: personId } = system.records(PersonSchema).create({ name: "Ivo", contacts: [{ phone: "31991110002" }] });
  const phone = { channel: "CHANNEL_WHATSAPP", externalId: "31991110003" };
  const path = `/supportcenter/visitors/${own.visitorId}/identities`;
  // A colleague adds a second number to the contact by hand. This alone brings no notice; it comes
  // when somebody writes from that number.
  await companies.call(bruno, "POST", path, { visitorId: own.visitorId, identity: phone });
  expect(await told(own.id)).toEqual([]);
  // Two messages, but one notice in the conversation.
  for (const content of ["Mudei de endereço", "Rua do Amigo, 7"]) rita(content, { address: "31991110003" });
  expect(await told(own.id)).toHaveLength(1);
  // Here the link is made in another way: a conversation opened by the staff ties a number to a
  // person whose record holds a different one.
  const body = { channelId: "zap", recipient: "31991110004", name: "Ivo", personId, content: "Oi" };
  const { case: other } = await companies.call<{ case: CaseJson }>(bruno, "POST", "/supportcenter/cases", body);
  rita("Mudei de endereço", { address: "31991110004" });
  expect(await told(other.id)).toHaveLength(1);
  // A stranger whom nobody has linked brings no notice, until the contacts are merged below.
  const second = rita("Oi", { address: "31991110005" }).case!;
  expect(await told(second.id)).toEqual([]);
  const merge = { targetId: own.visitorId, sourceId: second.visitorId };
  await companies.call(bruno, "POST", "/supportcenter/visitor-merges", merge);
  for (const id of [own.id!, second.id!]) await act(bruno, id, "close");
  // The conversations that were open at the merge are over, so the notice has to appear in a new
  // one too. The message from the first number after it adds no second notice.
  later(10 * 24 * HOUR);
  expect(await told(rita("Mudei de endereço", { address: "31991110005" }).case!.id)).toHaveLength(1);
  expect(await told(rita("Bom dia").case!.id)).toHaveLength(1);
});

it("takes the word with which people leave mailings, whatever way the last one took", () => {
  // Two contact entries of one person. The word sent by telephone counts for the e-mail address in
  // the same entry, while the address of the other entry goes on getting mailings.
  const contacts = [{ email: "rita@x.example", phone: "31991110001" }, { email: "financeiro@x.example" }];
  system.records(PersonSchema).create({ name: "Rita", contacts });
  rita("SAIR");
  const addresses = ["31991110001", "rita@x.example", "financeiro@x.example"];
  expect(addresses.map((address) => refusesMailings(system, address))).toEqual([true, true, false]);

  const { id: personId } = system
    .records(PersonSchema)
    .create({ name: "Caio", contacts: [{ email: "caio@x.example" }] });
  const caio = (content: string) => receive(system, { channelId: "insta", address: "caio_b", name: "Caio", content });
  const visitorId = caio("Oi").case!.visitorId!;
  // Linked by hand, because an Instagram handle leads to no person. The refusal has to reach the
  // person's e-mail address through this link.
  visitorsOf(system).update(visitorId, { ...visitorsOf(system).get(visitorId), personId });
  // Names one particular thing, the bill, so it is no farewell to the mailings; the sentence
  // below, about the messages as such, is.
  caio("Não quero mais receber o boleto");
  expect(refusesMailings(system, "caio@x.example")).toBe(false);
  caio("Não quero mais receber essas mensagens.");
  expect(refusesMailings(system, "caio@x.example")).toBe(true);
});

it("asks whether two contacts stay blocked, and gives each his own state back", async () => {
  const [known, fresh] = [
    rita("Oi").case!.visitorId!,
    receive(system, { channelId: "mail", address: "rita@x.example", content: "Quero 40 cestas" }).case!.visitorId!,
  ];
  visitorsOf(system).update(known, { ...visitorsOf(system).get(known), blocked: true });
  // The blocked contact goes into one that is not blocked, and the request says outright that the
  // block shall end.
  const merge = { targetId: fresh, sourceId: known, unblock: true };
  const { auditId } = await companies.call<{ auditId: string }>(camila, "POST", "/supportcenter/visitor-merges", merge);
  // The same number was blocked a moment ago; a dropped message would give no case at all.
  expect(rita("Posso pagar hoje").case?.id).toBeTruthy();
  await companies.call(camila, "POST", `/supportcenter/visitor-merges/${auditId}/revert`);
  // Undoing the merge brings back the block of the one, and does not spread it to the other.
  expect([known, fresh].map((id) => Boolean(visitorsOf(system).get(id).blocked))).toEqual([true, false]);
});

it("gives a case that two take in the same second to one, and tells the other who has it", async () => {
  const id = rita("Oi").case!.id!;
  // Both send "-" as the operator they expect to find. The server compares it with the present
  // one, so the second request fails instead of taking the case from the first.
  const take = (context: Context) =>
    act(context, id, "assign", { operatorId: context.user.id, expectedOperatorId: "-" });
  const results = await Promise.all([outcome(take(camila)), outcome(take(bruno))]);
  expect(results).toEqual(["done", "CASE_TAKEN: Camila Nogueira assumiu este atendimento."]);
  await act(bruno, id, "join");
  await post(bruno, `${id}/notes`, { content: "Ela já comprou conosco" });
  expect(await spoken(id)).toEqual(["Oi", "Abrimos às 8h.", "Ela já comprou conosco"]);
  const [{ visitorId = "" }] = (await list(bruno, { queue: "mine" })).caseList!;
  // The customer's view has the automatic reply but not the internal note, which the operators see
  // above.
  expect(customerMessages(system, { visitorId }, id).messages.map(({ content }) => content)).toEqual([
    "Oi",
    "Abrimos às 8h.",
  ]);
  expect(customerCases(system, { visitorId })).toMatchObject([{ id, open: true }]);
  // A foreign visitor gets the same answer as for a case that does not exist, and so does an empty
  // person id, which must not match all the cases without a person.
  expect(() => customerMessages(system, { visitorId: "outro" }, id)).toThrow("Não encontramos");
  expect(() => customerCases(system, { personId: "" })).toThrow("Não encontramos");
});

it("answers at night once, and shows in the morning who has waited longest", async () => {
  for (const number of [1, 2, 3, 4, 5]) {
    receive(system, {
      channelId: "zap",
      address: `3199111000${number}`,
      name: `Cliente ${number}`,
      content: "Estão abertos?",
    });
    // A minute apart, so that the order of waiting is beyond doubt.
    later(60 * SECOND);
  }
  // Has the number of the first customer, so it joins that case: the count stays at five, no
  // second automatic reply goes out, and the wait still counts from the first message.
  rita("Alguém aí?");
  const { caseList = [], inboxCount } = await list(camila, {
    queue: "inbox",
    filter: { orderBy: [{ fieldName: "waitingSince" }], limit: 50 },
  });
  expect(inboxCount).toBe(5);
  expect(caseList.map(({ visitorName }) => visitorName)).toEqual([
    "Cliente 1",
    "Cliente 2",
    "Cliente 3",
    "Cliente 4",
    "Cliente 5",
  ]);
  expect(await spoken(caseList[0].id!)).toEqual(["Estão abertos?", "Abrimos às 8h.", "Alguém aí?"]);
  // What she has pinned stands on the first page, however long the queue.
  await companies.call(camila, "PUT", "/supportcenter/operators/me/preferences", {
    preferences: { pinnedCaseIds: [caseList[4].id] },
  });
  // Two places on the page: the pinned case takes the first, although it has waited the shortest,
  // and the sorted queue goes on behind it.
  const page = await list(camila, { queue: "inbox", filter: { orderBy: [{ fieldName: "waitingSince" }], limit: 2 } });
  expect(page.caseList!.map(({ visitorName }) => visitorName)).toEqual(["Cliente 5", "Cliente 1"]);
});

it("lets only templates through on the official WhatsApp once the customer has been silent for a day", async () => {
  const id = rita("Quero um orçamento", { channelId: "oficial" }).case!.id!;
  await send(camila, id, "Preparo já.");
  // One hour past the day that WhatsApp allows for free text, counted from the customer's last
  // message and not from our answer.
  later(25 * HOUR);
  expect(await outcome(send(camila, id, "Segue o orçamento"))).toContain("modelo aprovado");
  // The console learns of the lock beforehand, so it need not wait for a refused message.
  const { channels } = await post<{ channels: { sentMessageLocked: boolean }[] }>(camila, `${id}/reply-channels`);
  expect(channels[0]).toMatchObject({ channelId: "oficial", sentMessageLocked: true });
  // Asked by channel and recipient instead of by case, as for a conversation that is yet to begin;
  // the answer is the same.
  const { templates, sentMessageLocked } = await post<ListCaseTemplatesResponseJson>(camila, "templates", {
    channelId: "oficial",
    recipient: "31991110001",
  });
  expect(sentMessageLocked).toBe(true);
  const { name: templateName } = templates!.find(({ name }) => name === "pedido_pronto_retirada")!;
  // An approved template passes while free text is refused; one that is not approved is turned
  // down with a reason of its own.
  expect(await outcome(send(camila, id, "Pronto!", { templateName }))).toBe("done");
  expect(await outcome(send(camila, id, "Promoção", { templateName: "aviso_promocao" }))).toContain(
    "não está aprovado",
  );
  // A new word of the customer opens the day again, and plain text goes through.
  rita("Ainda espero", { channelId: "oficial" });
  expect(await outcome(send(camila, id, "Segue o orçamento"))).toBe("done");
});

it("merges two conversations of one person and parts them again, each with its own messages and files", async () => {
  const file = {
    name: "lista.txt",
    contentType: "text/plain",
    base64Content: Buffer.from("queijo").toString("base64"),
  };
  let [byMail, byInsta] = ["", ""];
  // Fourteen messages by mail go into one case, and nine on Instagram into another, the first of
  // them with a file.
  for (let index = 0; index < 14; index++)
    byMail = receive(system, { channelId: "mail", address: "rita@x.example", name: "Rita", content: `m${index}` }).case!
      .id!;
  for (let index = 0; index < 9; index++)
    byInsta = receive(system, {
      channelId: "insta",
      address: "rita_a",
      name: "Rita",
      content: `i${index}`,
      files: index ? [] : [file],
    }).case!.id!;
  const { auditId } = await companies.call<{ auditId: string }>(camila, "POST", "/supportcenter/cases/merges", {
    targetId: byMail,
    sourceId: byInsta,
    mergeVisitors: true,
  });
  // 14 and 9 messages; neither channel has an automatic reply, so nothing else is counted.
  expect(await spoken(byMail)).toHaveLength(23);
  // Who still has the old one open writes into the one that goes on.
  await send(camila, byInsta, "Juntei as suas conversas", { channelId: "mail" });
  expect((await list(camila)).caseList).toMatchObject([{ id: byMail, interactionCount: 24 }]);
  // Written on Instagram after the merge, it lands in the common case and has to find its way back
  // when they part.
  receive(system, { channelId: "insta", address: "rita_a", content: "Obrigada" });

  await companies.call(camila, "POST", `/supportcenter/cases/merges/${auditId}/revert`);
  // The answer sent by mail stays with the mail, 14 and 1. The late word goes with Instagram, 9
  // and 1.
  expect([(await spoken(byMail)).length, (await spoken(byInsta)).length]).toEqual([15, 10]);
  const fileId = (await messages(byInsta)).find(({ attachments }) => attachments?.length)!.attachments![0].fileId!;
  const links = async (id: string) =>
    (await post<{ links: object[] }>(camila, `${id}/attachments/links`, { fileIds: [fileId] })).links.length;
  // The file can be opened only through the case to which its message has returned.
  expect([await links(byInsta), await links(byMail)]).toEqual([1, 0]);
  later(25 * HOUR);
  // Undoing what is already undone counts as done, so a repeated click does no harm.
  expect(await outcome(companies.call(camila, "POST", `/supportcenter/cases/merges/${auditId}/revert`))).toBe("done");
});

it("goes on in the case into which a conversation went, and answers each contact where he wrote last", async () => {
  const write = (channelId: string, address: string, content: string) =>
    receive(system, { channelId, address, name: "Lúcio", content }).case!;
  // The ways to answer, best one first, as channel and recipient in one string.
  const ways = async (id: string) =>
    (await post<{ channels: CaseReplyChannelJson[] }>(camila, `${id}/reply-channels`)).channels.map(
      ({ channelId, recipient }) => `${channelId} ${recipient}`,
    );
  const target = write("mail", "lucio@x.example", "Bom dia").id!;
  const source = write("insta", "lucio_a", "Oi").id!;
  expect(await ways(target)).toEqual(["mail lucio@x.example"]);
  await companies.call(camila, "POST", "/supportcenter/cases/merges", { targetId: target, sourceId: source });
  // The source case no longer takes messages; what its customer writes goes on in the target.
  expect(write("insta", "lucio_a", "Chegou?").id).toBe(target);
  // The channel of the latest message moves to the front, and an answer without a given channel
  // takes it.
  expect(await ways(target)).toEqual(["insta lucio_a", "mail lucio@x.example"]);
  expect(await send(camila, target, "Chegou!")).toMatchObject({ channel: "CHANNEL_INSTAGRAM", channelId: "insta" });
  await send(camila, target, "Segue a nota", { channelId: "mail", recipient: "lucio@x.example" });

  // They may be two people after all: each sees what was said with him.
  const seenBy = (channel: ChannelJson, address: string) =>
    customerMessages(system, { visitorId: findVisitor(system, channel, address)!.id! }, target).messages.map(
      ({ content }) => content,
    );
  // Only the cases were merged, not the contacts, so each side must see no word of the other,
  // although all of them stand in one conversation.
  expect(seenBy("CHANNEL_INSTAGRAM", "lucio_a")).toEqual(["Oi", "Chegou?", "Chegou!"]);
  expect(seenBy("CHANNEL_EMAIL", "lucio@x.example")).toEqual(["Bom dia", "Segue a nota"]);
  // The first message came by mail. Quoting it on Instagram would show one person the words of the
  // other, so it is refused.
  const [{ id: replyToInteractionId }] = await messages(target);
  const quoting = { channelId: "insta", replyToInteractionId };
  expect(await outcome(send(camila, target, "Sim", quoting))).toContain("de outra pessoa");

  await act(camila, target, "resolve");
  // A resolved case goes on when its customer writes; a closed one, a day later, gives way to a
  // new case.
  expect(write("insta", "lucio_a", "Obrigado").id).toBe(target);
  await act(camila, target, "close");
  later(25 * HOUR);
  expect(write("insta", "lucio_a", "Outra coisa").id).not.toBe(target);
});

it("joins two contacts, tells it in their conversation, and parts them again from there", async () => {
  const [a, b] = ["mail", "insta"].map(
    (channelId) =>
      receive(system, { channelId, address: `rita@${channelId}.example`, name: channelId, content: "Oi" }).case!,
  );
  const told = (id?: string) =>
    visitorsOf(system)
      .get(id!)
      .customData?.map(({ title, content }) => [title, content]);
  // Gives each contact an entry of its own, so that it can be seen what the merge adds and what
  // the undoing takes away.
  const tell = (id: string | undefined, title: string, content: string) =>
    visitorsOf(system).update(id!, { ...visitorsOf(system).get(id!), customData: [{ title, content }] });
  tell(a!.visitorId, "Plano", "Ouro");
  tell(b!.visitorId, "Pedidos", "12");
  await companies.call(camila, "POST", "/supportcenter/visitor-merges", {
    targetId: a!.visitorId,
    sourceId: b!.visitorId,
  });
  // The merges that can still be undone from this conversation: a message with merge_until carries
  // the audit id that the revert path needs.
  const ways = () =>
    messages(a!.id!).then((list) =>
      list.flatMap(({ channelMetadata: facts }) => (facts?.merge_until ? [facts.visitor_merge_audit_id] : [])),
    );
  const [auditId] = await ways();
  // The other conversation stays a case of its own but now belongs to the contact that remains.
  expect(casesOf(system).get(b!.id!).visitorId).toBe(a!.visitorId);
  expect(told(a!.visitorId)).toEqual([
    ["Plano", "Ouro"],
    ["Pedidos", "12"],
  ]);
  await companies.call(camila, "POST", `/supportcenter/visitor-merges/${auditId}/revert`);
  // The case is back with its former contact, and the offer to undo has gone from the
  // conversation.
  expect([casesOf(system).get(b!.id!).visitorId, await ways()]).toEqual([b!.visitorId, []]);
  expect(told(a!.visitorId)).toEqual([["Plano", "Ouro"]]);
});

it("answers a merged contact where he wrote last, and gives each his own words back once they are parted", async () => {
  const write = (address: string, content: string, name = "") =>
    receive(system, { channelId: "zap", address, name, content }).case!;
  const [vera, otavio] = ["31991110009", "31991110010"];
  const [a, b] = [write(vera!, "Bom dia", "Vera"), write(otavio!, "Oi", "Otávio")];
  // Both conversations are over, so the next message begins a new case under the merged contact,
  // in which the words of the two will mix.
  for (const { id } of [a, b]) await act(camila, id!, "close");
  later(25 * HOUR);
  const { auditId } = await companies.call<{ auditId: string }>(camila, "POST", "/supportcenter/visitor-merges", {
    targetId: a.visitorId,
    sourceId: b.visitorId,
  });
  // The next message gets a later time than the merge.
  later(SECOND);
  const mixed = write(otavio!, "Meu CPF é 123, pode mandar o boleto?").id!;
  const sentTo = async (id: string, content: string) => (await send(camila, id, content)).channelMetadata!.address;
  // The contact that remains has the other number, yet the answer goes to the one that wrote last.
  expect(await sentTo(mixed, "Segue o boleto")).toBe(otavio);
  // The other number can be chosen, and whoever writes from it is answered there.
  expect((await send(camila, mixed, "Oi, Vera", { recipient: vera })).channelMetadata!.address).toBe(vera);
  // The first number writes into the same case, and the answers turn to it from then on.
  expect(write(vera!, "E o meu pedido?").id).toBe(mixed);
  expect(await sentTo(mixed, "Sai hoje")).toBe(vera);
  write(vera!, "Obrigada, e a nota?");

  await companies.call(camila, "POST", `/supportcenter/visitor-merges/${auditId}/revert`);
  // The mixed case began with words from the second number, so it goes to that contact, under its
  // own name.
  expect(casesOf(system).get(mixed)).toMatchObject({ visitorId: b.visitorId, visitorName: "Otávio" });
  // Sorted by number: what came from this one or was sent to it stays, together with the automatic
  // reply.
  expect(await spoken(mixed)).toEqual(["Meu CPF é 123, pode mandar o boleto?", "Abrimos às 8h.", "Segue o boleto"]);
  // The words of the other contact have moved to a case of their own, in which this new message
  // joins them.
  const own = write(vera!, "Alô?").id!;
  expect(await spoken(own)).toEqual(["Oi, Vera", "E o meu pedido?", "Sai hoje", "Obrigada, e a nota?", "Alô?"]);
  // Two unread, because two messages came after the last answer, "Sai hoje". The operator who
  // answered in the mixed case keeps this one too.
  expect(casesOf(system).get(own)).toMatchObject({ visitorId: a.visitorId, operatorId: "camila", unreadCount: 2 });
  expect(await sentTo(mixed, "Chegou?")).toBe(otavio);
});

it("does to a merged contact's other half what somebody does who has not heard of the merge", async () => {
  const [a, b] = [
    rita("Oi").case!,
    receive(system, { channelId: "mail", address: "r@x.example", content: "Oi" }).case!,
  ];
  await companies.call(camila, "POST", "/supportcenter/visitor-merges", {
    targetId: a.visitorId,
    sourceId: b.visitorId,
  });
  // Names the contact that went into the other. A console that still shows the old one must not
  // change a record that no longer counts, so the block lands on the one that remains.
  await companies.call(bruno, "PUT", `/supportcenter/visitors/${b.visitorId}`, {
    visitor: { blocked: true },
    updateMask: { paths: ["blocked"] },
  });
  expect(visitorsOf(system).get(a.visitorId!).blocked).toBe(true);
  // An empty object means the message was dropped: no case and no interaction.
  expect(receive(system, { channelId: "mail", address: "r@x.example", content: "Alô?" })).toEqual({});
  expect(await outcome(send(camila, a.id!, "Ainda está aí?"))).toContain("bloqueado");
});

it("parts a conversation from another with all that had gone into it before", async () => {
  const ids = ["a", "b", "c"].map(
    (name) =>
      receive(system, { channelId: "mail", address: `${name}@x.example`, name, content: `De ${name}` }).case!.id!,
  );
  // Returns the audit id, which is the handle for undoing exactly this merge.
  const merge = async (sourceId: string, targetId: string) =>
    (await companies.call<{ auditId: string }>(camila, "POST", "/supportcenter/cases/merges", { targetId, sourceId }))
      .auditId;
  const undo = (auditId: string) => companies.call(camila, "POST", `/supportcenter/cases/merges/${auditId}/revert`);
  // Counts the messages in a conversation that offer to undo a merge.
  const offered = async (id: string) =>
    (await messages(id)).filter(({ channelMetadata }) => channelMetadata?.merge_until).length;
  const [a, b, c] = ids as [string, string, string];
  // A chain: the first goes into the second, and the second with all it holds into the third.
  const first = await merge(a, b);
  const second = await merge(b, c);
  expect((await spoken(c)).sort()).toEqual(["De a", "De b", "De c"]);
  await undo(second);
  // After the later merge is undone, the middle case still has what it had taken in before, and
  // still offers to undo that; the third has only its own and offers nothing.
  expect([(await spoken(b)).sort(), await spoken(c), await offered(b), await offered(c)]).toEqual([
    ["De a", "De b"],
    ["De c"],
    1,
    0,
  ]);
  await undo(first);
  expect([await spoken(a), await spoken(b), await offered(b)]).toEqual([["De a"], ["De b"], 0]);
});

it("gives each conversation its own turn back, and leaves a contact blocked who was blocked since", async () => {
  const write = (channelId: string, address: string, content: string) =>
    receive(system, { channelId, address, name: "Rita", content }).case!;
  const answered = write("mail", "rita@x.example", "Bom dia");
  // Answered, so this conversation has nothing unread and nobody waiting, in contrast to the other
  // with two messages open.
  await send(camila, answered.id!, "Bom dia, Rita!");
  write("insta", "rita_a", "Oi");
  const waiting = write("insta", "rita_a", "Alguém aí?");
  const { auditId } = await companies.call<{ auditId: string }>(camila, "POST", "/supportcenter/cases/merges", {
    targetId: answered.id,
    sourceId: waiting.id,
    mergeVisitors: true,
  });
  const state = (id?: string) => {
    const { unreadCount = 0, waitingSince } = casesOf(system).get(id!);
    return [unreadCount, Boolean(waitingSince)];
  };
  // The merged case takes over the wait of the source, or the unanswered customer would be
  // forgotten.
  expect(state(answered.id)).toEqual([2, true]);
  const visitors = [answered, waiting].map(({ visitorId }) => visitorId!);
  // Blocked while the two are one contact, so the block is meant for both and must outlast the
  // parting.
  visitorsOf(system).update(visitors[0]!, { ...visitorsOf(system).get(visitors[0]!), blocked: true });

  await companies.call(camila, "POST", `/supportcenter/cases/merges/${auditId}/revert`);
  expect([state(answered.id), state(waiting.id)]).toEqual([
    [0, false],
    [2, true],
  ]);
  expect(visitors.map((id) => visitorsOf(system).get(id).blocked)).toEqual([true, true]);
});

it("lets nobody who waits vanish into a case that is over, and rings for none that went into another", async () => {
  const merge = (sourceId?: string, targetId?: string) =>
    companies.call(camila, "POST", "/supportcenter/cases/merges", { targetId, sourceId });
  const over = rita("Obrigada!").case!;
  await act(camila, over.id!, "close");
  const waiting = receive(system, { channelId: "mail", address: "rita@x.example", content: "E a nota fiscal?" }).case!;
  // Merging the other way round would hide a waiting customer in a closed case. The refusal names
  // the direction that works: open #2, the waiting one, and merge #1 into it.
  expect(await outcome(merge(waiting.id, over.id))).toContain("Abra #2 e mescle #1 nele");
  expect((await list(camila, { queue: "inbox" })).caseList).toMatchObject([{ id: waiting.id }]);
  expect(await outcome(merge(over.id, waiting.id))).toBe("done");

  // Two departments and a channel without one make the server ask the customer first, which puts
  // the case into triage.
  for (const name of ["Vendas", "Financeiro"]) system.records(DepartmentSchema).create({ name });
  system.records(SupportChannelSchema).create({ name: "Geral", type: "CHANNEL_TELEGRAM" }, "geral");
  const asked = receive(system, { channelId: "geral", address: "rita", content: "Oi" }).case!;
  expect(asked).toMatchObject({ triageMode: true });
  await act(camila, waiting.id!, "assign", { operatorId: "camila" });
  await merge(asked.id, waiting.id);
  await present(bruno);
  // Longer than the five minutes after which an unanswered question about the department settles
  // itself. Its alarm must leave a merged case alone.
  later(6 * 60 * SECOND);
  expect(casesOf(system).get(asked.id!)).toMatchObject({ triageMode: true, mergedIntoCaseId: waiting.id });
  expect(casesOf(system).list({ match: { ringOperatorId: "bruno" } })).toEqual([]);
});

it("calls again for whoever waits once a merge is undone, and asks him again for a department", async () => {
  // Merges the case away, lets six minutes pass and undoes it. The alarms that were set before
  // have run out meanwhile, so the case depends on new ones.
  const undone = async (source: CaseJson) => {
    const target = receive(system, { channelId: "insta", address: "rita_a", content: "Oi" }).case!;
    const { auditId } = await companies.call<{ auditId: string }>(camila, "POST", "/supportcenter/cases/merges", {
      targetId: target.id,
      sourceId: source.id,
    });
    expect(casesOf(system).get(source.id!).ringOperatorId ?? "").toBe("");
    later(6 * 60 * SECOND);
    await companies.call(camila, "POST", `/supportcenter/cases/merges/${auditId}/revert`);
    // A function and not the case, so that the test can read the state again after more time has
    // passed.
    return () => casesOf(system).get(source.id!);
  };
  await present(bruno);
  const ringing = rita("Vocês abrem no sábado?").case!;
  expect(ringing.ringOperatorId).toBe("bruno");
  // Rings at once after the undoing, although the first ring ended with the merge.
  expect((await undone(ringing))().ringOperatorId).toBe("bruno");

  for (const name of ["Vendas", "Financeiro"]) system.records(DepartmentSchema).create({ name });
  system.records(SupportChannelSchema).create({ name: "Geral", type: "CHANNEL_TELEGRAM" }, "geral");
  const asked = await undone(receive(system, { channelId: "geral", address: "rita", content: "Oi" }).case!);
  // The question to the customer stands open again with its time beginning anew, and six minutes
  // later a department is chosen without him.
  expect(asked().triageMode).toBe(true);
  later(6 * 60 * SECOND);
  expect(asked().departmentName).toBeTruthy();
});

it("takes in what is answered on the company's own phone, and keeps the cases of a deleted channel", async () => {
  await present(bruno);
  const phone = system.records(SupportChannelSchema).get("zap");
  // Answers typed on the telephone bear no user, so the channel says to whom they are credited.
  system.records(SupportChannelSchema).update("zap", { ...phone, deviceReplyUserId: "camila" });
  const answer = { channelId: "zap", address: "31991110001", content: "Já chegou!", externalId: "w1" };
  // No conversation with this number exists yet, and an answer alone begins none.
  expect(receiveFromDevice(system, answer)).toBeUndefined();
  const { id = "" } = rita("O queijo chegou?").case!;
  // Delivered twice under the same external id, but stored once.
  for (let time = 0; time < 2; time++) receiveFromDevice(system, answer);
  const own = (await messages(id)).filter(({ authorId }) => authorId === "camila");
  expect(own).toMatchObject([{ content: "Já chegou!", authorName: "Camila Nogueira" }]);
  // An answer from the telephone does not take the case: it goes on waiting and ringing for an
  // operator.
  expect(casesOf(system).get(id)).toMatchObject({ ringOperatorId: "bruno", status: "CASE_STATUS_WAITING" });
  expect(() => receiveFromDevice(system, { ...answer, channelId: "oficial" })).toThrow("celular da empresa");

  const rest = { email: "rita@x.example" };
  // Gives the contact a second way to be reached before the channel is deleted; the answer below
  // then goes by mail.
  await companies.call(camila, "PUT", `/supportcenter/visitors/${casesOf(system).get(id).visitorId}`, {
    visitor: rest,
    updateMask: { paths: ["email"] },
  });
  await companies.call(camila, "DELETE", "/supportcenter/channels/zap");
  expect((await list(camila)).caseList).toMatchObject([{ id }]);
  expect(await send(camila, id, "Seguimos por aqui")).toMatchObject({ channelId: "mail" });
});

it("counts all conversations by a field, however many are listed", async () => {
  // One case on WhatsApp and two by mail, from two different addresses.
  for (const [index, channelId] of ["zap", "mail", "mail"].entries())
    receive(system, {
      channelId,
      address: channelId === "mail" ? `c${index}@x.example` : "31991110001",
      content: "Oi",
    });
  const { fields } = await companies.call<{ fields: { values: { value: string; count: number }[] }[] }>(
    camila,
    "POST",
    "/filters/facets",
    { module: "supportcenter.case", filter: {}, facetFields: ["channelOrigin"] },
  );
  // The larger group comes first. Number() also takes counts that arrive as text, as JSON writes
  // 64-bit figures.
  expect(fields[0]!.values.map(({ count }) => Number(count))).toEqual([2, 1]);
});

it("closes as spam, and blocks the contact, also what a colleague has just closed", async () => {
  const { id = "", visitorId = "" } = rita("Ganhe dinheiro em casa").case!;
  await act(bruno, id, "close");
  // The case is closed already; the request still has to mark it as spam and block the contact.
  expect(await act(camila, id, "close", { spam: true, block: true })).toMatchObject({
    status: "CASE_STATUS_CLOSED",
    spam: true,
  });
  expect(visitorsOf(system).get(visitorId).blocked).toBe(true);
});

it("goes on with a resolved case for a day, takes a figure as a rating, and then begins anew", async () => {
  await companies.call(camila, "PUT", "/supportcenter/config", {
    config: { csat: true },
    updateMask: { paths: ["csat"] },
  });
  const { id = "" } = rita("Meu pedido chegou?").case!;
  await send(camila, id, "Chegou!");
  expect(await act(camila, id, "resolve")).toMatchObject({ status: "CASE_STATUS_RESOLVED", operatorId: "camila" });
  // The figure becomes the rating and the rest its comment, and the case stays resolved.
  expect(rita("5 muito atenciosa").case).toMatchObject({
    id,
    csatRating: 5,
    csatComment: "muito atenciosa",
    status: "CASE_STATUS_RESOLVED",
  });
  later(HOUR);
  // The rating is given, so a second figure is an ordinary message and opens the case again.
  expect(rita("5").case).toMatchObject({ id, status: "CASE_STATUS_IN_SERVICE", reopenCount: 1 });
  // An order that begins with a number is no grade, and a grade with a complaint behind it is both.
  for (const [text, csatRating] of [
    ["2 caixas de queijo para amanhã às 8h, por favor", 5],
    ["3, veio quebrado", 3],
  ] as const) {
    // Resolved anew in each round. The first text keeps the rating of 5, as its figure counts
    // boxes; the second changes it to 3, and both open the case because they ask for something.
    await act(camila, id, "resolve");
    expect(rita(text)).toMatchObject({
      case: { csatRating, status: "CASE_STATUS_IN_SERVICE", unreadCount: 1 },
      interaction: { content: text },
    });
  }
  await act(camila, id, "resolve");
  later(25 * HOUR);
  lookAfter(system);
  const next = rita("Outra coisa");
  expect(next).toMatchObject({ isNewCase: true });
  // The new conversation has taken the place of the old one, so reopening would leave the customer
  // with two; the refusal names the one to use.
  expect(await outcome(act(camila, id, "reopen"))).toContain("já tem o atendimento #2");
});

it("leaves a case resolved when its customer says thanks, and still takes her grade", async () => {
  await companies.call(camila, "PUT", "/supportcenter/config", {
    config: { csat: true, resolvedNotice: true },
    updateMask: { paths: ["csat", "resolved_notice"] },
  });
  const { id = "" } = rita("Meu pedido chegou?").case!;
  await send(camila, id, "Chegou!");
  await act(camila, id, "resolve");
  // Polite words after the goodbye ask for nothing, and none of them counts as unread.
  for (const text of ["Não, obrigada!", "👍"])
    expect(rita(text).case).toMatchObject({ id, status: "CASE_STATUS_RESOLVED" });
  expect(casesOf(system).get(id).unreadCount ?? 0).toBe(0);
  // The channel may deliver a message twice.
  for (const _ of [1, 2])
    expect(rita("Muito bom, nota 4!", { externalId: "zap-1" }).case).toMatchObject({
      csatRating: 4,
      status: "CASE_STATUS_RESOLVED",
    });
  expect(rita("Obrigada").case).toMatchObject({ status: "CASE_STATUS_RESOLVED" });
  // A greeting is no thanks, so here the customer wants something and the case opens.
  expect(rita("Boa tarde").case).toMatchObject({ status: "CASE_STATUS_IN_SERVICE", unreadCount: 1 });
  // Resolved with a question still open. A no leaves nothing to do, so the case stays resolved.
  await send(camila, id, "O conserto fica em R$ 480. Podemos fazer?");
  await act(camila, id, "resolve");
  expect(rita("Não, obrigada").case).toMatchObject({ status: "CASE_STATUS_RESOLVED" });
  await act(camila, id, "reopen");
  await send(camila, id, "E só a limpeza, por R$ 80?");
  await act(camila, id, "resolve");
  // The same sign as above, but now it answers a question and means yes. Leaving the case resolved
  // would lose the order.
  expect(rita("👍").case).toMatchObject({ status: "CASE_STATUS_IN_SERVICE", unreadCount: 1 });
});

it("leaves a case resolved when the customer's mailbox answers the goodbye by itself", async () => {
  await companies.call(camila, "PUT", "/supportcenter/config", {
    config: { csat: true, resolvedNotice: true },
    updateMask: { paths: ["csat", "resolved_notice"] },
  });
  const write = (content: string, facts = {}) =>
    receive(system, { channelId: "mail", address: "rita@x.example", name: "Rita", content, facts }).case!;
  const { id = "" } = write("Bom dia");
  await act(camila, id, "resolve");
  // Begins with a figure that could pass for a rating of 3. The mark that the mailbox wrote it by
  // itself keeps it from being rated, counted as unread or reopening the case.
  const away = write("3 dias fora do escritório", { [BY_ITSELF]: "true" });
  expect([away.id, away.status, away.unreadCount ?? 0, away.csatRating ?? 0]).toEqual([
    id,
    "CASE_STATUS_RESOLVED",
    0,
    0,
  ]);
  expect(await spoken(id)).toContain("3 dias fora do escritório");
  // The automatic answer has not used up the rating, so the customer's own figure still counts.
  expect(write("5").csatRating).toBe(5);
  expect(write("Mais uma pergunta").status).toBe("CASE_STATUS_IN_SERVICE");
});

it("tells the company's channel of Slack of each customer who waits, once for each wait", async () => {
  const { store } = companies;
  // The token is stored sealed, and it is the key that the simulated Slack of this store accepts.
  const slackToken = seal(store, "settings", playedKey(store, "slack"));
  system.records(ConfigSchema).create({ nome: "Loja", suporte: { canalSlack: "#suporte" }, slackToken }, "loja");
  // Reads what has reached the simulated Slack, not what the support center believes to have sent.
  const posts = () => store.list("gateway.SlackMessage", "").map(({ data }) => String(data.text));
  // In this mode the message arrives but its confirmation does not, so the sender cannot know
  // whether to try again.
  switchCounterpart(store, "slack", { mode: "silent", seconds: 0 });
  rita("Alguém aí? <!channel>");
  later(SECOND);
  await vi.waitFor(() => expect(posts()).toHaveLength(1));
  // The angle brackets are escaped, or a customer could call everybody in the channel by writing
  // this.
  expect(posts()[0]).toMatch(/^Rita espera .*&lt;!channel&gt;$/);
  // Its answer was lost: the next try learns that the word is out.
  switchCounterpart(store, "slack", { mode: "ok" });
  rita("Oi?");
  later(120 * SECOND);
  // The alarm disappears once the sending is settled. Waiting for it is needed, as the request to
  // Slack runs in real time.
  await vi.waitFor(() =>
    expect(store.list("supportcenter.Alarm", "").some(({ data }) => data.name === "slack")).toBe(false),
  );
  // Neither the retry nor the customer's second message has led to a second post.
  expect(posts()).toHaveLength(1);
});

it("ends no conversation over words that its operator has not seen, unless it is spam", async () => {
  const { case: item, interaction: seen } = rita("Obrigada!");
  const id = item!.id!;
  await act(camila, id, "assign");
  // Lets the second message come later than the one the operator has seen.
  later(SECOND);
  const unseen = rita("Ah, e o boleto?").interaction!;
  // The console sends the id of the last message it has shown. A newer one from the customer stops
  // both ways to end the case, and the case stays unchanged.
  for (const step of ["resolve", "close"])
    expect(await outcome(act(camila, id, step, { seenMessageId: seen!.id }))).toContain("CUSTOMER_WROTE");
  expect(casesOf(system).get(id)).toMatchObject({ status: "CASE_STATUS_IN_SERVICE", unreadCount: 2 });
  expect(await outcome(act(camila, id, "resolve", { seenMessageId: unseen.id }))).toBe("done");
  // Spam is closed whatever else has arrived, even with the older id.
  expect(await outcome(act(camila, id, "close", { seenMessageId: seen!.id, spam: true }))).toBe("done");
});

it("brings an answer to whoever asked, also from a second number and on another channel", async () => {
  const own = rita("Quero um bolo").case!;
  const other = receive(system, { channelId: "zap", address: "31991110002", name: "Rita", content: "Oi" }).case!;
  const mail = receive(system, { channelId: "mail", address: "rita@x.example", content: "Um orçamento" }).case!;
  // From now on two cases belong to one contact, so the contact alone does not tell to which of
  // them a message belongs.
  await companies.call(camila, "POST", "/supportcenter/visitor-merges", {
    targetId: own.visitorId,
    sourceId: other.visitorId,
  });
  // The third number is known only from the record of the mail contact, and nothing has come from
  // it yet.
  await companies.call(camila, "PUT", `/supportcenter/visitors/${mail.visitorId}`, {
    visitor: { phone: "31991110003" },
    updateMask: { paths: ["phone"] },
  });
  await send(camila, own.id!, "Entrego hoje?");
  await send(bruno, other.id!, "Cancelo o outro?");
  await send(bruno, mail.id!, "São R$ 100. Fechamos?", { channelId: "zap" });
  // The other case was answered later, yet the question sent to this number was asked in the first
  // one.
  expect(rita("Sim").case!.id).toBe(own.id);
  expect(receive(system, { channelId: "zap", address: "31991110003", content: "Sim" }).case!.id).toBe(mail.id);
  // He is answered where he wrote last, though the number stood in the record of the other address.
  expect(await send(bruno, mail.id!, "Ótimo!")).toMatchObject({ channelId: "zap" });
});

it("gives a case to whoever answers, also if it was being passed to him, and to nobody else", async () => {
  await present(bruno, camila);
  const { id = "", visitorId } = rita("Oi").case!;
  // Writing to a contact for whom a case is still ringing takes that case instead of opening
  // another.
  await companies.call(camila, "POST", `/supportcenter/visitors/${visitorId}/conversation`, { message: "Olá!" });
  expect(casesOf(system).get(id)).toMatchObject({ operatorId: "camila", status: "CASE_STATUS_IN_SERVICE" });
  await act(camila, id, "transfer", { targetOperatorId: "bruno" });
  await send(bruno, id, "Aqui é o Bruno.");
  // Past the time after which an unanswered transfer goes back. The answer has counted as
  // accepting it, so nothing is returned.
  later(30 * SECOND);
  expect(casesOf(system).get(id).operatorId).toBe("bruno");
  const mail = receive(system, { channelId: "mail", address: "rita@x.example", content: "Oi" }).case!.id!;
  // The mail was still ringing; the operator of the source takes it over and the ringing ends.
  await post(bruno, "merges", { targetId: mail, sourceId: id });
  const { operatorId, ringOperatorId } = casesOf(system).get(mail);
  expect([operatorId, ringOperatorId]).toEqual(["bruno", undefined]);
});

it("lets the customer read once what two colleagues send in the same moment", async () => {
  const id = rita("Posso trocar?").case!.id!;
  await send(camila, id, "Em até 7 dias.");
  // The same text on the same way, with no word of the customer in between, is taken for a
  // mistake.
  expect(await outcome(send(bruno, id, "Em até 7 dias."))).toContain("Camila acabou de enviar");
  // After a new question the same answer is meant, and it goes out a second time.
  rita("E com a nota?");
  await send(bruno, id, "Em até 7 dias.");
  expect((await spoken(id)).filter((text) => text === "Em até 7 dias.")).toHaveLength(2);
  // Two people in one conversation are told the same.
  const other = receive(system, { channelId: "mail", address: "caio@x.example", content: "E eu?" }).case!.id!;
  await post(bruno, "merges", { targetId: id, sourceId: other });
  await send(camila, id, "Sim.", { channelId: "mail" });
  expect(await outcome(send(bruno, id, "Sim.", { channelId: "zap" }))).toBe("done");
});

it("returns a transfer that nobody accepts", async () => {
  await present(bruno, camila);
  const { id = "" } = rita("Nota fiscal").case!;
  await act(camila, id, "assign", { operatorId: "camila" });
  // Until the colleague accepts, the case stays with the one who passes it on, so it has somebody
  // at any moment.
  expect(await act(camila, id, "transfer", { targetOperatorId: "bruno", reason: "Fiscal" })).toMatchObject({
    operatorId: "camila",
    pendingOperatorId: "bruno",
    ringOperatorId: "bruno",
  });
  later(30 * SECOND);
  expect((await list(camila, { queue: "mine" })).caseList).toMatchObject([{ id, operatorId: "camila" }]);
  // After half a minute the offer is void, and the late yes learns who has the case; a second
  // offer can be accepted as usual.
  expect(await outcome(act(bruno, id, "accept-ring"))).toContain("Camila");
  await act(camila, id, "transfer", { targetOperatorId: "bruno" });
  expect(await act(bruno, id, "accept-ring")).toMatchObject({ operatorId: "bruno" });
});

it("lets the customer choose a department, and takes the usual one after five minutes", async () => {
  const departments = system.records(DepartmentSchema);
  // The department marked as default is the one chosen for customers who do not answer.
  departments.create({ name: "Vendas", operatorIds: ["op-bruno"], isDefault: true }, "vendas");
  departments.create({ name: "Financeiro", operatorIds: ["op-camila"] }, "financeiro");
  system.records(SupportChannelSchema).create({ name: "Geral", type: "CHANNEL_TELEGRAM" }, "geral");
  await present(bruno, camila);
  const write = (address: string, content: string) => receive(system, { channelId: "geral", address, content }).case!;
  const asked = write("rita", "Boleto");
  expect(asked).toMatchObject({ triageMode: true });
  // The figure depends on the order in which the departments are listed, so it is looked up
  // instead of assumed.
  const number = departments.list()[0].id === "financeiro" ? "1" : "2";
  // Created after the question went out. The customer answers the list he has read, so the figure
  // must not shift with the new entry.
  departments.create({ name: "Assistência" }, "nova");
  const placed = write("rita", number);
  expect(placed).toMatchObject({ departmentName: "Financeiro", ringOperatorId: "camila" });
  const silent = write("joao", "Oi");
  // Begins with a figure but is an order; taking it for a choice would send it to the second
  // department.
  expect(write("joao", "2 bolos para sábado, por favor")).toMatchObject({ triageMode: true });
  later(5 * 60 * SECOND);
  expect((await list(camila, { filter: { ids: [silent.id] } })).caseList).toMatchObject([
    { departmentName: "Vendas", ringOperatorId: "bruno" },
  ]);
});

it("takes back and changes only what the channel can take back and change", async () => {
  const { id = "" } = rita("Qual o preço?").case!;
  const price = await send(camila, id, "R$ 50");
  const edit = (interactionId?: string, content = "R$ 55") =>
    post<{ interaction: CaseInteractionJson }>(camila, `${id}/messages/edit`, { interactionId, content });
  // Quotes the message that is edited next.
  const answer = rita("Caro", { replyToInteractionId: price.id }).interaction!;
  await edit(price.id);
  // The quote in the later answer follows the edit, or the old price would live on there.
  expect((await messages(id)).find((message) => message.id === answer.id)?.replyPreview?.content).toBe("R$ 55");
  // One minute past the quarter of an hour in which WhatsApp lets a message be edited.
  later(16 * 60 * SECOND);
  expect(await outcome(edit(price.id))).toContain("15 minutos");
  const erase = (who: Context) => outcome(post(who, `${id}/messages/delete`, { interactionId: price.id }));
  // An administrator too may not take back the words of a colleague.
  expect(await erase(bruno)).toContain("Só quem escreveu");
  expect(await erase(camila)).toBe("done");
  const after = await messages(id);
  expect(after.at(-1)).toMatchObject({
    isSystem: true,
    // What somebody has read was said, as where to pay.
    content: expect.stringMatching(/^Camila.* apagou a sua mensagem.*, que dizia: R\$ 55$/),
  });
  // Looks through all that is left except the final notice, previews and quotes included. "R$ 5"
  // matches both the first price and the edited one.
  expect(JSON.stringify([after.slice(0, -1), (await list(camila)).caseList])).not.toContain("R$ 5");
  const mail = receive(system, { channelId: "mail", address: "rita@x.example", content: "Oi" }).case!;
  const sent = await send(camila, mail.id!, "Bom dia");
  // An e-mail that has gone out cannot be called back, so the server refuses instead of removing
  // only its own copy.
  expect(await outcome(post(camila, `${mail.id}/messages/delete`, { interactionId: sent.id }))).toContain(
    "não pode ser apagado",
  );
});

it("lets conversations end on a channel that was switched off, and opens no others there", async () => {
  const { id = "" } = rita("Quero 10 caixas").case!;
  await send(camila, id, "Qual o endereço de entrega?");
  const channels = system.records(SupportChannelSchema);
  channels.update("zap", { ...channels.get("zap"), active: false });
  // The conversation was open before the channel was switched off, so the customer is heard and
  // can be answered there.
  expect(rita("Rua das Flores, 12")).toMatchObject({ case: { id } });
  expect(await send(camila, id, "Anotado!")).toMatchObject({ channelId: "zap" });
  // Another address would mean a new case, and that is refused aloud instead of being dropped.
  expect(() => rita("Oi", { address: "31991110002" })).toThrow("não recebe mensagens");
  await act(camila, id, "resolve");
  // Resolving ends the exception: on an active channel this message would have reopened the case.
  expect(() => rita("Mais uma coisa")).toThrow("não recebe mensagens");
});

it("lets conversations end on a channel that was deleted", async () => {
  const { id = "" } = rita("Quero 10 caixas").case!;
  await send(camila, id, "Qual o endereço de entrega?");
  await companies.call(camila, "DELETE", "/supportcenter/channels/zap");
  // A deleted channel is treated like one that was switched off, as long as the conversation is
  // open.
  expect(rita("Rua das Flores, 12")).toMatchObject({ case: { id } });
  expect(await send(camila, id, "Anotado!")).toMatchObject({ channelId: "zap" });
  expect(() => rita("Oi", { address: "31991110002" })).toThrow("não recebe mensagens");
  await act(camila, id, "resolve");
  expect(() => rita("Mais uma coisa")).toThrow("não recebe mensagens");
});

it("drops what blocked contacts write, and tells why a message did not arrive", async () => {
  // Sets how the simulated customer behind the usual number behaves; his blocking the company
  // shows only in the delivery.
  setHabits(system, "cliente-1", { blocks: true });
  const { case: item } = rita("Oi");
  const { id } = await send(camila, item!.id!, "Olá");
  later(SECOND);
  expect((await messages(item!.id!)).find((message) => message.id === id)?.channelMetadata).toMatchObject({
    delivery_status: "FAILED",
    delivery_detail: "O contato bloqueou a empresa.",
  });
  await act(camila, item!.id!, "close", { spam: true, block: true });
  // The other direction: now the company has blocked the contact, and what he writes leaves no
  // trace.
  expect(rita("Oi?")).toEqual({});
  // The customer's greeting, the automatic reply and the answer that failed.
  expect(await spoken(item!.id!)).toHaveLength(3);
});

it("lets a customer wait whom the answer has not reached, also if the conversation was ended with it", async () => {
  setHabits(system, "cliente-1", { hasNoWhatsApp: true });
  const { id = "" } = rita("Chega hoje?").case!;
  // The clock stands still, so this is the very moment at which the customer's message was stored.
  const asked = Date.now();
  later(SECOND);
  for (const text of ["Chega sim.", "Até as 18h."]) await send(camila, id, text);
  // Resolved before the failure is known, which comes with the alarm a second later.
  await act(camila, id, "resolve");
  later(SECOND);
  // The failure opens the case again, and the wait counts from the customer's question, as if
  // nothing had been answered.
  expect(casesOf(system).get(id)).toMatchObject({
    status: "CASE_STATUS_IN_SERVICE",
    operatorId: "camila",
    waitingSince: new Date(asked).toISOString(),
  });
  expect(heard(camila).at(-1)).toBe("Rita");
});

it("sends nothing through a connection that is away, and says so", async () => {
  const { id = "" } = rita("Oi").case!;
  const { id: interactionId } = await send(camila, id, "São R$ 10");
  const connections = system.records(IntegrationSchema);
  connections.update("balcao", { ...connections.get("balcao"), status: "INTEGRATION_STATUS_DISCONNECTED" });
  // Refused before anything is stored, which the check of the whole conversation further down
  // relies on.
  expect(await outcome(send(camila, id, "Olá"))).toContain("está desconectada");
  // Taken back here, it would still stand on his telephone.
  expect(await outcome(post(camila, `${id}/messages/delete`, { interactionId }))).toContain("está desconectada");
  // A connection that was deleted has its own message, since connecting it again is no longer
  // possible.
  connections.hide("balcao");
  expect(await outcome(send(camila, id, "Olá"))).toContain("foi excluída");
  expect((await spoken(id)).join()).not.toContain("Olá");
  // Companies without a mailbox of their own write through the system's.
  const channels = system.records(SupportChannelSchema);
  // Points the mailbox at the sender that belongs to the system and has no connection record in
  // the company.
  channels.update("mail", { ...channels.get("mail"), integrationId: SYSTEM_SENDER.id });
  const mail = receive(system, { channelId: "mail", address: "rita@x.example", content: "Oi" }).case!;
  expect(await outcome(send(camila, mail.id!, "Olá"))).toBe("done");
});

it("shares phrases only after three operators used them, and none that say something about a customer", async () => {
  const phrases = async () =>
    (await companies.call<{ equipe?: { text: string }[] }>(camila, "GET", "/supportcenter/operators/me/phrases"))
      .equipe ?? [];
  // A customer's message goes before each answer, or the same text from a second operator would be
  // refused as a double.
  const answer = async (context: Context, text: string) => send(context, rita("Oi").case!.id!, text);
  for (const context of [camila, bruno])
    for (const text of ["Bom dia, em que posso ajudar?", "Seu Pix é 31 98888"]) await answer(context, text);
  // Two operators have used both phrases by now, one short of what is needed.
  expect(await phrases()).toEqual([]);
  const admin = companies.as("loja.admin");
  // The third writes the greeting with a small letter. Phrases are compared without regard to
  // case, and the latest spelling is the one shown.
  for (const text of ["bom dia, em que posso ajudar?", "Seu Pix é 31 98888"]) await answer(admin, text);
  // The other phrase has its three users too, but its figures could belong to a customer, so it is
  // held back.
  expect((await phrases()).map(({ text }) => text)).toEqual(["bom dia, em que posso ajudar?"]);
});

it("finds a case by its number before all others, also one that went into another", async () => {
  // Case number 1, although its text has the figure that is searched for.
  const first = rita("Pedido 2").case!;
  const second = receive(system, { channelId: "mail", address: "a@x.example", name: "2 irmãos", content: "Oi" }).case!;
  // Limited to one result, so only the first place decides.
  const find = async () => (await list(camila, { filter: { main: "2", limit: 1 } })).caseList![0].id;
  expect(await find()).toBe(second.id);
  await companies.call(camila, "POST", "/supportcenter/cases/merges", { targetId: first.id, sourceId: second.id });
  // Number 2 has gone into the first case, so the search leads to where the conversation goes on.
  expect(await find()).toBe(first.id);
});

it("lets conversations of a deleted connection go on with one of the same kind, and no others", async () => {
  const insta = receive(system, { channelId: "insta", address: "rita_a", content: "Oi" }).case!;
  const { id = "" } = rita("Oi").case!;
  system.records(IntegrationSchema).hide("balcao");
  system
    .records(IntegrationSchema)
    .create({ name: "Novo", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" }, "novo");
  const move = () => post(camila, "move-integration", { toIntegrationId: "novo" });
  // The second call finds nothing left to move, so repeating it changes nothing.
  expect([await move(), await move()]).toEqual([
    { movedCases: 1, movedChannels: 1 },
    { movedCases: 0, movedChannels: 0 },
  ]);
  // The Instagram case had no connection before and has none now; it was not swept along.
  expect(
    (await list(camila, { ids: [id, insta.id] })).caseList!.map(({ integrationId = "" }) => integrationId).sort(),
  ).toEqual(["", "novo"]);
});

it("goes on with a phone's channel when its connection was deleted and made anew", async () => {
  const accounts = system.records(IntegrationSchema);
  const { id: _, ...phone } = accounts.get("balcao");
  // The telephone number in these values is what identifies the connection once its id is gone.
  const connectionFieldValues = { whatsapp_phone: "31998765511" };
  accounts.update("balcao", { ...phone, connectionFieldValues });
  await companies.call(camila, "DELETE", "/integrations/balcao");
  // Same kind and name, but another number, so the channel must not move to it.
  accounts.create({ ...phone, connectionFieldValues: { whatsapp_phone: "31900000000" } }, "outro");
  const connection = () => system.records(SupportChannelSchema).get("zap").integrationId;
  expect(connection()).toBe("balcao");
  // Written with the country code 55, which the old record lacks, and still recognised as the same
  // number.
  accounts.create({ ...phone, connectionFieldValues: { whatsapp_phone: "5531998765511" } }, "novo");
  expect(connection()).toBe("novo");
});

it("goes on with a conversation of a deleted connection on the channel that has the new one", async () => {
  const { id = "" } = rita("Oi").case!;
  system.records(IntegrationSchema).hide("balcao");
  system
    .records(IntegrationSchema)
    .create({ name: "Novo", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" }, "novo");
  // Before the move, the new connection already has a channel of its own, besides the old one that
  // "move-integration" is about.
  system
    .records(SupportChannelSchema)
    .create({ name: "Número novo", type: "CHANNEL_WHATSAPP", integrationId: "novo" }, "zap-novo");
  await post(camila, "move-integration", { toIntegrationId: "novo" });
  // The customer writes to the channel of the new connection and is led back to the conversation
  // he began on the old one.
  expect(rita("Mudaram de número?", { channelId: "zap-novo" }).case!.id).toBe(id);
  // The answer leaves through the channel on which he has just written.
  expect((await send(camila, id, "Sim, este é o novo.")).channelId).toBe("zap-novo");
});
