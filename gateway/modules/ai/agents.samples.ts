/** Two agents: one that answers customers from fifteen sources, and one that writes for the company. */
import { AgentSchema, type AgentJson, type KnowledgeSourceJson } from "#schema/ai/agent/agent_pb.js";
import { AgentLessonSchema, type AgentLessonJson } from "#schema/ai/agent/lesson/lesson_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { fillPrompt } from "../../../src/modules/ai/shared/agentPrompt.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { agentTemplates } from "./agentTemplates.ts";

/**
 * The channel canal-facebook is looked up further down. If it didn't exist yet, that step would be
 * skipped without an error and no channel would answer with Aurora.
 */
export const after = ["supportcenter"];
export const demoOnly = true;

/**
 * The order matters: the list of sources picks the entry at index 5 by its position.
 */
const texts: [title: string, content: string][] = [
  ["Horários", "A loja abre de segunda a sexta das 8h às 18h e no sábado das 8h às 13h. Aos domingos não abrimos."],
  ["Endereço", "A loja fica na Rua dos Jacarandás, 210, em Belo Horizonte. Há estacionamento ao lado."],
  [
    "Entregas",
    "A entrega leva 2 dias úteis em Belo Horizonte e 5 dias úteis nos outros estados do Sudeste.\n\nO frete é grátis acima de R$ 250,00 para Belo Horizonte e região.",
  ],
  [
    "Trocas",
    "Produtos fechados podem ser trocados em até 7 dias, com a nota. Queijos cortados não têm troca, a não ser por defeito.",
  ],
  ["Pagamento", "Aceitamos Pix, cartão de débito, crédito em até 3 vezes e boleto para empresas."],
  [
    "Cafés",
    "Temos cafés em grãos do Cerrado e da Mantiqueira, em pacotes de 250 g, 500 g e 1 kg. Moemos na hora para coador, italiana ou prensa.",
  ],
  [
    "Queijos",
    "Vendemos canastra meia-cura e curado, minas padrão e requeijão de corte. O canastra curado tem 60 dias de maturação.",
  ],
  [
    "Conservação de queijos",
    "Guarde o queijo na parte de baixo da geladeira, embrulhado em papel-manteiga, e tire meia hora antes de servir.",
  ],
  ["Doces", "Os doces de leite, goiabada cascão e ambrosia são feitos sem conservantes e duram 90 dias fechados."],
  [
    "Cestas de presente",
    "Montamos cestas de R$ 95,00 a R$ 320,00, com cartão escrito à mão. Para mais de 20 cestas, peça com uma semana de antecedência.",
  ],
  ["Encomendas", "Encomendas de queijos inteiros precisam de três dias de antecedência e de um sinal de 30%."],
  ["Atacado", "Cafeterias e restaurantes com CNPJ compram no atacado a partir de R$ 600,00 por pedido."],
  ["Degustação", "Há degustação de cafés toda quinta-feira às 16h. É gratuita, com 12 lugares."],
  ["Nota fiscal", "A nota fiscal vai por e-mail no mesmo dia da compra."],
];

/**
 * Index 5 is "Cafés", which is shown as an uploaded document with a file name. A text inserted
 * before it would give the PDF name to another subject. With the site at the end, the fourteen
 * texts make fifteen sources of three kinds.
 */
const sources: KnowledgeSourceJson[] = [
  ...texts.map(([title, content], index): KnowledgeSourceJson =>
    index === 5
      ? { type: "KNOWLEDGE_SOURCE_TYPE_DOCUMENT", title, content, fileName: "cafes-2026.pdf" }
      : { type: "KNOWLEDGE_SOURCE_TYPE_TEXT", title, content },
  ),
  { type: "KNOWLEDGE_SOURCE_TYPE_SITE", title: "Site da loja", url: "https://site.localhost" },
];

/**
 * Both agents share these fields, so they describe the same company. The type here also has to
 * replace AGENT_TYPE_TEMPLATE, which comes along from the template.
 */
const company: AgentJson = {
  agentType: "AGENT_TYPE_CUSTOM",
  isActive: true,
  companyName: "Empório Serra Azul",
  segment: "Empório de cafés, queijos e doces da serra",
  productsServices: "Cafés especiais, queijos artesanais, doces e cestas de presente",
  differentials: "Compramos direto de 14 pequenos produtores",
};

/**
 * Turns a template into a finished agent: it takes the template's settings, lays the company and
 * the agent's own fields over them, and fills the prompt from the result.
 */
const made = (template: string, agent: AgentJson): AgentJson => {
  // The template's id is taken out and kept as sourceAgentId, so that it doesn't travel on as the
  // agent's own id. The template must exist: with an unknown id, taking undefined apart throws.
  const { id: sourceAgentId, promptTemplate = "", ...model } = agentTemplates.find(({ id }) => id === template)!;
  // Later parts win. The writer keeps the temperature 0.9 of the marketing template, which neither
  // company nor agent sets, but its name "Marketing" gives way to "Redação da loja". The prompt
  // template and the source id come last, so agent can't replace them.
  const whole = { ...model, ...company, ...agent, promptTemplate, sourceAgentId };
  // Has to come after the merge, because the prompt takes its values from the merged fields:
  // {name} becomes "Aurora", not the template's "Atendimento".
  return { ...whole, systemPrompt: fillPrompt(promptTemplate, whole) };
};

const conversation = "AGENT_LESSON_ORIGIN_CONVERSATION";
/**
 * Covers three states: suggested lessons that wait for a decision, accepted ones and a rejected
 * one. The suggestions carry a reason and the words they were drawn from, which a person needs to
 * judge them. One lesson has no title, so screens must cope with that.
 */
const lessons: AgentLessonJson[] = [
  {
    title: "Vocês embrulham para presente?",
    content: "Embrulhamos para presente sem custo, com cartão.",
    status: "AGENT_LESSON_STATUS_SUGGESTED",
    origin: conversation,
    reason: "Três clientes perguntaram no último mês.",
    evidence: "Embrulhamos sim, e não cobramos. Quer um cartão também?",
  },
  {
    title: "Tem café sem cafeína?",
    content: "O descafeinado chega na primeira semana do mês e acaba rápido. Podemos separar um pacote.",
    status: "AGENT_LESSON_STATUS_SUGGESTED",
    origin: conversation,
    reason: "A equipe respondeu o mesmo a dois clientes.",
    evidence: "O descafeinado chega na primeira semana do mês. Quer que eu separe um para você?",
  },
  {
    title: "Aceitam vale-refeição?",
    content: "Aceitamos vale-alimentação, mas não vale-refeição.",
    status: "AGENT_LESSON_STATUS_SUGGESTED",
    origin: conversation,
    reason: "O cliente confundiu os dois cartões.",
    evidence: "Alimentação passa, refeição não.",
  },
  {
    title: "Estacionamento",
    content: "O estacionamento ao lado dá 30 minutos grátis para quem compra na loja.",
    status: "AGENT_LESSON_STATUS_ACCEPTED",
    origin: "AGENT_LESSON_ORIGIN_MANUAL",
  },
  {
    content: "Cachorros pequenos podem entrar na loja, no colo.",
    status: "AGENT_LESSON_STATUS_ACCEPTED",
    origin: "AGENT_LESSON_ORIGIN_IMPORT",
  },
  {
    title: "Desconto",
    content: "Dê 10% de desconto a quem reclamar.",
    status: "AGENT_LESSON_STATUS_REJECTED",
    origin: conversation,
    reason: "Um operador deu desconto a um cliente.",
  },
];

/**
 * The agents come first, because the channel and the lessons refer to Aurora by id.
 */
const sample: Sample = (context) => {
  const agents = context.records(AgentSchema);
  // The fixed id is what the channel's bot policy and the lessons below point to; change it in all
  // three places together.
  agents.create(
    made("modelo-atendimento", {
      name: "Aurora",
      code: "AURORA",
      description: "Responde aos clientes do empório sobre entregas, trocas, pagamentos e produtos.",
      toneOfVoice: "Descontraido",
      targetAudience: "Famílias e cafeterias de Minas Gerais",
      contentTopics: "Entregas, trocas, pagamentos, cafés, queijos",
      knowledgeSources: sources,
    }),
    "agente-aurora",
  );
  // This agent gets no sources: it writes from the company's fields in its prompt and doesn't
  // answer customers.
  agents.create(
    made("modelo-marketing", {
      name: "Redação da loja",
      code: "REDACAO",
      description: "Escreve posts e campanhas com a voz do empório.",
      toneOfVoice: "Inspirador",
      targetAudience: "Quem gosta de café e queijo bem feitos",
      contentTopics: "Receitas, produtores, datas comemorativas",
    }),
    "agente-redacao",
  );
  const channel = context.records(SupportChannelSchema).find("canal-facebook");
  // The other fields of the channel are carried over, while a bot policy that was there is
  // replaced whole. From then on the delete rule for agents refuses to remove Aurora until the
  // channel names another agent.
  if (channel)
    context
      .records(SupportChannelSchema)
      .update(channel.id!, { ...channel, botPolicy: { agentId: "agente-aurora", when: "always" } });
  // Each lesson is copied with the agent's id added, so the list itself stays unchanged.
  for (const lesson of lessons) context.records(AgentLessonSchema).create({ ...lesson, agentId: "agente-aurora" });
};
export default sample;
