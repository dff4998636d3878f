/**
 * An agent in a case. It answers by itself until somebody of the team writes or takes the case; what it does not know, it hands
 * over. `startAssistant` puts one into a case; a channel's own policy does so too.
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

/** Then a person has to look: two assistants would talk to each other for ever. */
export const MOST_ANSWERS = 30;
/** Of a company in an hour. Strangers decide how many there are, and each costs what the company has bought of its AI. */
export const MOST_IN_AN_HOUR = 300;
/** Customers write in several short messages. */
const PAUSE = 1500;
/** Longer than any AI may take: after that the question was lost in a stop, and is asked again. */
const PATIENCE = 150_000;

const ALARM = "assistant";
const plan = (context: Context, id: string, wait = PAUSE): void =>
  setAlarm(context, ALARM, id, Date.now() + wait, { id });

const agentsOf = (context: Context) => context.records(AgentSchema);

/** False where there is no such agent, or a person has the case. */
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

/** Once in a case: what it has handed over does not come back to it. */
letAssistants((context, item, isNobodyThere) => {
  const { agentId, when } = channelOf(context, item.channelId)?.botPolicy ?? {};
  const isDue =
    when === "always" ||
    (when === "outside_hours" && !isWithinHours(context)) ||
    (when === "nobody_available" && isNobodyThere);
  return isDue && !item.botAgentId && startAssistant(context, item, agentId);
});

followMessages((context, { item, message }) => {
  // What another machine has sent by itself waits for a person.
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
 * What customer and company have said to each other, the oldest first: no notes, no lines, nothing automatic but the
 * answers of rules where they count.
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

/** The same with whoever wrote last: in a conversation of several people no answer is made of what another one said. */
export function lastTalkOf(context: Context, caseId: string, withRules = false): CaseInteractionJson[] {
  const talk = talkOf(context, caseId, 40, withRules);
  const last = talk.findLast(isVisitor);
  const writer = last && contactOf(context, last);
  return writer ? talk.filter((message) => contactOf(context, message) === writer) : talk;
}

export const asHistory = (talk: CaseInteractionJson[]): TestMessageJson[] =>
  talk.map((message) => ({ text: textOf(message), isAgent: !isVisitor(message) }));

/** The customer's words since the last answer. */
export function openQuestion(talk: CaseInteractionJson[]): {
  asked: CaseInteractionJson[];
  before: CaseInteractionJson[];
} {
  const answered = talk.findLastIndex((message) => !isVisitor(message)) + 1;
  return { asked: talk.slice(answered), before: talk.slice(0, answered) };
}

/** What an AI has cost in a case, by its own count. */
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
    // Somebody has taken it meanwhile, or the customer has gone on: then that is what wants an answer.
    if (!current?.botActive || current.mergedIntoCaseId || !isOpen(current) || talk().asked.at(-1)?.id !== last) return;
    clearAlarm(context, ALARM, id);
    if (!last) return;
    if (!text) return handOver(context, current, reason);
    // A greeting alone: a rule has greeted him already.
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

/** From here on it is a case like any other: it rings, or waits with its reason. */
function handOver(context: Context, item: CaseJson, reason: string): void {
  const name = item.botAgentName || "O assistente";
  const free = addLine(
    context,
    changeCase(context, item.id!, { botActive: false, handedOverAt: now() }),
    `${name} passou o atendimento para a equipe. ${reason}`.trim(),
  );
  begin(context, free);
  const after = getCase(context, item.id!);
  // The channel's own reply, the question for a department, or what a rule has said before, is enough.
  if (after.triageMode || after.autoRepliedAt !== item.autoRepliedAt || hasHeardRule(context, item.id!)) return;
  try {
    sayByItself(context, after, {
      content: "Vou passar a conversa para a nossa equipe, que continua com você assim que puder.",
      ...lastWay(context, after),
      bot: name,
    });
    // The customer need not hear a second time that he has to wait.
    changeCase(context, item.id!, { autoRepliedAt: now() });
  } catch (error) {
    console.warn(`The assistant could not say goodbye: ${(error as Error).message}`);
  }
}

/** Whose knowledge helps with this case: that of the agent in it, of its channel, or of the company's usual one. */
export function agentFor(context: Context, item: CaseJson): AgentJson | undefined {
  const ids = [item.botAgentId, item.automationAgentId, channelOf(context, item.channelId)?.botPolicy?.agentId];
  const own = ids.map((id) => agentsOf(context).find(id ?? "")).find((agent) => agent?.isActive);
  if (own) return own;
  // Of several, the one that was taught most.
  const all = agentsOf(context)
    .list({ match: { isActive: true } })
    .sort((one, other) => (other.knowledgeSources?.length ?? 0) - (one.knowledgeSources?.length ?? 0));
  return (
    all.find(({ category }) => category === "AGENT_CATEGORY_SUPPORT") ??
    all.find(({ category }) => category !== "AGENT_CATEGORY_MARKETING")
  );
}
