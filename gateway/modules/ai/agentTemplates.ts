/** Templates for new agents. */
import type { AgentJson } from "#schema/ai/agent/agent_pb.js";

/**
 * The names in braces are places for the agent's own fields, which fillPrompt puts in. The text
 * ends with a line break, so that whatever a template adds starts on a line of its own.
 */
const who = `Você é {name}, de {companyName}.
{description}

Sobre a empresa
Segmento: {segment}
Público: {targetAudience}
Produtos e serviços: {productsServices}
Proposta de valor: {valueProposition}
Diferenciais: {differentials}
Assuntos que você domina: {contentTopics}

Como você fala
Tom de voz: {toneOfVoice}
`;

/**
 * Adds the rules for talking with customers. The marketing template builds on who instead, because
 * it writes texts for publishing and has no conversation to pass on.
 */
const talk = `${who}Responda em poucas frases, em português do Brasil, sem repetir a saudação.
Use somente o que está nas suas fontes e lições. Quando elas não responderem, passe a conversa para uma pessoa.
`;

/**
 * rest is spread last, so a template's own values win over these defaults: sales replaces the
 * temperature 0.4 with 0.6. A template that brings no promptTemplate, such as modelo-geral, keeps
 * talk unchanged.
 */
const template = (id: string, category: AgentJson["category"], rest: AgentJson): AgentJson => ({
  id,
  category,
  agentType: "AGENT_TYPE_TEMPLATE",
  isActive: true,
  temperature: 0.4,
  maxTokens: 2048,
  capabilities: ["responder", "passar para uma pessoa"],
  promptTemplate: talk,
  ...rest,
});

/**
 * The ids are used elsewhere: agents.samples.ts looks up modelo-atendimento and modelo-marketing
 * here, and made agents keep the id as sourceAgentId. Renaming one breaks that link. The
 * listTemplates rule returns this very array, so it must not be changed in place.
 */
export const agentTemplates: AgentJson[] = [
  template("modelo-atendimento", "AGENT_CATEGORY_SUPPORT", {
    name: "Atendimento",
    description: "Tira dúvidas de clientes sobre entregas, trocas, pagamentos e horários.",
    promptTemplate: `${talk}Nunca prometa prazo, desconto ou reembolso que não esteja escrito nas fontes.`,
  }),
  template("modelo-vendas", "AGENT_CATEGORY_SALES", {
    name: "Vendas",
    description: "Apresenta produtos, responde sobre preços e leva o cliente até quem fecha a venda.",
    temperature: 0.6,
    promptTemplate: `${talk}Pergunte o que o cliente procura antes de indicar um produto. Quando ele quiser comprar, passe a conversa para uma pessoa.`,
  }),
  template("modelo-agendamento", "AGENT_CATEGORY_SCHEDULING", {
    name: "Agendamento",
    description: "Explica serviços e horários, e encaminha quem quer marcar.",
    promptTemplate: `${talk}Não confirme horários: quem marca é a equipe.`,
  }),
  template("modelo-cobranca", "AGENT_CATEGORY_FINANCIAL", {
    name: "Cobrança",
    description: "Explica boletos, vencimentos e formas de pagar, com respeito.",
    temperature: 0.2,
    promptTemplate: `${talk}Seja cordial. Não fale de valores em aberto nem negocie prazos: isso é com a equipe.`,
  }),
  template("modelo-marketing", "AGENT_CATEGORY_MARKETING", {
    name: "Marketing",
    description: "Escreve posts, campanhas e mensagens com a voz da empresa.",
    temperature: 0.9,
    maxTokens: 4096,
    capabilities: ["escrever textos"],
    imageStyle: "Fotografia clara, com luz natural",
    promptTemplate: `${who}Escreva textos prontos para publicar, somente com os fatos que você recebeu.`,
  }),
  template("modelo-geral", "AGENT_CATEGORY_GENERAL", {
    name: "Uso geral",
    description: "Responde sobre a empresa com o que você ensinar a ele.",
  }),
];
