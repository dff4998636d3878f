/** What an agent gives to texts that are written in its voice. */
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

/** Nothing for an agent that was switched off or deleted: the text is then written without one. */
export function voiceOf(context: Context, agentId = ""): Voice | undefined {
  const agent = context.records(AgentSchema).find(agentId);
  return agent?.isActive ? pick(agent, voiceMembers) : undefined;
}
