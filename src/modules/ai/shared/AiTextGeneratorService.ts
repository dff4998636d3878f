/*
 * Writes texts with an AI and lists the agents that can lend them a voice. The two methods fail
 * differently: loadAgents logs and answers an empty list, so a form stays usable without agents,
 * while generateText logs and throws again, leaving the caller to tell the user.
 */
import { AgentService as agents } from "#schema/ai/agent/agent_calls.js";
import type { AgentJson } from "#schema/ai/agent/agent_pb.js";
import { AiTextService as calls } from "#schema/ai/text/text_calls.js";
import type { GenerateRequestJson, GenerateResponseJson } from "#schema/ai/text/text_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { getSelectedAiIntegrationId } from "./aiSelection";

/**
 * Keywords may come as one comma-separated text, as typed in a field, or as a finished list.
 */
export type TextWish = Omit<GenerateRequestJson, "keywords"> & { keywords?: string | string[] };

/** A text takes longer than other calls. */
const TIMEOUT = 60_000;

export class AiTextGeneratorService extends BaseService {
  /** The company's agents that are switched on. */
  async loadAgents(category: AgentJson["category"] = "AGENT_CATEGORY_UNSPECIFIED"): Promise<AgentJson[]> {
    try {
      const { agentList = [] } = await this.call(agents.list, {
        category,
        agentType: "AGENT_TYPE_UNSPECIFIED",
        filter: {},
      });
      // An agent whose isActive is missing counts as switched off.
      return agentList.filter(({ isActive }) => isActive);
    } catch (error) {
      console.error("Erro ao carregar agentes:", error);
      return [];
    }
  }

  async generateText({
    keywords = [],
    language,
    ...wish
  }: TextWish): Promise<GenerateResponseJson & { content: string }> {
    // The text "promo, , verão " becomes ["promo", "verão"]; a list is passed on as it is.
    const words =
      typeof keywords === "string"
        ? keywords
            .split(",")
            .map((word) => word.trim())
            .filter(Boolean)
        : keywords;
    // The spread comes first, so the connection chosen in aiSelection replaces any that the wish
    // carries.
    const request: GenerateRequestJson = {
      ...wish,
      keywords: words,
      language: language || "pt-BR",
      integrationId: getSelectedAiIntegrationId(),
    };
    try {
      // The time-out belongs to this call alone: two texts may be written at once.
      const answer = await this.call(calls.generate, request, { timeout: TIMEOUT });
      return { ...answer, content: answer?.content ?? "" };
    } catch (error) {
      console.error("Erro ao gerar texto com IA:", error);
      throw error;
    }
  }
}
