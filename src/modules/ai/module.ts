import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const selector = { key: "model", component: () => import("./shared/AiModelSelector.vue") };
const AIGateway = () => import("./gateway/AIGateway.vue");
const AiExternal = () => import("./external/AiExternal.vue");
const Agent = () => import("./agents/Agents.vue");
const AssistantPage = () => import("./chat/AssistantPage.vue");

export default defineModule({
  key: "ai",
  routes: [
    {
      path: "/assistente",
      name: "Assistente",
      component: AssistantPage,
      meta: { title: "Assistente", iconClass: "ri-sparkling-2-line", permission: "ia.assistente.consulta" },
    },
    {
      path: "/ia",
      name: "AIGateway",
      component: AIGateway,
      meta: { title: "Funções de IA", iconClass: "ri-cpu-line", permission: "sistema.integracao.consulta" },
    },
    {
      path: "/ia/acesso-externo",
      name: "AiExternal",
      component: AiExternal,
      meta: { title: "Aplicativos de IA", iconClass: "ri-robot-2-line", permission: "ia.acesso_externo.consulta" },
    },
    {
      path: "/agentes",
      name: "Agents",
      component: Agent,
      meta: { title: "Agentes de IA", iconClass: "ri-robot-3-line", permission: "atendimento.agente.consulta" },
    },
  ],
  menu: {
    agents: () => ({
      ...menuGroups.support,
      items: [
        {
          route: "/agentes",
          order: 50,
          description: "Quem responde por você: o que sabe, e como fala",
          searchText: "ia robô bot assistente chatbot",
        },
      ],
    }),
    ai: () => ({
      ...menuGroups.company,
      items: [
        {
          route: "/assistente",
          description: "Pergunte sobre vendas, estoque, clientes e contas",
          searchText: "ia inteligência artificial chat perguntar",
        },
        { route: "/ia", description: "Qual IA e qual modelo respondem em cada parte do sistema" },
        {
          route: "/ia/acesso-externo",
          description: "Aplicativos de fora que trabalham com os dados da empresa",
          searchText: "mcp conector",
        },
      ],
    }),
  },
  screens: { Agent },
  guests: {
    topbar: [{ key: "assistant", component: () => import("./chat/AssistantAccess.vue"), order: 50 }],
    "Config:panels": [{ key: "AiChatConfig", component: () => import("./chat/AiChatConfig.vue") }],
    "ai:model": [selector],
    "reports:ai": [selector],
  },
});
