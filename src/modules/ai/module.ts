/*
 * Declares the AI module to the application: its pages, with their paths and required rights, and
 * the components it lends to places in other screens. Components are given as functions around a
 * dynamic import, so their code is fetched when the function is first called and not when this
 * definition is read.
 */
import { defineModule, screen } from "@/core/module";

/**
 * One entry serves both "ai:model" and "reports:ai", so a change here reaches both places.
 */
const selector = { key: "model", component: () => import("./shared/AiModelSelector.vue") };
/**
 * Shared by the page "Agents" and the entry in screens, so both load the same component.
 */
const Agent = () => import("./agents/Agents.vue");

export default defineModule({
  key: "ai",
  pages: [
    screen("Agents", {
      path: "/agentes",
      title: "Agentes de IA",
      icon: "ri-robot-3-line",
      right: "atendimento.agente",
      group: "support",
      order: 50,
      description: "Quem responde por você: o que sabe, e como fala",
      searchText: "ia robô bot assistente chatbot",
      load: Agent,
    }),
    screen("Assistente", {
      path: "/assistente",
      title: "Assistente",
      icon: "ri-sparkling-2-line",
      right: "ia.assistente",
      group: "company",
      description: "Pergunte sobre vendas, estoque, clientes e contas",
      searchText: "ia inteligência artificial chat perguntar",
      // The import has to stay inside the arrow function; a static import would pull the page in
      // together with the module definition.
      load: () => import("./chat/AssistantPage.vue"),
    }),
    screen("AIGateway", {
      path: "/ia",
      title: "Funções de IA",
      icon: "ri-cpu-line",
      right: "sistema.integracao",
      group: "company",
      description: "Qual IA e qual modelo respondem em cada parte do sistema",
      load: () => import("./gateway/AIGateway.vue"),
    }),
    screen("AiExternal", {
      path: "/ia/acesso-externo",
      title: "Aplicativos de IA",
      icon: "ri-robot-2-line",
      right: "ia.acesso_externo",
      group: "company",
      description: "Aplicativos de fora que trabalham com os dados da empresa",
      searchText: "mcp conector",
      load: () => import("./external/AiExternal.vue"),
    }),
  ],
  screens: { Agent },
  guests: {
    topbar: [{ key: "assistant", component: () => import("./chat/AssistantAccess.vue"), order: 50 }],
    "Config:panels": [{ key: "AiChatConfig", component: () => import("./chat/AiChatConfig.vue") }],
    "ai:model": [selector],
    "reports:ai": [selector],
  },
});
