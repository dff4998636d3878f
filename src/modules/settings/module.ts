import { defineModule, screen } from "@/core/module";
import { followLater } from "@/core/realtime/followLater";

export default defineModule({
  key: "settings",
  pages: [
    screen("Config", {
      path: "/configuracoes",
      title: "Configurações",
      icon: "ri-settings-3-line",
      right: "sistema.config",
      group: "company",
      order: 1,
      description: "Dados, regras e documentos da empresa",
      searchText: "logotipo endereço certificado",
      load: () => import("./Config.vue"),
    }),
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
});
