/** The business context of an agent: filled by an AI, and turned into its prompt. */
import type { AgentJson, BusinessContextJson } from "#schema/ai/agent/agent_pb.js";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";

export const contextFields = [
  "segment",
  "targetAudience",
  "toneOfVoice",
  "valueProposition",
  "productsServices",
  "differentials",
  "contentTopics",
] as const;

export const hasContext = (agent: AgentJson): boolean => contextFields.some((field) => agent[field]?.trim());

/** What the suggestion brings for the fields; those with a text of their own only where all are to be replaced. */
export const suggestedFields = (
  agent: AgentJson,
  suggestion: BusinessContextJson,
  replacesAll: boolean,
): Partial<AgentJson> =>
  Object.fromEntries(
    contextFields
      .filter((field) => suggestion[field]?.trim() && (replacesAll || !agent[field]?.trim()))
      .map((field) => [field, suggestion[field]]),
  );

/** The server's message, else `late` for a time-out and `other` for the rest. */
export function failureText(error: unknown, { late, other }: { late: string; other: string }): string {
  const { timeout, message = "", body, code } = (error ?? {}) as Partial<ErrorRecord>;
  if (timeout || /timeout/i.test(message)) return late;
  const text = body && code !== "NO_RESPONSE" ? getErrorMessage(error) : "";
  return text.replace(/^.*desc = /, "") || other;
}

/** How the description can be written anew. */
export const rewriteStyles = [
  { key: "curta", text: "Mais curta", words: "de forma mais curta e direta" },
  { key: "amigavel", text: "Mais amigável", words: "de forma mais amigável e próxima" },
  { key: "detalhada", text: "Mais detalhada", words: "de forma mais detalhada" },
  { key: "formal", text: "Mais formal", words: "de forma mais formal" },
] as const;

export const DESCRIPTION_LIMIT = 300;

export function rewriteInstruction({ name = "", description = "" }: AgentJson, words: string, brief: string): string {
  const task = description.trim()
    ? `Reescreva ${words} a descrição abaixo, de um agente de IA.\n\nDescrição: ${description.trim()}`
    : `Escreva a descrição de um agente de IA chamado ${name}.`;
  const told = brief.trim() ? `\nO que o agente faz, nas palavras de quem o criou: ${brief.trim()}` : "";
  return `${task}${told}\n\nResponda só com o novo texto, em português, na terceira pessoa, com até ${DESCRIPTION_LIMIT} caracteres.`;
}

export const withoutQuotes = (text: string): string =>
  text
    .trim()
    .replace(/^["“”]/, "")
    .replace(/["“”]$/, "");

/** A new agent, copied from its model. */
export const proposalFrom = (fresh: AgentJson, model: AgentJson, label: string, companyName: string): AgentJson => ({
  ...fresh,
  name: `Agente de ${label}`,
  category: model.category,
  companyName,
  model: model.model ?? "",
  temperature: model.temperature || 0.8,
  maxTokens: model.maxTokens || 4096,
  capabilities: [...(model.capabilities ?? [])],
  imageModel: model.imageModel ?? "",
  imageStyle: model.imageStyle ?? "",
  avatarUrl: model.avatarUrl ?? "",
  promptTemplate: model.promptTemplate ?? "",
  sourceAgentId: model.id ?? "",
});
