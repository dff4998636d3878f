/** What an agent gives to texts that are written in its voice. */
import { AgentSchema, type AgentJson } from "#schema/ai/agent/agent_pb.js";
import type { Context } from "../../../core/context.ts";

export type Voice = Pick<
  AgentJson,
  | "companyName"
  | "segment"
  | "targetAudience"
  | "toneOfVoice"
  | "valueProposition"
  | "productsServices"
  | "differentials"
  | "contentTopics"
  | "systemPrompt"
>;

/** Nothing for an agent that was switched off or deleted: the text is then written without one. */
export function voiceOf(context: Context, agentId = ""): Voice | undefined {
  const agent = context.records(AgentSchema).find(agentId);
  if (!agent?.isActive) return undefined;
  const {
    companyName,
    segment,
    targetAudience,
    toneOfVoice,
    valueProposition,
    productsServices,
    differentials,
    contentTopics,
    systemPrompt,
  } = agent;
  return {
    companyName,
    segment,
    targetAudience,
    toneOfVoice,
    valueProposition,
    productsServices,
    differentials,
    contentTopics,
    systemPrompt,
  };
}
