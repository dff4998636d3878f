/** The company's agents. */
import { AgentSchema, AgentService, type AgentJson } from "#schema/ai/agent/agent_pb.js";
import { rule } from "../../core/rules.ts";

const agents = AgentService.method;

/** Sources and prompts weigh up to megabytes, and only the agent's own screen shows them. */
const short = ({ knowledgeSources: _sources, systemPrompt: _prompt, promptTemplate: _template, ...agent }: AgentJson): AgentJson => agent;

rule(agents.list, ({ filter = {}, ids = [], category, agentType }, context) => {
  const match = {
    ...(category && category !== "AGENT_CATEGORY_UNSPECIFIED" && { category }),
    ...(agentType && agentType !== "AGENT_TYPE_UNSPECIFIED" && { agentType }),
  };
  return { agentList: context.records(AgentSchema).list({ ...filter, ids: [...(filter.ids ?? []), ...ids], match }).map(short) };
});
rule(agents.create, (request, _, generic) => generic({ agent: { ...request.agent, agentType: "AGENT_TYPE_CUSTOM" } }));
