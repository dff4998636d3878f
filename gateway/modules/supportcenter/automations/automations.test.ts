/*
 * Drives automations from end to end: customers write through receive, operators act through API
 * calls, and rules are created by the API and so pass its checks. Time stands still until a test
 * calls later, which moves the clock and runs the alarms, so a rule's effects are looked for after
 * that call. Webhooks and AI texts end on promises instead, and tests wait for those with
 * vi.waitFor. The helpers read the company and contexts that beforeEach renews, while the set of
 * online users and the outside hooks are shared by all tests and reset after each.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ActivitySchema } from "#schema/crm_activity/crm_activity_pb.js";
import type { AutomationJson, ListAutomationRunsResponseJson } from "#schema/supportcenter/automation/automation_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import {
  actionOf,
  copiaRegra,
  fieldOf,
  modelosDeRegra,
  regraInicial,
  type ActionName,
  type RegraAutomacao,
} from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import { memberOf } from "../../../core/access/companies.ts";
import type { Context } from "../../../core/context.ts";
import * as realtime from "../../../core/realtime.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../../core/testCompanies.ts";
import { runAlarms } from "../alarms.ts";
import { casesOf, messagesOf } from "../cases.ts";
import { visitorsOf } from "../contacts.ts";
import { setHabits } from "../customers.ts";
import { receive, type Inbound } from "../inbound.ts";
import { BY_ITSELF, MOST_OWN_WORDS } from "../ownWords.ts";
import { consoles } from "../presence.ts";
import { outside } from "./running.ts";
import { followVisit } from "./visits.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

let companies: TestCompanies;
let system: Context;
let camila: Context;
const online = new Set<string>();
// An operator's console counts as open while the user id is in this set, so a test can make
// somebody vanish without any call.
consoles.isOpen = (_, userId) => online.has(userId);
/**
 * Kept so that afterEach can put it back after a test has replaced outside.post.
 */
const { post } = outside;

// Date alone is faked. Real timers go on, so awaited calls and vi.waitFor can finish while the
// clock stands still.
beforeEach(async () => {
  // A Tuesday, at noon in Brasília.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-12-22T15:00:00Z") });
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const { store, as } = companies;
  // A context that acts for the company and has no user as its caller. It borrows the methods of
  // the test system's context through the prototype.
  system = Object.assign(Object.create(Object.getPrototypeOf(companies.system)) as Context, {
    store,
    caller: { orgId: "loja" },
  });
  for (const name of ["Camila Nogueira", "Bruno Cardoso"]) {
    // "Camila Nogueira" becomes the user "camila" and the operator "op-camila". Rules and channels
    // name operators by the second id, cases by the first.
    const id = name.split(" ")[0].toLowerCase();
    companies.system.users.create(
      { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja", orgs: { loja: memberOf("loja", "admin") } },
      id,
    );
    system.records(OperatorSchema).create({ userId: id, name }, `op-${id}`);
  }
  camila = as("camila", "loja");
  system.records(DepartmentSchema).create({ name: "Financeiro", operatorIds: ["op-bruno"] }, "financeiro");
  system.records(AutoReplySchema).create({ name: "Recebido", message: "Recebemos." }, "recebido");
  const channels = system.records(SupportChannelSchema);
  channels.create({ name: "Balcão", type: "CHANNEL_WHATSAPP", operatorIds: ["op-camila"] }, "zap");
  // The mail channel has an automatic reply of its own and "zap" has none, which lets tests
  // compare a rule that competes with such a reply and one that does not.
  channels.create(
    {
      name: "Contato",
      type: "CHANNEL_EMAIL",
      operatorIds: ["op-camila"],
      autoReply: { enabled: true, autoReplyId: "recebido" },
    },
    "mail",
  );
});
afterEach(() => {
  online.clear();
  outside.post = post;
  outside.write = undefined;
  companies.close();
  vi.useRealTimers();
});

/**
 * The clock jumps to the end before the alarms run, so work that fell due on the way sees the
 * later time. Tests that need the moments in between call this in small steps.
 */
const later = (milliseconds: number) => {
  vi.setSystemTime(Date.now() + milliseconds);
  runAlarms(companies.store);
};
/**
 * Being present takes both: an open console, and the operator's own word that he is available.
 */
const present = async (...ids: string[]) => {
  for (const id of ids) {
    online.add(id);
    await companies.call(companies.as(id, "loja"), "POST", "/supportcenter/operators/presence", {
      available: true,
      screenId: "s",
    });
  }
};
const call = <T>(path: string, body: object = {}) => companies.call<T>(camila, "POST", `/supportcenter/${path}`, body);
/**
 * copiaRegra completes the partial rule, and the given fields win over the default name and active
 * state. The id is emptied because the API assigns it; the promise yields that new id.
 */
const make = async (rule: Partial<RegraAutomacao>) => {
  const automation = { ...copiaRegra({ name: "Regra", active: true, ...rule }), id: "" } as AutomationJson;
  return (await call<{ automation: AutomationJson }>("automations", { automation })).automation.id!;
};
const act = (type: ActionName, ...params: string[]) => ({ type: actionOf(type), params });
const each = "AUTOMATION_EVENT_MESSAGE_CREATED" as const;
/**
 * The address decides who is writing: the same one continues the conversation, another one opens a
 * case of its own. The name stays "Rita" unless it is overridden too.
 */
const rita = (content: string, more: Partial<Inbound> = {}) =>
  receive(system, { channelId: "zap", address: "31991110001", name: "Rita", content, ...more }).case!;
/**
 * Both sides of the conversation in the order of writing, without the system's notes, such as
 * those on a change of operator.
 */
const said = (id = "") =>
  messagesOf(system)
    .list({ match: { caseId: id }, orderBy: [{ fieldName: "id" }] })
    .filter(({ isSystem }) => !isSystem)
    .map(({ content }) => content);
/**
 * An empty list is left out of the JSON, hence the fallback.
 */
const runs = async (id: string) => (await call<ListAutomationRunsResponseJson>(`automations/${id}/runs`)).runs ?? [];
const item = (id = "") => casesOf(system).get(id);

it("does each action of a rule once, in its order, and notes what became of it", async () => {
  const calls: string[] = [];
  outside.post = async (_, headers) => {
    calls.push(headers["idempotency-key"]);
    return { status: 200, text: "" };
  };
  // The webhook stands in the middle on purpose: the actions after it must wait for its answer and
  // still come in order.
  const ruleId = await make({
    runOnce: true,
    conditions: [{ field: fieldOf("AI_INTENT"), operator: "CONTAINS", values: ["boleto"] }],
    event: each,
    actions: [
      act("ADD_TAG", "financeiro"),
      act("SET_PRIORITY", "3"),
      act("WEBHOOK", "https://x.example/aviso"),
      act("SEND_MESSAGE", "Já vamos ver o seu boleto."),
      act("CREATE_TASK", "Mandar boleto", "1d"),
      act("ASSIGN_OPERATOR", "op-bruno", "Bruno"),
    ],
  });
  // This text lacks "boleto", so no run may be recorded yet, not even an unsuccessful one.
  const { id } = rita("Oi");
  later(SECOND);
  expect(await runs(ruleId)).toHaveLength(0);
  rita("Preciso da segunda via do boleto");
  later(SECOND);
  // A second pass at the same instant must find nothing left to do; the single webhook call below
  // proves it.
  runAlarms(companies.store);
  // Assigning the operator is the last action, so its effect shows that the five before it are
  // done. The rule names "op-bruno", the case ends up with the user "bruno".
  await vi.waitFor(() => expect(item(id).operatorId).toBe("bruno"));
  // The condition holds again here, but runOnce keeps the rule from a second run on this case.
  rita("Do boleto de novembro");
  later(SECOND);
  expect(said(id)).toEqual([
    "Oi",
    "Preciso da segunda via do boleto",
    "Já vamos ver o seu boleto.",
    "Do boleto de novembro",
  ]);
  expect(item(id)).toMatchObject({ tags: ["financeiro"], priority: "PRIORITY_HIGH", executedAutomationIds: [ruleId] });
  // The figures count answers of people.
  expect(item(id).firstResponseAt).toBeUndefined();
  expect(system.records(ActivitySchema).list()).toMatchObject([{ title: "Mandar boleto" }]);
  expect(calls).toHaveLength(1);
  const [run, ...others] = await runs(ruleId);
  expect([run!.outcome, run!.steps!.map(({ error }) => error ?? ""), others]).toEqual([
    "success",
    Array(6).fill(""),
    [],
  ]);
});

it("never answers for ever: not itself, not a system on the other side, and no contact more than five times an hour", async () => {
  await make({ event: each, actions: [act("SEND_MESSAGE", "Obrigado pela mensagem!")] });
  const id = rita("Oi").id!;
  // Twelve turns of ten seconds make two minutes, far less than the hour that the limit covers.
  // With the first "Oi" there are 13 messages that the rule would answer if nothing held it back.
  for (let turn = 0; turn < 12; turn++) {
    later(10 * SECOND);
    // The other side says nothing of its being a machine.
    rita("Obrigado pela sua mensagem!");
  }
  later(SECOND);
  expect(said(id).filter((text) => text === "Obrigado pela mensagem!")).toHaveLength(MOST_OWN_WORDS);
  // Once the hour has passed the contact may be answered again: the limit is a pause and not a
  // ban.
  later(HOUR);
  rita("Agora sou eu");
  later(SECOND);
  expect(said(id).at(-1)).toBe("Obrigado pela mensagem!");
});

it("answers a mailbox that answers by itself once", async () => {
  await make({ actions: [act("SEND_MESSAGE", "Olá da regra")] });
  // The first customer's mailbox now replies by itself to what it gets, so each answer of ours
  // could call forth another.
  setHabits(system, "cliente-1", { reads: true, isAway: true });
  const { id } = receive(system, {
    channelId: "mail",
    address: "rita.aguiar@correio.example",
    name: "Rita",
    content: "Orçamento?",
  }).case!;
  // 150 seconds in steps of five, which gives an exchange between the two machines time to show.
  for (let turn = 0; turn < 30; turn++) later(5 * SECOND);
  // The rule has said something; the channel's own reply would be a second one.
  expect(said(id).filter((text) => ["Recebemos.", "Olá da regra"].includes(text!))).toEqual(["Olá da regra"]);
  // Who begins with one gets nothing at all.
  const other = receive(system, {
    channelId: "mail",
    address: "robo@x.example",
    content: "Não foi possível entregar",
    facts: { [BY_ITSELF]: "true" },
  }).case!;
  later(MINUTE);
  expect(said(other.id)).toEqual(["Não foi possível entregar"]);
});

it("says once that nobody is there, be it the channel's own reply or a rule", async () => {
  const isAway = [{ field: fieldOf("BUSINESS_HOURS"), operator: "EQ" as const, values: ["false"] }];
  // Weekday 2 is Tuesday, open from eight to nine. The clock stands at noon, so the company is
  // closed while it has business hours.
  const days = [{ weekday: 2, active: true, start: "0800", end: "0900" }];
  await companies.call(camila, "PUT", "/supportcenter/config", {
    config: { businessHours: { timeZone: "America/Sao_Paulo", days } },
    updateMask: { paths: ["business_hours"] },
  });
  await make({
    event: each,
    conditions: isAway,
    actions: [act("SEND_MESSAGE", "Estamos fora do expediente."), act("ADD_TAG", "noite")],
  });
  // The condition on the text makes this rule an answer to what was written and no mere notice of
  // absence, so it may speak although the notice has gone out.
  await make({
    event: each,
    conditions: [...isAway, { field: fieldOf("AI_INTENT"), operator: "CONTAINS", values: ["vazamento"] }],
    actions: [act("SEND_MESSAGE", "Feche o registro.")],
  });
  const byMail = receive(system, { channelId: "mail", address: "rita@x.example", content: "Oi" }).case!;
  const byPhone = rita("Oi");
  later(SECOND);
  rita("Tenho um vazamento");
  later(SECOND);
  // On the mail channel the automatic reply has already said it, so the rule's message is
  // withheld.
  expect(said(byMail.id)).toEqual(["Oi", "Recebemos."]);
  expect(said(byPhone.id)).toEqual(["Oi", "Estamos fora do expediente.", "Tenho um vazamento", "Feche o registro."]);
  // Withholding the message does not end the run: the tag is set on the mail case as well. On the
  // phone case it appears once although the customer wrote twice, since known tags are not added
  // again.
  expect([item(byMail.id).tags, item(byPhone.id).tags]).toEqual([["noite"], ["noite"]]);
});

it("asks at night for the department first, and says that nobody is there once that is answered", async () => {
  // With "Financeiro" there are now two departments, and the new channel names no operators, so
  // the customer has to be asked where to go.
  system.records(DepartmentSchema).create({ name: "Vendas", isDefault: true });
  system.records(SupportChannelSchema).create({ name: "Geral", type: "CHANNEL_TELEGRAM" }, "geral");
  const days = [{ weekday: 2, active: true, start: "0800", end: "0900" }];
  await companies.call(camila, "PUT", "/supportcenter/config", {
    config: { businessHours: { timeZone: "America/Sao_Paulo", days } },
    updateMask: { paths: ["business_hours"] },
  });
  const isAway = [{ field: fieldOf("BUSINESS_HOURS"), operator: "EQ" as const, values: ["false"] }];
  await make({
    event: each,
    conditions: isAway,
    runOnce: true,
    actions: [act("SEND_MESSAGE", "Estamos fora do expediente.")],
  });
  const write = (address: string, content: string) => receive(system, { channelId: "geral", address, content }).case!;
  // These are case ids. The local rita hides the helper of that name, which is why this test
  // writes through its own function.
  const [rita, joao] = [write("rita", "Oi").id, write("joao", "Oi").id];
  // Even after an hour the question stands alone: the rule holds its notice back while the choice
  // is open.
  later(HOUR);
  const question = expect.stringContaining("Com qual área");
  expect([said(rita), said(joao)]).toEqual([
    ["Oi", question],
    ["Oi", question],
  ]);
  write("rita", "2");
  // This reply names no department. It must still bring the conversation out of the choice, so
  // that the notice can follow.
  write("joao", "Preciso de um orçamento");
  later(5 * MINUTE);
  later(MINUTE);
  expect(said(rita)).toEqual(["Oi", question, "2", "Estamos fora do expediente."]);
  expect(said(joao)).toEqual(["Oi", question, "Preciso de um orçamento", "Estamos fora do expediente."]);
  expect([item(rita).triageMode, item(joao).triageMode].map(Boolean)).toEqual([false, false]);
});

it("waits a minute for somebody to answer, and stays silent when somebody has", async () => {
  await present("camila");
  await make({ ...regraInicial("sem-resposta"), actions: [act("SEND_MESSAGE", "Já atendemos")] });
  const [silent, served] = [rita("Oi").id!, rita("Oi", { address: "31991110002" }).id!];
  later(30 * SECOND);
  await call(`cases/${served}/messages`, { content: "Bom dia!" });
  rita("Tem alguém aí?");
  // 50 seconds after the first message. The second one, written at 30, must not start the minute
  // anew, or the answer expected at 61 seconds would come too late.
  later(20 * SECOND);
  expect(said(silent)).toEqual(["Oi", "Tem alguém aí?"]);
  later(11 * SECOND);
  expect(said(silent)).toEqual(["Oi", "Tem alguém aí?", "Já atendemos"]);
  expect(said(served)).toEqual(["Oi", "Bom dia!"]);
  // Answered, and written to again: the minute begins anew.
  rita("E o preço?", { address: "31991110002" });
  // At 59 seconds the case still has its three messages; at 62 the rule has answered.
  later(59 * SECOND);
  expect(said(served)).toHaveLength(3);
  later(3 * SECOND);
  expect(said(served).at(-1)).toBe("Já atendemos");
});

it("waits for the business hours and repeats until somebody writes", async () => {
  const days = [1, 2, 3, 4, 5].map((weekday) => ({ weekday, active: true, start: "0800", end: "1800" }));
  await companies.call(camila, "PUT", "/supportcenter/config", {
    config: { businessHours: { timeZone: "America/Sao_Paulo", days } },
    updateMask: { paths: ["business_hours"] },
  });
  // Seven hours after noon is 19:00, past closing time, so sendWindow moves the message to the
  // next morning.
  await make({
    delaySeconds: 7 * 3600,
    sendWindow: true,
    retryDelaysSeconds: [600, 600, 600],
    actions: [act("SEND_MESSAGE", "Ainda precisa de ajuda?")],
  });
  const id = rita("Oi").id!;
  const asked = () => said(id).filter((text) => text === "Ainda precisa de ajuda?").length;
  later(8 * HOUR);
  expect(asked()).toBe(0);
  // 156 steps of five minutes are 13 hours, from 20:00 to 09:00 on Wednesday. That covers the
  // opening at 08:00 and the repetitions ten minutes apart.
  for (let step = 0; step < 13 * 12; step++) later(5 * MINUTE);
  expect(asked()).toBeGreaterThan(0);
  const before = asked();
  rita("Não, obrigada");
  later(HOUR);
  // One message and three repetitions make four at most, and the count must stay as it was once
  // the customer has written.
  expect([before <= 4, asked()]).toEqual([true, before]);
});

it("goes on as the reply says, once, and leaves the rest to people", async () => {
  // Matching by words has to find "sim" inside a longer reply such as "Quero sim!".
  const yes = { label: "Sim", words: ["sim", "quero"], actions: [act("ADD_TAG", "quer")] };
  const rule = {
    event: each,
    actions: [act("SEND_MESSAGE", "Quer uma visita?")],
    waitReplySeconds: 3600,
    replyBranches: [yes],
    elseActions: [act("ADD_TAG", "outra resposta")],
    silentActions: [act("ADD_TAG", "sem visita"), act("RESOLVE")],
    runOnce: true,
  };
  await make(rule);
  // Two messages in one run: the second is sent because the first was, although a customer
  // otherwise gets one automatic answer to each message.
  await make({
    event: each,
    conditions: [{ field: fieldOf("AI_INTENT"), operator: "CONTAINS", values: ["boleto"] }],
    actions: [act("SEND_MESSAGE", "O boleto"), act("SEND_MESSAGE", "vai por e-mail")],
  });
  // One case for each way on: a reply that fits the branch, another reply, an answer by a person,
  // and silence.
  const [one, two, three, four] = ["1", "2", "3", "4"].map(
    (digit) => rita("Oi", { address: `3199111000${digit}` }).id!,
  );
  // Who got another answer was asked nothing.
  const other = rita("O boleto?", { address: "31991110005" }).id!;
  later(SECOND);
  rita("Quero sim!", { address: "31991110005" });
  rita("Quero sim!");
  rita("Agora não", { address: "31991110002" });
  await call(`cases/${three}/messages`, { content: "Eu cuido disso" });
  later(SECOND);
  // Two hours exceed the 3600 seconds of waiting, so the silent actions fall due for the fourth
  // case, the one where nobody wrote.
  later(2 * HOUR);
  expect([one, two, three, four].map((id) => item(id).tags ?? [])).toEqual([
    ["quer"],
    ["outra resposta"],
    [],
    ["sem visita"],
  ]);
  // Any reply ends the wait, so the second case is not resolved by the silent actions.
  expect([two, four].map((id) => item(id).status)).toEqual(["CASE_STATUS_WAITING", "CASE_STATUS_RESOLVED"]);
  expect(said(one)).toEqual(["Oi", "Quer uma visita?", "Quero sim!"]);
  // This customer's "Quero sim!" answers no question, because the rule that asks had to keep
  // silent; so the tag "quer" must be missing.
  expect([said(other), item(other).tags ?? []]).toEqual([
    ["O boleto?", "O boleto", "vai por e-mail", "Quero sim!"],
    [],
  ]);
});

it("says nothing that came to wait for the department once a person has answered", async () => {
  system.records(DepartmentSchema).create({ name: "Vendas" }, "vendas");
  // No operators are named here, so the conversation begins with the question for the department,
  // and the rule for "vendas" has to wait for the choice.
  system.records(SupportChannelSchema).create({ name: "Loja", type: "CHANNEL_WHATSAPP" }, "livre");
  await make({ event: each, departmentIds: ["vendas"], actions: [act("SEND_MESSAGE", "Já respondemos")] });
  const { id } = rita("Oi", { channelId: "livre" });
  later(SECOND);
  rita("2", { channelId: "livre" });
  // No alarm runs between the choice and this answer, so the rule's turn comes when the customer
  // has already been served.
  await call(`cases/${id}/messages`, { content: "Bom dia!" });
  for (const _ of [1, 2]) later(20 * SECOND);
  // The first two messages, "Oi" and the question for the department, are skipped.
  expect(said(id).slice(2)).toEqual(["2", "Bom dia!"]);
});

it("closes the conversations of those who are content, and not of those who ask or complain", async () => {
  const { actions, waitReplySeconds, replyBranches } = modelosDeRegra.find(({ id }) => id === "retomada")!.rule;
  // The model's actions and branches are tested as they are; just the event is changed, so that
  // the question follows the first message at once.
  await make({ event: each, runOnce: true, actions, waitReplySeconds, replyBranches });
  // Thanks alone must not close a case: the second text also asks something, and the third begins
  // content but names what is missing. The local said hides the helper.
  const said = ["Não, obrigada!", "O pedido ainda não chegou. Podem ver? Obrigada", "Tudo certo, só falta a nota"];
  const ids = said.map((_, index) => rita("Oi", { address: `3199111000${index + 1}` }).id!);
  later(SECOND);
  for (const [index, text] of said.entries()) rita(text, { address: `3199111000${index + 1}` });
  later(SECOND);
  expect(ids.map((id) => item(id).status)).toEqual([
    "CASE_STATUS_RESOLVED",
    "CASE_STATUS_WAITING",
    "CASE_STATUS_WAITING",
  ]);
});

it("takes nobody's silence for an answer whom its question has not reached", async () => {
  // The first customer, the one with the address ending in 1, blocks our messages.
  setHabits(system, "cliente-1", { blocks: true });
  await make({
    event: each,
    actions: [act("SEND_MESSAGE", "Ainda precisa de ajuda?")],
    waitReplySeconds: 3600,
    silentActions: [act("RESOLVE")],
  });
  const ids = ["31991110001", "31991110002"].map((address) => rita("Oi", { address }).id!);
  // The failed delivery becomes known during these steps, well before the wait for a reply ends.
  for (let step = 0; step < 5; step++) later(SECOND);
  later(2 * HOUR);
  // Silence resolves just the case whose question arrived. The other stays open for people.
  expect(ids.map((id) => item(id).status)).toEqual(["CASE_STATUS_WAITING", "CASE_STATUS_RESOLVED"]);
});

it("leaves a task when the message does not arrive, whenever that shows", async () => {
  setHabits(system, "cliente-1", { blocks: true });
  // The task is listed first but marked for failure, so it must be left out until a message is
  // known not to have arrived.
  const ruleId = await make({ actions: [act("CREATE_TASK", "Ligar", "0d", "ON_FAILURE"), act("SEND_MESSAGE", "Olá")] });
  rita("Oi");
  rita("Oi", { address: "31991110002" });
  for (let step = 0; step < 5; step++) later(SECOND);
  // Two customers got the rule and one of them blocks it, hence one task.
  expect(system.records(ActivitySchema).list()).toHaveLength(1);
  // Sorted, because the order of the two runs does not matter here.
  expect((await runs(ruleId)).map((run) => run.outcome).sort()).toEqual(["partial", "success"]);
});

it("notes why an action failed, and does the others", async () => {
  // Three actions fail in three ways: the network refuses, no AI writer is set in outside.write,
  // and the department does not exist.
  outside.post = () => Promise.reject(new Error("sem rede"));
  const ruleId = await make({
    actions: [
      act("WEBHOOK", "https://x.example"),
      act("AI_MESSAGE"),
      act("ASSIGN_DEPARTMENT", "nenhum", "Extinto"),
      act("RESOLVE"),
    ],
  });
  const { id } = rita("Oi");
  later(SECOND);
  // Resolving comes last, so the case reaches this state despite the errors before it.
  await vi.waitFor(() => expect(item(id).status).toBe("CASE_STATUS_RESOLVED"));
  const [run] = await runs(ruleId);
  expect(run).toMatchObject({
    outcome: "partial",
    steps: [
      { error: "O webhook não respondeu: sem rede" },
      { error: expect.stringContaining("assistente") },
      { error: 'O departamento "Extinto" não existe mais.' },
      { text: "Atendimento resolvido" },
    ],
  });
});

it("sends what an AI writes late once, in the name that the rule says, and only while nobody else has answered", async () => {
  const answers: ((text: string) => void)[] = [];
  // Each request stays open until the test calls its entry in answers, whose index is the order of
  // asking. This is how a text can arrive long after the conversation has moved on.
  outside.write = () => new Promise((done) => answers.push((text) => done({ text, name: "Aurora" })));
  // RESPONSIBLE sends in the name of the case's operator; a case without one gets the name that
  // came with the text.
  const ruleId = await make({ event: each, sender: "RESPONSIBLE", actions: [act("AI_MESSAGE")] });
  await present("camila");
  const [quiet, answered, taken, twice] = ["1", "2", "3", "4"].map(
    (digit) => rita("Oi", { address: `3199111000${digit}` }).id!,
  );
  later(SECOND);
  online.clear();
  const byMail = receive(system, { channelId: "mail", address: "rita@x.example", content: "Oi" }).case!.id!;
  later(SECOND);
  online.add("camila");
  later(10 * SECOND);
  await call(`cases/${answered}/messages`, { content: "Bom dia!" });
  // Assigned to somebody whose console is open, the case counts as taken even though she has
  // written nothing.
  await call(`cases/${taken}/assign`, { operatorId: "camila" });
  rita("Estão abertos?", { address: "31991110004" });
  later(SECOND);
  // The channel's own reply waits for the AI, but not for ever.
  later(20 * SECOND);
  // Four phone cases and the mail make five requests; the second message of the fourth customer
  // makes the sixth.
  expect(answers).toHaveLength(6);
  for (const [index, answer] of answers.entries()) answer(`IA ${index}`);
  await vi.waitFor(async () => expect((await runs(ruleId)).filter(({ endedAt }) => endedAt)).toHaveLength(6));
  // Texts 1 and 2 are dropped because a person answered or took over, 3 because the customer had
  // written again, which 5 answers, and 4 because the automatic reply had gone out by then.
  expect([quiet, answered, taken, twice, byMail].map(said)).toEqual([
    ["Oi", "IA 0"],
    ["Oi", "Bom dia!"],
    ["Oi"],
    ["Oi", "Estão abertos?", "IA 5"],
    ["Oi", "Recebemos."],
  ]);

  // By now she is responsible for it.
  rita("E amanhã?", { address: "31991110003" });
  later(SECOND);
  // She was responsible before this run began, so that no longer counts as taking over: the text
  // is sent, and under her name.
  answers[6]!("IA 6");
  const sender = (id: string) =>
    messagesOf(system)
      .list({ match: { caseId: id }, orderBy: [{ fieldName: "id" }] })
      .at(-1)!.authorName;
  await vi.waitFor(() => expect([quiet, taken].map(sender)).toEqual(["Aurora", "Camila Nogueira"]));
});

it("takes nothing for a reply that was written before the AI had asked", async () => {
  const answers: (() => void)[] = [];
  outside.write = () => new Promise((done) => answers.push(() => done({ text: "Quer uma visita?", name: "Aurora" })));
  const yes = { label: "Sim", words: ["sim", "quero"], actions: [act("ADD_TAG", "quer")] };
  await make({
    event: each,
    actions: [act("AI_MESSAGE")],
    waitReplySeconds: 3600,
    replyBranches: [yes],
    elseActions: [act("ADD_TAG", "sem visita")],
  });
  const id = rita("Oi").id!;
  later(SECOND);
  // "Quero" is a word of the branch, but the question is still unwritten, so this must count as a
  // new message and not as a yes.
  rita("Quero um orçamento");
  later(SECOND);
  for (const answer of answers) answer();
  await vi.waitFor(() => expect(said(id)).toEqual(["Oi", "Quero um orçamento", "Quer uma visita?"]));
  // Neither the branch nor the other actions ran. The run goes on waiting for a reply to the
  // question now sent.
  expect(item(id).tags ?? []).toEqual([]);
  rita("Sim");
  later(SECOND);
  expect(item(id).tags).toEqual(["quer"]);
});

it("refuses rules that could not act, and tells what a rule would do to a conversation", async () => {
  // The check on creation refuses all three: no action at all, a webhook without https, and an
  // action on a conversation in a rule for visitors, who have none.
  expect(await outcome(make({ actions: [] }))).toContain("inclua uma ação");
  expect(await outcome(make({ actions: [act("WEBHOOK", "http://10.0.0.1/x")] }))).toContain("https://");
  expect(await outcome(make({ event: "AUTOMATION_EVENT_VISITOR_BROWSING", actions: [act("RESOLVE")] }))).toContain(
    "não existe para",
  );
  const { number } = rita("Quero cancelar");
  const automation = copiaRegra({
    name: "x",
    channelIds: ["zap"],
    matchAny: false,
    conditions: [
      { field: fieldOf("AI_INTENT"), operator: "CONTAINS", values: ["cancelar"] },
      { field: fieldOf("SECONDS_WAITING"), operator: "GTE", values: ["60"] },
    ],
  });
  // The rule goes along in the request and is not stored, so each call can try a changed one on
  // the same case.
  const test = (changes: object) =>
    call<{ runs?: boolean }>("automations/test", {
      automation: { ...automation, id: "", ...changes },
      caseNumber: number,
    });
  // The case is new, so the second condition lacks 60 seconds. Waiting alone will fulfil it, and
  // the answer is therefore that the rule runs.
  expect(await test({})).toMatchObject({ runs: true, lines: [{ holds: true }, { waitSeconds: 60 }] });
  // A false value is left out of the JSON, so a missing runs means no.
  expect((await test({ channelIds: ["mail"] })).runs ?? false).toBe(false);
});

it("invites a visitor once, after half a minute on one page, and nobody who talks already", async () => {
  // The two spies replace the connection to the site: one says who is on it, the other records
  // what a visitor is sent.
  const guests = vi.spyOn(realtime, "guestsOn");
  const told = vi.spyOn(realtime, "publishToGuest").mockReturnValue();
  await present("camila");
  await make(regraInicial("convite"));
  const begin = new Date().toISOString();
  const ana = visitorsOf(system).create({ channel: "CHANNEL_WEB" });
  guests.mockReturnValue([{ user: ana.id!, client: "1" }]);
  // A change of page: the page's start is now, while the start of the session stays at begin, so
  // all pages belong to one visit.
  const look = (url: string) => {
    const startedAt = new Date().toISOString();
    followVisit(
      system,
      visitorsOf(system).update(
        ana.id!,
        { ...ana, currentPage: url, sessionStartedAt: begin, sessionPages: [{ url, startedAt }] },
        { version: false },
      ),
    );
  };
  look("https://site/1");
  later(20 * SECOND);
  look("https://site/2");
  // 40 seconds on the site but 20 on this page, and the time on the page is what counts. Eleven
  // more make 31 and bring the invitation.
  later(20 * SECOND);
  const invitations = () => told.mock.calls.filter(([, , event]) => event === "invite").length;
  expect(invitations()).toBe(0);
  later(11 * SECOND);
  expect(invitations()).toBe(1);
  // A full minute on another page would be long enough again, but the visit has had its
  // invitation.
  look("https://site/3");
  later(MINUTE);
  expect(invitations()).toBe(1);
});

it("lets the first rule of the list speak where several would, to customers and to visitors", async () => {
  await present("camila");
  const boleto = { field: fieldOf("AI_INTENT"), operator: "CONTAINS" as const, values: ["boleto"] };
  const answer = (name: string, position: number) =>
    make({ name, position, event: each, conditions: [boleto], actions: [act("SEND_MESSAGE", name)] });
  // "A" is created first and comes first by name, but "Z" has the lower position, so its answer
  // shows that the position decides.
  await answer("A", 2);
  await answer("Z", 1);
  const { id } = rita("Quero o boleto");
  later(SECOND);
  expect(said(id)).toEqual(["Quero o boleto", "Z"]);

  const told = vi.spyOn(realtime, "publishToGuest").mockReturnValue();
  // The general invitation would hold on the price page as well and is created first, yet the one
  // with the condition on the page has to be shown.
  const general = await make({ ...regraInicial("convite"), name: "Geral" });
  const page = { field: fieldOf("VISITOR_PAGE_URL"), operator: "CONTAINS" as const, values: ["precos"] };
  const invitation = regraInicial("convite");
  await make({
    ...invitation,
    name: "Preços",
    conditions: [...invitation.conditions, page],
    actions: [act("OPEN_CHAT", "Dúvida de preço?")],
  });
  const startedAt = new Date().toISOString();
  const url = "https://site/precos";
  const ana = visitorsOf(system).create({
    channel: "CHANNEL_WEB",
    currentPage: url,
    sessionStartedAt: startedAt,
    sessionPages: [{ url, startedAt }],
  });
  vi.spyOn(realtime, "guestsOn").mockReturnValue([{ user: ana.id!, client: "1" }]);
  followVisit(system, ana);
  later(31 * SECOND);
  const invitations = told.mock.calls.filter(([, , event]) => event === "invite");
  expect(invitations).toHaveLength(1);
  expect(JSON.stringify(invitations)).toContain("Dúvida de preço?");
  // The rule that came second still has a run, whose step says why its invitation was withheld.
  expect((await runs(general))[0]!.steps![0]!.text).toContain("não mostrado");
});
