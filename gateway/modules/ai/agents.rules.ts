/** The register of AI agents, and the AI functions of their form. */
import { AgentSchema, AgentService, type AgentJson } from "#schema/ai/agent/agent_pb.js";
import { AutomationSchema } from "#schema/supportcenter/automation/automation_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { agentTones } from "../../../src/modules/ai/shared/agentFields.ts";
import { tellsWriters } from "../../core/colleagues.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { fold } from "../../core/filter.ts";
import { agentTemplates } from "./agentTemplates.ts";
import { rewriteText, suggestContext } from "./agentTexts.ts";
import { answerAs } from "./shared/answering.ts";
import { askAi } from "./shared/askAi.ts";
import { checkSite } from "./shared/sites.ts";
import { closest, cutText } from "./shared/words.ts";

const agents = AgentService.method;
tellsWriters(AgentSchema);
const MOST_SOURCES = 100;

/** Leaves out sources and prompts, which are large and needed only in the agent's form. */
const short = ({
  knowledgeSources: _sources,
  systemPrompt: _prompt,
  promptTemplate: _template,
  ...agent
}: AgentJson): AgentJson => agent;

rule(agents.list, ({ filter = {}, ids = [], category, agentType }, context) => {
  // An unspecified category or type means no restriction, so it is left out of the match instead
  // of being compared.
  const match = {
    ...(category && category !== "AGENT_CATEGORY_UNSPECIFIED" && { category }),
    ...(agentType && agentType !== "AGENT_TYPE_UNSPECIFIED" && { agentType }),
  };
  // Ids may come inside the filter or beside it; both lists are joined into one.
  return {
    agentList: context
      .records(AgentSchema)
      .list({ ...filter, ids: [...(filter.ids ?? []), ...ids], match })
      .map(short),
  };
});

/**
 * Throws on the first broken rule and otherwise returns the agent unchanged, so that create and
 * test can use it inside an expression. A missing agent or one without sources passes.
 */
function checked(agent: AgentJson = {}): AgentJson {
  const sources = agent.knowledgeSources ?? [];
  if (sources.length > MOST_SOURCES)
    throw invalid(
      `Um agente tem até ${MOST_SOURCES} fontes. Junte as que tratam do mesmo assunto.`,
      "agent.knowledgeSources",
    );
  // URL.parse gives null for text that is no address, so an empty or malformed url is refused just
  // like one with http.
  const open = sources.find(
    ({ type, url = "" }) => type === "KNOWLEDGE_SOURCE_TYPE_SITE" && URL.parse(url)?.protocol !== "https:",
  );
  if (open)
    throw invalid(`O endereço da fonte "${open.title}" precisa começar com https://.`, "agent.knowledgeSources");
  return agent;
}

// The type is set after the spread, so whatever the request says, a created agent is a custom one
// and not a template.
rule(agents.create, ({ agent }, _, generic) =>
  generic({ agent: { ...checked(agent), agentType: "AGENT_TYPE_CUSTOM" } }),
);
rule(agents.update, (request, _, generic) => {
  checked(request.agent);
  return generic(request);
});
// An agent can't be deleted while a channel or an automation still names it, since they would
// point at nothing. The message names the first one found, so that the user knows where to choose
// another.
rule(agents.delete, (request, context, generic) => {
  // The agent's id sits inside botPolicy, so the channels are searched one by one; automations
  // hold it at the top level and can be matched directly.
  const channel = context
    .records(SupportChannelSchema)
    .list()
    .find(({ botPolicy }) => botPolicy?.agentId === request.id);
  if (channel)
    throw invalid(`O canal "${channel.name}" responde com este agente. Escolha outro no canal antes de excluir.`, "id");
  const automation = context.records(AutomationSchema).first({ match: { agentId: request.id } });
  if (automation)
    throw invalid(
      `A automação "${automation.name}" escreve com este agente. Escolha outro nela antes de excluir.`,
      "id",
    );
  return generic(request);
});

rule(agents.listTemplates, () => ({ agentList: agentTemplates }));

rule(agents.suggestContext, async ({ companyName = "", category, brief = "", integrationId }, context) => {
  if (!companyName.trim()) throw invalid("Informe a empresa pela qual o agente fala.", "companyName");
  const found = await askAi(
    context,
    suggestContext,
    { empresa: companyName.trim(), categoria: category, sobre: brief },
    { integrationId },
  );
  // The answer may not be one of the listed tones word for word. An equal value under fold is
  // taken first, then the closest display text, and if neither is found the tone stays empty.
  const tone =
    agentTones.find(({ value }) => fold(value) === fold(found.toneOfVoice)) ??
    closest(found.toneOfVoice, agentTones, ({ text }) => text);
  // The spread comes first, so that the shortened name and description and the matched tone
  // replace what the AI returned.
  return {
    context: {
      ...found,
      name: cutText(found.name, 120),
      description: cutText(found.description, 300),
      toneOfVoice: tone?.value ?? "",
    },
  };
});

rule(agents.rewriteText, async ({ instruction = "", maxCharacters = 0, integrationId }, context) => {
  const { texto } = await askAi(
    context,
    rewriteText,
    { pedido: instruction, limite: maxCharacters },
    { integrationId },
  );
  // The limit is also part of the request, but an answer can still run over it, so it is enforced
  // here. Zero means no limit.
  return { text: maxCharacters ? cutText(texto, maxCharacters) : texto };
});

rule(agents.checkSite, ({ url = "" }) => checkSite(url));

// Uses the agent as sent in the request, not the stored one, so that a form can be tried before it
// is saved. It has to pass the same check as a saved agent.
rule(agents.test, async ({ agent = {}, history, question = "" }, context) => {
  const { text, reason, used } = await answerAs(context, checked(agent), { question, history });
  // An empty text is what marks a handover to a person. Several passages can come from one source,
  // so each title is listed once, in order of first use.
  return { text, reason, handsOver: !text, sources: [...new Set(used.map(({ title }) => title))] };
});
