import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

export const demoOnly = true;

const sample: Sample = (context) => {
  context.records(AgentSchema).create({
    name: "Aurora", code: "AURORA", agentType: "AGENT_TYPE_CUSTOM", category: "AGENT_CATEGORY_SUPPORT", isActive: true, temperature: 0.4, maxTokens: 2048,
    description: "Responde aos clientes do empório sobre entregas, trocas, pagamentos e produtos.", companyName: "Empório Serra Azul",
    segment: "Empório de cafés, queijos e doces da serra", targetAudience: "Famílias e cafeterias de Minas Gerais", toneOfVoice: "Descontraido",
    productsServices: "Cafés especiais, queijos artesanais, doces e cestas de presente",
  }, "agente-aurora");
  context.records(AgentSchema).create({
    name: "Redação da loja", code: "REDACAO", agentType: "AGENT_TYPE_CUSTOM", category: "AGENT_CATEGORY_MARKETING", isActive: true, temperature: 0.8, maxTokens: 4096,
    description: "Escreve posts e campanhas com a voz do empório.", companyName: "Empório Serra Azul",
    segment: "Alimentos artesanais", targetAudience: "Quem gosta de café e queijo bem feitos", toneOfVoice: "Inspirador",
    productsServices: "Cafés especiais, queijos artesanais, doces e cestas de presente",
  }, "agente-redacao");
};
export default sample;
