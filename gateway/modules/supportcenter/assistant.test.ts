/*
 * Drives the support assistant end to end: customer messages enter through `receive`, a person's
 * acts go through the HTTP routes as Ana, and the tests read back the case and its messages. The
 * work in between hangs on alarms, so a test has to move the faked clock, run the due alarms and
 * give the started replies real time to finish; `later` does these three in that order. Each test
 * gets a new company with one agent, one operator and two channels. The hourly answer count,
 * however, outlives a single test, so the order of the tests matters at the end.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import type { AgentLessonJson } from "#schema/ai/agent/lesson/lesson_pb.js";
import type { CaseReportResponseJson, SugereRespostaIaResponseJson } from "#schema/supportcenter/case/assistance_pb.js";
import type { AutomationJson } from "#schema/supportcenter/automation/automation_pb.js";
import type { CaseInteractionJson } from "#schema/supportcenter/case/case_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { AgentLessonSchema } from "#schema/ai/agent/lesson/lesson_pb.js";
import {
  actionOf,
  copiaRegra,
  fieldOf,
  type FieldName,
} from "../../../src/modules/supportcenter/shared/automationRules.ts";
import { isWithinPace } from "../../core/access/attempts.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";
import { runAlarms } from "./alarms.ts";
import { MOST_ANSWERS, MOST_IN_AN_HOUR, startAssistant } from "./assistant.ts";
import { casesOf, messagesOf } from "./cases.ts";
import { configOf, saveConfig } from "./config.ts";
import { receive } from "./inbound.ts";
import { consoles } from "./presence.ts";
import { lookAfter } from "./upkeep.rules.ts";

let companies: TestCompanies;
let system: Context;
let ana: Context;
/**
 * Ids of the users whose console counts as open. The set belongs to the module, so it is cleared
 * after each test, or Ana would still be there in the next one.
 */
const online = new Set<string>();

beforeEach(async () => {
  // Only `Date` is faked, so `setTimeout` and promises run in real time. The instant is a Tuesday,
  // 12:00 in São Paulo, which the business hours further down rely on.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-12-22T15:00:00Z") });
  consoles.isOpen = (_, userId) => online.has(userId);
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = companies.as("loja.admin");
  // Builds a context without running the constructor: it inherits the methods of the system
  // context but acts on this company's store as "loja", with no user as its caller.
  system = Object.assign(Object.create(Object.getPrototypeOf(companies.system)) as Context, {
    store: companies.store,
    caller: { orgId: "loja" },
  });
  system.records(OperatorSchema).create({ userId: ana.user.id, name: "Ana" }, "op-ana");
  // The agent's whole knowledge. The expected answers quote these sentences word for word, so a
  // change here must be repeated in the assertions. Delivery time and means of payment are
  // separate paragraphs, and an answer to one must not bring the other along.
  const content = "Entregamos em até 5 dias úteis.\n\nAceitamos Pix e cartão.";
  system.records(AgentSchema).create(
    {
      name: "Aurora",
      isActive: true,
      category: "AGENT_CATEGORY_SUPPORT",
      knowledgeSources: [{ type: "KNOWLEDGE_SOURCE_TYPE_TEXT", title: "Loja", content }],
    },
    "aurora",
  );
  // In "site" the policy brings the assistant into each new case at once. "simples" below has no
  // policy, so its cases stay with people unless something else starts an assistant.
  system
    .records(SupportChannelSchema)
    .create(
      { name: "Site", type: "CHANNEL_WEB", operatorIds: ["op-ana"], botPolicy: { agentId: "aurora", when: "always" } },
      "site",
    );
  system
    .records(SupportChannelSchema)
    .create({ name: "Sem assistente", type: "CHANNEL_WEB", operatorIds: ["op-ana"] }, "simples");
});
afterEach(() => {
  online.clear();
  companies.close();
  vi.useRealTimers();
});

/**
 * Waits 20 real milliseconds. An alarm only starts the reply and does not wait for it, so without
 * this pause the assertions would run before the answer is stored.
 */
const settle = () => new Promise((done) => setTimeout(done, 20));
/**
 * The default of 2000 ms exceeds the assistant's pause of 1500 ms after a customer's message, so
 * one call is enough for an answer. The clock must move before the alarms run, or none would be
 * due.
 */
const later = async (milliseconds = 2000) => {
  vi.setSystemTime(Date.now() + milliseconds);
  runAlarms(companies.store);
  await settle();
};
/**
 * The address stays the same, so further calls on one channel continue the same conversation
 * instead of opening another.
 */
const rita = (content: string, channelId = "site") =>
  receive(system, { channelId, address: "rita", name: "Rita", content }).case!;
const item = (id = "") => casesOf(system).get(id);
/**
 * Contains everything sent in the bot's name, which includes greetings by automations and the
 * goodbye at a handover, not just answers from the agent's knowledge. Tests that count answers
 * must filter or slice for that reason.
 */
const said = (id = "") =>
  messagesOf(system)
    .list({ match: { caseId: id }, orderBy: [{ fieldName: "id" }] })
    .filter(({ authorType }) => authorType === "CASE_AUTHOR_TYPE_BOT")
    .map(({ content }) => content);
const post = <T>(path: string, body = {}) => companies.call<T>(ana, "POST", `/supportcenter/cases/${path}`, body);

it("answers several messages with one, hands over what it does not know, and does not come back", async () => {
  const { id } = rita("Oi");
  // Comes at the same faked instant as "Oi". The second message sets the same alarm again, so both
  // are read together and `botMessageCount` ends at 1.
  rita("Em quantos dias vocês entregam?");
  await later();
  expect(said(id)).toEqual(["Entregamos em até 5 dias úteis."]);
  expect(item(id)).toMatchObject({ botActive: true, botMessageCount: 1, botAgentName: "Aurora" });
  expect(item(id).waitingSince).toBeUndefined();

  // The open console and the reported availability are set together, so that the handover finds an
  // operator to ring instead of leaving the case in the queue.
  online.add(ana.user.id!);
  await companies.call(ana, "POST", "/supportcenter/operators/presence", { available: true, screenId: "s" });
  rita("Vocês alugam bicicletas?");
  await later();
  expect(item(id)).toMatchObject({ ringOperatorId: ana.user.id });
  expect(item(id).botActive).toBeFalsy();
  const lines = messagesOf(system)
    .list({ match: { caseId: id } })
    .filter(({ isSystem }) => isSystem)
    .map(({ content }) => content);
  expect(lines.join()).toContain("Aurora passou o atendimento para a equipe. As fontes do agente não falam disso.");
  // The handover cleared `botActive` but kept `botAgentId`, so this message plans no answer and
  // the channel's policy does not start the assistant again. The two bot messages are the first
  // answer and the goodbye.
  rita("Aceitam Pix?");
  await later();
  expect(said(id)).toHaveLength(2);
});

it("gives one automatic reply to each message, by day and at night, be it the channel's own, a rule's or the assistant's", async () => {
  system.records(AutoReplySchema).create({ name: "Recebido", message: "Recebemos." }, "recebido");
  const away = (name: FieldName) => ({ field: fieldOf(name), operator: "EQ" as const, values: ["false"] });
  // Four automations compete with the channel's own reply and the assistant. An empty rule keeps
  // the defaults of `copiaRegra`; the last one depends on the intent found in the message.
  const rules: [text: string, rule: AutomationJson][] = [
    ["Bem-vindo!", {}],
    [
      "Estamos fora do expediente.",
      { event: "AUTOMATION_EVENT_MESSAGE_CREATED", conditions: [away("BUSINESS_HOURS")] },
    ],
    ["Ninguém está aqui.", { conditions: [away("OPERATORS_ONLINE")] }],
    [
      "Feche o registro.",
      {
        event: "AUTOMATION_EVENT_MESSAGE_CREATED",
        conditions: [{ field: fieldOf("AI_INTENT"), operator: "CONTAINS", values: ["vazamento"] }],
      },
    ],
  ];
  for (const [text, rule] of rules) {
    const automation = {
      ...copiaRegra({ name: text, active: true }),
      ...rule,
      id: "",
      actions: [{ type: actionOf("SEND_MESSAGE"), params: [text] }],
    };
    await companies.call(ana, "POST", "/supportcenter/automations", { automation });
  }
  // Runs 2 × 4 × 3 = 24 conversations. At noon, hours until 23:59 count as day and hours until
  // 01:00 as night, so the opening hours change and not the clock. Each conversation takes 93
  // seconds, about 37 minutes in all, which never crosses a boundary.
  for (const isNight of [false, true]) {
    const days = [{ weekday: 2, active: true, start: "0000", end: isNight ? "0100" : "2359" }];
    await companies.call(ana, "PUT", "/supportcenter/config", {
      config: { businessHours: { timeZone: "America/Sao_Paulo", days } },
      updateMask: { paths: ["business_hours"] },
    });
    for (const when of ["", "always", "outside_hours", "nobody_available"]) {
      const channel = system.records(SupportChannelSchema).create({
        name: `${when} ${isNight}`,
        type: "CHANNEL_WEB",
        operatorIds: ["op-ana"],
        autoReply: { enabled: true, autoReplyId: "recebido" },
        botPolicy: when ? { agentId: "aurora", when } : undefined,
      });
      // Nobody's console is open here, so "nobody_available" applies by day as well. Only
      // "outside_hours" depends on the loop: by day it yields false, and the delivery question may
      // then get any one of the automatic texts.
      const hasAgent = when && (when !== "outside_hours" || isNight);
      const table = {
        "Em quantos dias vocês entregam?": hasAgent && "Entregamos em até 5 dias úteis.",
        "Vocês alugam bicicletas?": "",
        "Tenho um vazamento": "Feche o registro.",
      };
      for (const [question, answer] of Object.entries(table)) {
        // The address joins channel name and question, which makes every round a new customer with
        // a new case. A shared address would mix the replies of several rounds.
        const { id } = receive(system, {
          channelId: channel.id!,
          address: `${channel.name} ${question}`,
          content: question,
        }).case!;
        // The first two steps add up to 1000 ms, still within the assistant's pause, so quicker
        // replies come first. The later steps let ringing and delayed replies run out, so that a
        // late second message would be noticed.
        for (const wait of [500, 500, 2000, 30_000, 60_000]) await later(wait);
        // An empty or false answer accepts any text, but the list must still hold exactly one
        // message. The loop values stand on both sides only to show in a failure which combination
        // broke.
        expect([isNight, when, question, said(id)]).toEqual([isNight, when, question, [answer || expect.any(String)]]);
      }
    }
  }
});

it("after a rule's greeting says only what answers the customer", async () => {
  const automation = {
    ...copiaRegra({ name: "Olá", active: true }),
    id: "",
    actions: [{ type: actionOf("SEND_MESSAGE"), params: ["Bem-vindo!"] }],
  } as AutomationJson;
  await companies.call(ana, "POST", "/supportcenter/automations", { automation });
  system.records(SupportChannelSchema).create(
    {
      name: "Reserva",
      type: "CHANNEL_WEB",
      operatorIds: ["op-ana"],
      botPolicy: { agentId: "aurora", when: "nobody_available" },
    },
    "reserva",
  );
  // With Ana there, "nobody_available" does not apply at first; the assistant comes in only after
  // the ringing has gone unanswered.
  online.add(ana.user.id!);
  await companies.call(ana, "POST", "/supportcenter/operators/presence", { available: true, screenId: "s" });
  const write = (content: string, address = content) =>
    receive(system, { channelId: "reserva", address, content }).case!.id;
  // The arrow function keeps `map` from passing its index as the address. Each text is its own
  // address, so these are three customers.
  const ids = ["Oi", "Em quantos dias vocês entregam?", "Vocês alugam bicicletas?"].map((text) => write(text));
  // It rings for half a minute, and nobody takes it.
  for (const wait of [1000, 30_000, 2000, 2000]) await later(wait);
  // "Oi" gets no second greeting, because an answer that used no source is dropped once a rule has
  // spoken. The bicycle question is handed over, and the goodbye is left out for the same reason.
  expect(ids.map(said)).toEqual([["Bem-vindo!"], ["Bem-vindo!", "Entregamos em até 5 dias úteis."], ["Bem-vindo!"]]);
  // Writes from the address "Oi", so it lands in the first case. Dropping the greeting there did
  // not end the assistant's turn, and it still answers a real question.
  write("Aceitam Pix?", "Oi");
  await later();
  expect(said(ids[0])).toEqual(["Bem-vindo!", "Aceitamos Pix e cartão."]);
});

it("leaves a reply to the rule that has asked for it", async () => {
  const message = (text: string) => ({ type: actionOf("SEND_MESSAGE"), params: [text] });
  const automation = {
    ...copiaRegra({ name: "Visita", active: true, delaySeconds: 600, waitReplySeconds: 3600 }),
    id: "",
    actions: [message("Quer uma visita?")],
    replyBranches: [{ label: "Sim", words: ["sim"], actions: [message("Marcado!")] }],
  } as AutomationJson;
  await companies.call(ana, "POST", "/supportcenter/automations", { automation });
  const { id } = rita("Em quantos dias vocês entregam?");
  // The assistant answers after 2 seconds; the rule's 600 seconds have passed at 602, and its
  // question goes out.
  for (const wait of [2000, 600_000]) await later(wait);
  rita("Sim");
  // The second round gives the assistant another chance to speak wrongly. `slice(1)` leaves out
  // its delivery answer, so only the rule's two messages may follow, while `botActive` stays true.
  for (const _ of [1, 2]) await later();
  expect([said(id).slice(1), item(id).botActive]).toEqual([["Quer uma visita?", "Marcado!"], true]);
});

it("falls silent as soon as a person answers, also while it thinks", async () => {
  const { id } = rita("Em quantos dias vocês entregam?");
  // Does by hand what `later` does, but without the wait, so that Ana's message arrives while the
  // reply is under way. The reply checks the case again before sending and drops its text.
  vi.setSystemTime(Date.now() + 2000);
  runAlarms(companies.store);
  await post(`${id}/messages`, { content: "Oi Rita, em dois dias." });
  await settle();
  expect(said(id)).toEqual([]);
  rita("Aceitam Pix?");
  await later();
  expect(said(id)).toEqual([]);
  expect(startAssistant(system, item(id), "aurora")).toBe(false);
});

it("says nothing beside a person who reopens what was closed by itself", async () => {
  saveConfig(system, { ...configOf(system), autoCloseTimeoutMinutes: 60 });
  const { id = "" } = rita("Em quantos dias vocês entregam?");
  await later();
  // 61 minutes exceed the 60 set above, so `lookAfter` closes the case for lack of activity. Ana's
  // reopening then makes it hers, and the single bot message is the answer from before.
  await later(61 * 60_000);
  lookAfter(system);
  await post(`${id}/reopen`);
  rita("Aceitam Pix?");
  await later();
  expect(said(id)).toHaveLength(1);
});

it("hands over after 30 answers, so that two machines end", async () => {
  const { id } = rita("Aceitam Pix?");
  // Each round answers the message before it. Rounds 1 to 30 bring answers, the 31st hands over,
  // and the last four show that nothing follows. Filtering by "Pix" leaves out the goodbye.
  for (let count = 0; count < MOST_ANSWERS + 5; count++) {
    await later();
    rita("Aceitam Pix?");
  }
  expect(item(id).botActive).toBeFalsy();
  expect(said(id).filter((text) => text?.includes("Pix"))).toHaveLength(MOST_ANSWERS);
});

it("lets nobody wait unheard whose conversation is merged into one that the assistant has", async () => {
  const { id = "" } = rita("Em quantos dias vocês entregam?");
  await later();
  const merge = (sourceId = "") => post("merges", { targetId: id, sourceId });
  const zoe = (content: string, address: string) =>
    receive(system, { channelId: "simples", address, name: "Zoé", content }).case!;
  // Zoé's question is the newest message in the merged case, so the assistant plans an answer to
  // it.
  await merge(zoe("Aceitam Pix?", "zoe").id);
  await later();
  expect(said(id)).toEqual(["Entregamos em até 5 dias úteis.", "Aceitamos Pix e cartão."]);
  // A question that he does not see as the last word goes to the team.
  const older = zoe("Meu bolo não chegou", "zoe-2").id;
  await later();
  rita("Em quantos dias vocês entregam?");
  await later();
  // This question is older than Rita's, which has been answered since. Seen from the last writer
  // nothing is open, so `readMerged` hands over rather than let Zoé's message go unnoticed.
  await merge(older);
  await later();
  expect([item(id).botActive, Boolean(item(id).waitingSince)]).toEqual([undefined, true]);
});

it("suggests replies from sources and quick replies, and forgets them once somebody has answered", async () => {
  system.records(QuickReplySchema).create({ shortcut: "garantia", message: "A garantia é de um ano." });
  const { id } = rita("Qual é a garantia?", "simples");
  const suggest = (instrucao = "") => post<SugereRespostaIaResponseJson>(`${id}/ai/reply`, { instrucao });
  // The channel has no assistant, yet a suggestion is only stored on the case for the operator;
  // nothing is sent to the customer until Ana posts it.
  const { texto, sugestao } = await suggest();
  expect(texto).toBe("A garantia é de um ano.");
  expect(item(id).aiSuggestion).toMatchObject({ interactionId: sugestao!.interactionId, sources: ["/garantia"] });
  await post(`${id}/messages`, { content: texto, aiSuggestionUse: 1 });
  expect(item(id).aiSuggestion).toBeUndefined();
  expect(await outcome(suggest())).toContain("Não há uma mensagem do cliente");
  rita("Aceitam cartão?", "simples");
  // Nobody asks for this suggestion: it appears once the alarms have run after the customer's
  // message.
  await later();
  expect(item(id).aiSuggestion).toMatchObject({ text: "Aceitamos Pix e cartão.", agentName: "Aurora" });
  // Sent by a person in the assistant's name: that is what the customer reads.
  const { interaction } = await post<{ interaction: CaseInteractionJson }>(`${id}/messages`, {
    content: "Aceitamos Pix e cartão.",
    asAssistant: true,
  });
  expect(interaction).toMatchObject({ authorName: "Aurora", isBot: true });
  rita("Vocês consertam relógios?", "simples");
  expect(await outcome(suggest())).toContain("não falam disso");
});

it("sums cases up, draws lessons from them, and reports on them", async () => {
  const { id } = rita("Vocês embrulham para presente?", "simples");
  await post(`${id}/messages`, { content: "Embrulhamos sim, sem custo, com cartão escrito à mão." });
  await post(`${id}/notes`, { content: "Cliente antiga" });
  // No AI provider is connected yet. The answers in the tests above come without one, but a
  // summary needs it, so the integration has to be created before the next calls.
  expect(await outcome(post(`${id}/ai/summary`))).toContain("AI_NOT_CONFIGURED");
  await companies.call(ana, "POST", "/integrations", {
    integration: {
      service: "openai",
      authenticationType: "AUTHENTICATION_TYPE_BEARER",
      clientId: playedKey(ana.store, "openai"),
    },
  });
  expect((await post<{ resumo: string }>(`${id}/ai/summary`)).resumo).toContain("Cliente antiga");
  expect((await post<{ resumo: string }>(`${id}/ai/summary`, { excludeInternal: true })).resumo).not.toContain(
    "Cliente antiga",
  );
  const { lessons } = await post<{ lessons: AgentLessonJson[] }>(`${id}/ai/lessons`);
  expect(lessons).toMatchObject([{ agentId: "aurora", status: "AGENT_LESSON_STATUS_SUGGESTED", caseId: id }]);
  // A second run over the same conversation adds nothing, so repeated requests do not pile up
  // duplicates and the store still holds one lesson.
  expect((await post<{ lessons?: AgentLessonJson[] }>(`${id}/ai/lessons`)).lessons ?? []).toEqual([]);
  expect(system.records(AgentLessonSchema).list()).toHaveLength(1);
  const { rows, total } = await post<CaseReportResponseJson>("report", { reportName: "AtendimentosPorCanal" });
  expect([rows, total]).toMatchObject([[{ name: "Chat do site", cases: 1 }], { cases: 1 }]);
});

// Last: the others are in the same hour.
it("leaves the rest to the team once it has answered so often in an hour", async () => {
  // Uses up the hour's allowance under the same key that the assistant builds from its company id.
  // The loop has no body because each permitted call counts as one answer; it ends at the first
  // refusal.
  while (isWithinPace("assistant loja", MOST_IN_AN_HOUR, { minutes: 60 }));
  const { id } = rita("Aceitam Pix?");
  await later();
  // The very first question is handed over, although the sources could answer it. The customer may
  // still get the goodbye, so only texts about Pix must be absent.
  expect(item(id).botActive).toBeFalsy();
  expect(said(id).filter((text) => text?.includes("Pix"))).toEqual([]);
});
