/**
 * AI assistants in a case. They answer until an operator writes or takes the case, and hand over what they do not know. `startAssistant` puts one
 * into a case; so does the policy of a channel.
 */
import { AgentSchema, type AgentJson, type TestMessageJson } from "#schema/ai/agent/agent_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { isWithinPace } from "../../core/access/attempts.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { answerAs, type AgentAnswer } from "../ai/shared/answering.ts";
import { clearAlarm, defineAlarm, setAlarm } from "./alarms.ts";
import { addLine, casesOf, changeCase, channelOf, getCase, isOpen, messagesOf, now } from "./cases.ts";
import { isWithinHours } from "./config.ts";
import { followMessages } from "./events.ts";
import { ANSWERS, hasHeardRule, isByItself, sayByItself } from "./ownWords.ts";
import { begin, letAssistants, silence } from "./routing.ts";
import { answerCustomer, lastWay } from "./sending.ts";
import { contactOf } from "./shared/customerView.ts";

/** Most answers of an assistant in one case, since two assistants would talk to each other for ever. Then a person takes over. */
export const MOST_ANSWERS = 30;
/** Rate limit: most answers of a company's assistants in an hour. Strangers cause them, and each costs the company AI credit. */
export const MOST_IN_AN_HOUR = 300;
/** Debounce in milliseconds: customers write in several short messages. */
const PAUSE = 1500;
/** Timeout in milliseconds, longer than any AI takes. After it the question was lost in a restart, and is asked again. */
const PATIENCE = 150_000;

const ALARM = "assistant";
const plan = (context: Context, id: string, wait = PAUSE): void =>
  setAlarm(context, ALARM, id, Date.now() + wait, { id });

const agentsOf = (context: Context) => context.records(AgentSchema);

/** Lets an assistant answer in the case. Returns false if there is no such agent, or if an operator has the case. */
export function startAssistant(context: Context, { id = "" }: CaseJson, agentId = ""): boolean {
  const item = getCase(context, id);
  const agent = agentsOf(context).find(agentId);
  if (!agent?.isActive || item.operatorId || !isOpen(item)) return false;
  silence(context, item);
  clearAlarm(context, "triage", item.id!);
  const changes: CaseJson = {
    botActive: true,
    botAgentId: agent.id,
    botAgentName: agent.name,
    triageMode: false,
    ringOperatorId: "",
    ringExpiresAt: undefined,
    handedOverAt: undefined,
  };
  changeCase(context, item.id!, changes);
  if (item.waitingSince) plan(context, item.id!);
  return true;
}

/** Starts the channel's assistant by its policy, once for each case: what it has handed over does not come back to it. */
letAssistants((context, item, isNobodyThere) => {
  const { agentId, when } = channelOf(context, item.channelId)?.botPolicy ?? {};
  const isDue =
    when === "always" ||
    (when === "outside_hours" && !isWithinHours(context)) ||
    (when === "nobody_available" && isNobodyThere);
  return isDue && !item.botAgentId && startAssistant(context, item, agentId);
});

followMessages((context, { item, message }) => {
  // Leave automatic messages of other systems to a person.
  if (item.botActive && message.authorType === "CASE_AUTHOR_TYPE_VISITOR" && !isByItself(message))
    plan(context, item.id!);
});

defineAlarm(ALARM, (context, data) => {
  const id = String(data.id);
  const item = casesOf(context).find(id);
  if (!item?.botActive || item.mergedIntoCaseId) return;
  plan(context, id, PATIENCE);
  const { store, orgId } = context;
  context.afterwards(
    () => void reply(new Context(store, { orgId }), id).catch((error: unknown) => store.isOpen && console.error(error)),
  );
});

const isVisitor = ({ authorType }: CaseInteractionJson) => authorType === "CASE_AUTHOR_TYPE_VISITOR";
export const textOf = ({ content = "", channelMetadata }: CaseInteractionJson): string =>
  content || channelMetadata?.spoken || "";

/**
 * The messages between customer and company, oldest first, without notes, system lines and automatic messages. `withRules` includes those of
 * automations that answer a question.
 */
export const talkOf = (context: Context, caseId: string, limit = 40, withRules = false): CaseInteractionJson[] =>
  messagesOf(context)
    .list({ match: { caseId }, orderBy: [{ fieldName: "id", direction: "DESC" }], limit: limit * 2 })
    .filter(
      ({ isInternal, isSystem, deleted, channelMetadata }) =>
        !isInternal &&
        !isSystem &&
        !deleted &&
        (channelMetadata?.automatic !== "true" || (withRules && channelMetadata[ANSWERS] === "true")),
    )
    .slice(0, limit)
    .reverse();

/** The same messages, but only with the contact who wrote last: an answer must not use what another one said in the case. */
export function lastTalkOf(context: Context, caseId: string, withRules = false): CaseInteractionJson[] {
  const talk = talkOf(context, caseId, 40, withRules);
  const last = talk.findLast(isVisitor);
  const writer = last && contactOf(context, last);
  return writer ? talk.filter((message) => contactOf(context, message) === writer) : talk;
}

export const asHistory = (talk: CaseInteractionJson[]): TestMessageJson[] =>
  talk.map((message) => ({ text: textOf(message), isAgent: !isVisitor(message) }));

/** What the customer has asked since the last answer. */
export function openQuestion(talk: CaseInteractionJson[]): {
  asked: CaseInteractionJson[];
  before: CaseInteractionJson[];
} {
  const answered = talk.findLastIndex((message) => !isVisitor(message)) + 1;
  return { asked: talk.slice(answered), before: talk.slice(0, answered) };
}

/** The AI credit that was used in a case. */
export const spentOn =
  (context: Context, { id = "" }: CaseJson) =>
  (tokens: number): void => {
    const item = tokens && context.store.isOpen ? casesOf(context).find(id) : undefined;
    if (item) changeCase(context, id, { botTokensUsed: (item.botTokensUsed ?? 0) + tokens });
  };

const handsOver = (reason: string): AgentAnswer => ({ text: "", reason, used: [] });

function think(
  context: Context,
  item: CaseJson,
  agent: AgentJson | undefined,
  { asked, before }: ReturnType<typeof openQuestion>,
): Promise<AgentAnswer> | AgentAnswer {
  if ((item.botMessageCount ?? 0) >= MOST_ANSWERS) return handsOver(`Já são ${MOST_ANSWERS} respostas do assistente.`);
  if (!agent?.isActive) return handsOver("O agente foi desligado.");
  const question = asked.map(textOf).filter(Boolean).join("\n");
  if (!question) return handsOver("O cliente mandou um arquivo.");
  if (!isWithinPace(`assistant ${context.orgId}`, MOST_IN_AN_HOUR, { minutes: 60 }))
    return handsOver(`O assistente já deu ${MOST_IN_AN_HOUR} respostas nesta hora.`);
  return answerAs(context, agent, { question, history: asHistory(before), spent: spentOn(context, item) });
}

async function reply(context: Context, id: string): Promise<void> {
  const item = casesOf(context).find(id);
  if (!item || item.mergedIntoCaseId) return;
  const talk = () => openQuestion(lastTalkOf(context, id, true));
  const question = talk();
  const last = question.asked.at(-1)?.id;
  const agent = agentsOf(context).find(item.botAgentId ?? "");
  const { text, reason, used } = last ? await think(context, item, agent, question) : handsOver("");
  if (!context.store.isOpen) return;
  context.transaction(() => {
    const current = casesOf(context).find(id);
    // Drop the answer if an operator has taken the case, or if the customer has written again: then the new message is answered.
    if (!current?.botActive || current.mergedIntoCaseId || !isOpen(current) || talk().asked.at(-1)?.id !== last) return;
    clearAlarm(context, ALARM, id);
    if (!last) return;
    if (!text) return handOver(context, current, reason);
    // Skip a mere greeting if an automation has greeted the customer already.
    if (!used.length && hasHeardRule(context, id)) return;
    try {
      context.transaction(() => {
        answerCustomer(context, current, {
          content: text,
          ...lastWay(context, current),
          bot: agent!.name || "Assistente",
          facts: { agent_id: agent!.id! },
        });
        changeCase(context, id, { botMessageCount: (current.botMessageCount ?? 0) + 1 });
      });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      handOver(context, current, error.message);
    }
  });
}

/** Hands the case over to the team: it rings for operators, or waits in the queue with the reason. */
export function handOver(context: Context, item: CaseJson, reason: string): void {
  const name = item.botAgentName || "O assistente";
  const free = addLine(
    context,
    changeCase(context, item.id!, { botActive: false, handedOverAt: now() }),
    `${name} passou o atendimento para a equipe. ${reason}`.trim(),
  );
  begin(context, free);
  const after = getCase(context, item.id!);
  // Say goodbye only if the customer got no other automatic message (absence, question for a department, automation).
  if (after.triageMode || after.autoRepliedAt !== item.autoRepliedAt || hasHeardRule(context, item.id!)) return;
  try {
    sayByItself(context, after, {
      content: "Vou passar a conversa para a nossa equipe, que continua com você assim que puder.",
      ...lastWay(context, after),
      bot: name,
    });
    // Suppress the channel's automatic reply, which would also tell the customer to wait.
    changeCase(context, item.id!, { autoRepliedAt: now() });
  } catch (error) {
    console.warn(`The assistant could not say goodbye: ${(error as Error).message}`);
  }
}

/** Lets the assistant of a case read what came there by a merge. What is not the last word, such as an older question, is for the team. */
export function readMerged(context: Context, id: string): void {
  if (openQuestion(lastTalkOf(context, id, true)).asked.length) plan(context, id);
  else handOver(context, casesOf(context).get(id), "Outra conversa do cliente espera resposta.");
}

/** The agent whose knowledge helps with this case: the one in it, else that of its channel, else the company's main one. */
export function agentFor(context: Context, item: CaseJson): AgentJson | undefined {
  const ids = [item.botAgentId, item.automationAgentId, channelOf(context, item.channelId)?.botPolicy?.agentId];
  const own = ids.map((id) => agentsOf(context).find(id ?? "")).find((agent) => agent?.isActive);
  if (own) return own;
  // Of several agents, take the one with the most knowledge.
  const all = agentsOf(context)
    .list({ match: { isActive: true } })
    .sort((one, other) => (other.knowledgeSources?.length ?? 0) - (one.knowledgeSources?.length ?? 0));
  return (
    all.find(({ category }) => category === "AGENT_CATEGORY_SUPPORT") ??
    all.find(({ category }) => category !== "AGENT_CATEGORY_MARKETING")
  );
}
