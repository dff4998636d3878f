/** The voice of an agent, for texts written in its style. */
import { AgentSchema, type AgentJson } from "#schema/ai/agent/agent_pb.js";
import type { Context } from "../../../core/context.ts";
import { pick } from "../../../core/pick.ts";

const voiceMembers = [
  "companyName",
  "segment",
  "targetAudience",
  "toneOfVoice",
  "valueProposition",
  "productsServices",
  "differentials",
  "contentTopics",
  "systemPrompt",
] as const satisfies (keyof AgentJson)[];
export type Voice = Pick<AgentJson, (typeof voiceMembers)[number]>;

/** The agent's voice; nothing if it was switched off or deleted. */
export function voiceOf(context: Context, agentId = ""): Voice | undefined {
  const agent = context.records(AgentSchema).find(agentId);
  return agent?.isActive ? pick(agent, voiceMembers) : undefined;
}
