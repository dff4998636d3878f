/** What an AI does for operators: it suggests replies, writes summaries, and teaches its agents from resolved cases. */
import { AgentSchema, type AgentJson } from "#schema/ai/agent/agent_pb.js";
import {
  CaseAssistanceService,
  type CaseReportRowJson,
  type SugereRespostaIaResponseJson,
} from "#schema/supportcenter/case/assistance_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { answerAs, writeAs, type Knowledge } from "../ai/shared/answering.ts";
import { aiConnections, askAi, defineAi } from "../ai/shared/askAi.ts";
import { learnFrom } from "../ai/shared/learning.ts";
import { cutText, sentence } from "../ai/shared/words.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { defineSource } from "../reports/shared/sources.ts";
import { defineAlarm, setAlarm } from "./alarms.ts";
import { agentFor, asHistory, openQuestion, spentOn, startAssistant, lastTalkOf, talkOf, textOf } from "./assistant.ts";
import { outside } from "./automations/running.ts";
import { caseReports, figuresOf } from "./caseFigures.ts";
import { casesOf, changeCase, getCase, messagesOf, now } from "./cases.ts";
import { followMessages } from "./events.ts";

/**
 * Lets an AI help operators with cases: it suggests replies, summarizes conversations, draws
 * lessons from them and writes for automations; the case reports are answered here too.
 * Suggestions and lessons can be requested directly or come from stored alarms, and both ways end
 * in the same functions, suggest and learn. Alarms hand this slow work to later, which runs it
 * after the transaction with a context of its own. Reports take their figures from figuresOf, both
 * for direct requests and for the sources registered by name.
 */
const { method } = CaseAssistanceService;

// --- Suggested replies. Their knowledge is searched like that of an assistant, and includes the quick replies.

const quickReplies = (context: Context): Knowledge[] =>
  context
    .records(QuickReplySchema)
    .list({ limit: 1000 })
    .map(({ id = "", shortcut = "", message = "" }) => ({
      id,
      kind: "quickReply",
      title: `/${shortcut.replace(/^\//, "")}`,
      text: message,
    }));

async function suggest(context: Context, item: CaseJson, request = ""): Promise<SugereRespostaIaResponseJson> {
  // Splits the latest talk into the customer's messages that still await an answer and the history
  // before them.
  const { asked, before } = openQuestion(lastTalkOf(context, item.id!));
  const question = asked.map(textOf).filter(Boolean).join("\n");
  const last = asked.at(-1);
  // Messages without text leave the question empty, and are refused like a missing question.
  if (!last || !question) throw invalid("Não há uma mensagem do cliente à espera de resposta.", "caseId");
  // Without an agent an empty one is used, so the quick replies still serve as knowledge.
  const agent: AgentJson = agentFor(context, item) ?? {};
  const { text, used } = await answerAs(context, agent, {
    question,
    history: asHistory(before),
    request,
    more: quickReplies(context),
    isPartial: true,
    spent: spentOn(context, item),
  });
  if (!text)
    throw new Refusal(
      422,
      "NO_SUGGESTION",
      agent.id
        ? `As fontes de ${agent.name} e as respostas rápidas não falam disso.`
        : "As respostas rápidas não falam disso. Um agente de IA com fontes da empresa sabe responder mais.",
    );
  // Several passages used can belong to one article. The key of id and title leaves each article
  // in the list once.
  const artigos = [...new Map(used.map(({ id, title }) => [`${id} ${title}`, { id, titulo: title }])).values()];
  // An agent without a chosen connection shows the name of the first one; if none is found, the
  // name stays empty.
  const aiName =
    aiConnections(context).find(({ id }) => !agent.integrationId || id === agent.integrationId)?.name ?? "";
  const sugestao = {
    text,
    interactionId: last.id,
    createdAt: now(),
    agentName: agent.name ?? "",
    aiName,
    sources: artigos.map(({ titulo }) => titulo),
  };
  // Keep the suggestion only if the customer has not written again meanwhile.
  const isOpenStill = openQuestion(lastTalkOf(context, item.id!)).asked.at(-1)?.id === last.id;
  // The AI's answer took time, so the case is looked at again before writing. An outdated
  // suggestion is still returned to the caller, just not stored on the case.
  if (isOpenStill) context.transaction(() => changeCase(context, item.id!, { aiSuggestion: sugestao }));
  return { texto: text, artigos, sugestao };
}

rule(method.suggestReply, ({ caseId, instrucao }, context) =>
  suggest(context, getCase(context, caseId), instrucao?.trim()),
);

/** Suggests a reply to the operator when the customer writes, if an agent knows something about it. */
followMessages((context, { item, message }) => {
  // Applies only to customers' messages with text, in cases that an operator has taken and for
  // which suggestions are not turned off.
  const isAsked =
    message.authorType === "CASE_AUTHOR_TYPE_VISITOR" && item.operatorId && !item.aiSuggestionOff && message.content;
  // The wait gathers messages written in quick succession. The alarm's key is the case, so a later
  // message replaces the alarm: messages at 0 s and 1 s lead to one suggestion, at about 2.5 s.
  if (isAsked && agentFor(context, item))
    setAlarm(context, "suggestion", item.id!, Date.now() + 1500, { id: item.id! });
});

/** Runs slow work in the background, after the current transaction. */
const later = (context: Context, work: (context: Context) => Promise<unknown>): void => {
  // Only the store and the company are carried over, because the work outlives the request whose
  // context this is.
  const { store, orgId } = context;
  context.afterwards(() => {
    // Nobody awaits this promise, so its errors must be caught here.
    void work(new Context(store, { orgId })).catch((error: unknown) => {
      // A refusal is a normal outcome, for example when no source covers the question, and is not
      // logged. Nor are errors that come after the store was closed.
      if (store.isOpen && !(error instanceof Refusal)) console.error(error);
    });
  });
};

defineAlarm("suggestion", (context, { id }) => {
  // The case is read anew: since the alarm was set, the operator may have left it or turned
  // suggestions off.
  const item = casesOf(context).find(String(id));
  if (item?.operatorId && !item.aiSuggestionOff) later(context, (own) => suggest(own, item));
});

// --- Summaries

interface Talk {
  contato: string;
  canal: string;
  /**
   * Oldest message first. The speaker is one of the three words that the function speaker gives,
   * and play below compares with them literally.
   */
  conversa: { de: string; texto: string }[];
}

const summarize = defineAi({
  id: "atendimento.resumo",
  title: "Resumos de atendimentos",
  instruction:
    "Resuma este atendimento para quem não o leu: o que o cliente queria, o que foi combinado e o que ficou pendente. Até cinco frases, somente com o que está na conversa.",
  shape: { resumo: "" },
  seconds: 60,
  // Builds a summary from quoted messages alone, without asking an AI.
  play: ({ contato, canal, conversa }: Talk) => {
    // Texts of up to three characters, such as "ok", say too little to be quoted.
    const said = (who: string) => conversa.filter(({ de, texto }) => de === who && texto.length > 3);
    // The customer's first message stands for the wish; of the team's answers and the internal
    // notes the last one counts.
    const [wish, answer, note] = [said("cliente")[0], said("equipe").at(-1), said("nota interna").at(-1)];
    // Parts that do not apply become undefined or false and are filtered out below. The customer's
    // last message is compared by identity with the first quoted one, so a talk with a single
    // message does not quote it twice.
    const parts = [
      wish && `${contato || "O cliente"} escreveu${canal ? ` por ${canal}` : ""}: "${cutText(wish.texto, 240)}"`,
      answer && `A equipe respondeu: "${cutText(answer.texto, 240)}"`,
      note && `Nota interna: "${cutText(note.texto, 240)}"`,
      conversa.at(-1)?.de === "cliente" &&
        conversa.at(-1) !== wish &&
        `Por último o cliente disse: "${cutText(conversa.at(-1)!.texto, 160)}"`,
    ];
    return {
      resumo: parts
        .filter((part) => typeof part === "string")
        .map(sentence)
        .join(" "),
    };
  },
});

/**
 * The internal flag is tested first, since a note would otherwise count as an answer of the team.
 * Whoever is not the visitor counts as the team, assistants included.
 */
const speaker = ({ authorType, isInternal }: CaseInteractionJson) =>
  isInternal ? "nota interna" : authorType === "CASE_AUTHOR_TYPE_VISITOR" ? "cliente" : "equipe";

rule(method.summarize, async ({ caseId, excludeInternal }, context) => {
  const item = getCase(context, caseId);
  // Descending order with a limit gives the 200 latest messages; reversing them restores the order
  // of the conversation.
  const all = messagesOf(context)
    .list({ match: { caseId: item.id }, orderBy: [{ fieldName: "id", direction: "DESC" }], limit: 200 })
    .reverse();
  // Drops system messages, deleted ones and those without text, and internal notes if the request
  // excludes them.
  const conversa = all
    .filter(
      (message) => !message.isSystem && !message.deleted && textOf(message) && !(excludeInternal && message.isInternal),
    )
    .map((message) => ({ de: speaker(message), texto: textOf(message) }));
  if (!conversa.length) throw invalid("Este atendimento ainda não tem mensagens para resumir.", "caseId");
  // The channel is sought in all loaded messages, not only the summarized ones, and the latest one
  // named wins.
  const talk = {
    contato: item.visitorName ?? "",
    canal: all.findLast(({ channelName }) => channelName)?.channelName ?? "",
    conversa,
  };
  const { resumo } = await askAi(context, summarize, talk, { spent: spentOn(context, item) });
  return { resumo };
});

// --- Lessons

async function learn(context: Context, item: CaseJson) {
  const agent = agentFor(context, item);
  // The alarm below checks for an agent beforehand, so this refusal mainly answers a direct
  // request.
  if (!agent) throw invalid("Crie um agente de IA para que ele aprenda com as conversas.", "caseId");
  // Learn only from what people have written, not from the assistants' own messages.
  const talk = talkOf(context, item.id!, 60)
    .filter(({ isBot }) => !isBot)
    .map((message) => ({ de: speaker(message) as "cliente" | "equipe", texto: textOf(message) }));
  const lessons = await learnFrom(context, agent, talk, { caseId: item.id!, caseNumber: item.number });
  return { agentId: agent.id, agentName: agent.name, lessons };
}

rule(method.suggestLessons, ({ caseId }, context) => learn(context, getCase(context, caseId)));

/** Runs some time after a case was resolved on a channel from which agents learn. */
defineAlarm("lessons", (context, { id }) => {
  const item = casesOf(context).find(String(id));
  // Without an agent the alarm ends silently, as nobody is there to read a refusal.
  if (item && agentFor(context, item)) later(context, (own) => learn(own, item));
});

// Lets an automation have an agent write a message or take over the conversation.

outside.write = async (context, item, order, agentId) => {
  const agent = context.records(AgentSchema).find(agentId);
  // Refuses an unknown agent as well as an inactive one.
  if (!agent?.isActive) throw invalid("Nenhum agente de IA ativo pode escrever esta mensagem.");
  const text = await writeAs(context, agent, {
    order,
    contact: item.visitorName ?? "",
    history: asHistory(lastTalkOf(context, item.id!)),
    spent: spentOn(context, item),
  });
  return { text, name: agent.name ?? "" };
};
outside.takeOver = (context, item, agentId) => {
  // Without a given agent, the one that suits the case is tried. If the start fails, the case is
  // read again to tell whether a person already has it.
  if (startAssistant(context, item, agentId || agentFor(context, item)?.id)) return;
  throw invalid(
    getCase(context, item.id!).operatorId
      ? "O atendimento já está com uma pessoa."
      : "Nenhum agente de IA ativo pode continuar a conversa.",
  );
};

// --- Reports

const lasted = (seconds = 0): string => {
  // Traced: 20 s rounds to 0 minutes but shows "1 min"; 5400 s gives "1 h 30 min"; from 2880
  // minutes on, whole days are shown, so 172800 s gives "2 dias". Zero or missing seconds give an
  // empty text.
  const minutes = Math.round(seconds / 60);
  if (!seconds) return "";
  return minutes < 60
    ? `${Math.max(1, minutes)} min`
    : minutes < 2880
      ? `${Math.floor(minutes / 60)} h ${minutes % 60} min`
      : `${Math.round(minutes / 1440)} dias`;
};
/**
 * Without ratings the average is left out, since a 0 would look like a bad rating.
 */
const printed = (rows: CaseReportRowJson[]) =>
  rows.map((row) => ({
    ...row,
    firstResponse: lasted(row.firstResponseSeconds),
    resolution: lasted(row.resolutionSeconds),
    csatAverage: row.csatCount ? row.csatAverage : undefined,
  }));

for (const name of Object.keys(caseReports)) {
  defineSource(name, {
    permission: "atendimento.conversa.consulta",
    // Uses the same figures and formatting as the report rule below, so both show the same values.
    run: (context, filter) => printed(figuresOf(context, name, filter).rows),
  });
}

rule(method.report, async ({ reportName = "", filter = {} }, context) => {
  // The formatted rows go into the report, while the caller also gets the raw ones, with durations
  // in seconds, and the total.
  const { rows, total } = figuresOf(context, reportName, filter);
  return {
    response: await reportAnswer(context, {
      modulo: "supportcenter_relatorios",
      name: reportName,
      filter,
      data: { data: printed(rows) },
    }),
    rows,
    total,
  };
});
