/*
 * Holds the fixed choices and captions for agents, from which forms, grids and prompts take their
 * wording. AgentService builds its grid columns from agentFields and looks category labels up in
 * agentCategories, which also serves as the options of the category field. Tones have a value that
 * is stored and a text that is read: "Descontraido" is saved without its accent, and fillPrompt
 * puts "Descontraído" into the prompt. Changing a value therefore cuts the link to agents already
 * saved with it, while labels and texts can change freely.
 */
import type { AgentCategoryJson, AgentJson } from "#schema/ai/agent/agent_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/** What agents are for, in the order in which a new one offers them. */
export const agentCategories = [
  { value: "AGENT_CATEGORY_SUPPORT", label: "Atendimento" },
  { value: "AGENT_CATEGORY_SALES", label: "Vendas" },
  { value: "AGENT_CATEGORY_SCHEDULING", label: "Agendamento" },
  { value: "AGENT_CATEGORY_FINANCIAL", label: "Cobrança" },
  { value: "AGENT_CATEGORY_MARKETING", label: "Marketing" },
  { value: "AGENT_CATEGORY_GENERAL", label: "Uso geral" },
] as const satisfies readonly { value: AgentCategoryJson; label: string }[];

/** Tones in which an agent writes; the AI for posts offers them too. */
export const agentTones = [
  { value: "Profissional", text: "Profissional" },
  { value: "Descontraido", text: "Descontraído" },
  { value: "Inspirador", text: "Inspirador" },
  { value: "Humoristico", text: "Humorístico" },
] as const;

/**
 * Using satisfies checks the entries against AgentJson yet keeps their exact types for code that
 * picks single fields. Keys with "[*]" address a member inside each element of the list.
 */
export const agentFields = {
  [OF]: "ai.agent.Agent",
  name: { caption: "Nome" },
  code: { caption: "Código" },
  description: { caption: "Descrição" },
  category: { caption: "Categoria", options: agentCategories },
  isActive: { caption: "Ativo", type: "boolean" },
  companyName: { caption: "Empresa" },
  segment: { caption: "Segmento" },
  targetAudience: { caption: "Público" },
  toneOfVoice: { caption: "Tom de voz" },
  valueProposition: { caption: "Proposta de valor" },
  productsServices: { caption: "Produtos e serviços" },
  differentials: { caption: "Diferenciais" },
  contentTopics: { caption: "Assuntos" },
  model: { caption: "Modelo" },
  temperature: { caption: "Criatividade", type: "number" },
  maxTokens: { caption: "Tamanho máximo da resposta", type: "number" },
  imageModel: { caption: "Modelo de imagens" },
  imageStyle: { caption: "Estilo das imagens" },
  avatarUrl: { caption: "Foto" },
  promptTemplate: { caption: "Modelo do prompt" },
  systemPrompt: { caption: "Prompt" },
  knowledgeSources: { caption: "Fontes de conhecimento" },
  "knowledgeSources[*].title": { caption: "Título da fonte" },
  "knowledgeSources[*].url": { caption: "Endereço da fonte" },
  "knowledgeSources[*].content": { caption: "Texto da fonte" },
  "knowledgeSources[*].fileName": { caption: "Arquivo da fonte" },
} satisfies Fields<AgentJson>;
