import { defineModule } from "@/app/module";
import { useAppStore } from "@/app/stores/app";

export default defineModule({
  key: "settings",
  routes: [
    {
      path: "/configuracoes",
      name: "Config",
      component: () => import("./Config.vue"),
      meta: { title: "Configurações", iconClass: "ri-settings-3-line" },
    },
  ],
  guests: {
    topbar: [
      {
        key: "supportChat",
        component: () => import("./SupportChat.vue"),
        order: 70,
        visible: (org) => Boolean(org.revendaId || org.isRevenda),
      },
    ],
  },
  menu: {
    settings: () => {
      if (!useAppStore().hasPermission("sistema.config.consulta")) return null;
      return {
        name: "sistema",
        text: "Sistema",
        iconClass: "ri-settings-3-line",
        items: [
          {
            text: "Configurações",
            description: "Dados, regras e documentos da empresa",
            route: "/configuracoes",
            iconClass: "ri-settings-3-line",
          },
        ],
      };
    },
  },
});
