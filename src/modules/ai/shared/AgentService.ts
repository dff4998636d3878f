/*
 * Handles the records of AI agents and the calls in which an AI helps to write or try one out.
 * Records follow the inherited path, with setModel completing what the server left out. The
 * writing aids send the connection chosen in aiSelection, read at the moment of the call, while
 * testAnswer sends the agent itself. Calls that wait for an AI get 60 seconds; the others keep the
 * inherited time-out.
 */
import { AgentService as calls } from "#schema/ai/agent/agent_calls.js";
import type {
  AgentJson,
  BusinessContextJson,
  CheckSiteResponseJson,
  TestMessageJson,
  TestResponseJson,
} from "#schema/ai/agent/agent_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { agentCategories, agentFields } from "./agentFields";
import { getSelectedAiIntegrationId } from "./aiSelection";

/** An AI thinks longer than a register takes to answer. */
const THINKING = 60_000;

/** The company's assistants: whom they speak for, what they know, and how they talk. */
export class AgentService extends BaseCrudService<AgentJson> {
  constructor() {
    super({
      calls,
      entityKey: "agent",
      filterModule: "ai.agent",
      fields: agentFields,
      findFilters: [{ type: "textbox", width: "400px", name: "main", label: "Buscar agente" }],
      findGridColumns: gridColumns(agentFields, {
        name: { width: 260 },
        category: { width: 140 },
        description: { width: "*" },
        isActive: { width: 90 },
      }),
    });
    this.resourceUrl = "/ai/agents";
    this.setRecord();
  }

  /**
   * These are the starting values of a new agent. setModel takes its member names from here, so a
   * member added here is also filled in on records that are read.
   */
  override getModel(): AgentJson {
    return {
      code: "",
      name: "",
      description: "",
      category: "AGENT_CATEGORY_GENERAL",
      isActive: true,
      integrationId: "",
      companyName: "",
      segment: "",
      targetAudience: "",
      toneOfVoice: "",
      valueProposition: "",
      productsServices: "",
      differentials: "",
      contentTopics: "",
      model: "",
      temperature: 0.8,
      maxTokens: 4096,
      capabilities: [],
      imageModel: "",
      imageStyle: "",
      avatarUrl: "",
      promptTemplate: "",
      systemPrompt: "",
      sourceAgentId: "",
      knowledgeSources: [],
    };
  }

  /** Members that hold their defaults don't travel. */
  override setModel(agent: AgentJson): void {
    // A missing member stands for false or 0, not for the starting value. Without these three
    // overrides an inactive agent, whose isActive was left out, would open as active, and a
    // temperature of 0 would turn into 0.8.
    const blank = { ...this.getModel(), isActive: false, temperature: 0, maxTokens: 0 };
    // Only null and undefined are replaced, so a false, 0 or empty text that did arrive stays. The
    // agent passed in is changed in place.
    for (const [name, value] of Object.entries(blank)) (agent as Record<string, unknown>)[name] ??= value;
  }

  /** Lists know no sources: a record that is opened is read by itself. */
  override async crudListByIds(ids: string[]): Promise<AgentJson[]> {
    // The reads run at the same time and the results keep the order of ids. One read that rejects
    // makes the whole call reject; one that gives undefined is just left out.
    const found = await Promise.all(ids.map((id) => this.crudGet(id)));
    return found.filter((agent) => agent !== undefined);
  }

  /**
   * An unknown or missing category gives an empty label.
   */
  getCategoryLabel(category?: string): string {
    return agentCategories.find(({ value }) => value === category)?.label ?? "";
  }

  /** All of the company's agents, as forms offer them. */
  async listAgents(): Promise<AgentJson[]> {
    return (await this.call(calls.list, { filter: {} })).agentList ?? [];
  }

  async listTemplates(): Promise<AgentJson[]> {
    return (await this.call(calls.listTemplates, {})).agentList ?? [];
  }

  async suggestBusinessContext(
    companyName: string,
    category: AgentJson["category"],
    brief: string,
  ): Promise<BusinessContextJson> {
    // The connection is an empty string while the user has chosen none.
    const request = { companyName, category, brief, integrationId: getSelectedAiIntegrationId() };
    return (await this.call(calls.suggestContext, request, { timeout: THINKING })).context ?? {};
  }

  async rewriteText(instruction: string, maxCharacters: number): Promise<string> {
    return (
      (
        await this.call(
          calls.rewriteText,
          { instruction, maxCharacters, integrationId: getSelectedAiIntegrationId() },
          { timeout: THINKING },
        )
      ).text ?? ""
    );
  }

  confereSite(url: string): Promise<CheckSiteResponseJson> {
    return this.call(calls.checkSite, { url });
  }

  /** What the agent, as it stands on the screen, would answer a customer. */
  testAnswer(agent: AgentJson, history: TestMessageJson[], question: string): Promise<TestResponseJson> {
    // The whole agent and the conversation so far travel with the question, so the answer reflects
    // edits that haven't been saved.
    return this.call(calls.test, { agent, history, question }, { timeout: THINKING, skipDedup: true });
  }
}
