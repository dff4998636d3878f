import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const selector = { key: "model", component: () => import("./shared/AiModelSelector.vue") };
const AssistantPage = () => import("./chat/AssistantPage.vue");

export default defineModule({
  key: "ai",
  routes: [
    { path: "/assistente", name: "Assistente", component: AssistantPage, meta: { title: "Assistente", iconClass: "ri-sparkling-2-line", permission: "ia.assistente.consulta" } },
  ],
  menu: {
    ai: () => ({
      ...menuGroups.company,
      items: [{ route: "/assistente", description: "Pergunte sobre vendas, estoque, clientes e contas", searchText: "ia inteligência artificial chat perguntar" }],
    }),
  },
  guests: {
    topbar: [{ key: "assistant", component: () => import("./chat/AssistantAccess.vue"), order: 50 }],
    "ai:model": [selector],
    "reports:ai": [selector],
  },
});
