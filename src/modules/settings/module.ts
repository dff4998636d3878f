import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { followLater } from "@/core/realtime/followLater";

export default defineModule({
  key: "settings",
  routes: [
    {
      path: "/configuracoes",
      name: "Config",
      component: () => import("./Config.vue"),
      meta: { title: "Configurações", iconClass: "ri-settings-3-line", permission: "sistema.config.consulta" },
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
  onOrg: ({ id }) => followLater(async () => (await import("./followSettings")).followSettings(id)),
  menu: {
    settings: () => ({
      ...menuGroups.company,
      items: [
        {
          order: 1,
          description: "Dados, regras e documentos da empresa",
          route: "/configuracoes",
        },
      ],
    }),
  },
});
