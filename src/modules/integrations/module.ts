import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const IntegrationsHub = () => import("./hub/IntegrationsHub.vue");
const Integrations = () => import("./Integrations.vue");
const permission = "sistema.integracao.consulta";

export default defineModule({
  key: "integrations",
  routes: [
    {
      path: "/integracoes",
      name: "IntegrationsHub",
      component: IntegrationsHub,
      meta: { title: "Integrações", iconClass: "ri-plug-line", permission },
    },
    {
      path: "/integracoes/lista",
      name: "Integrations",
      component: Integrations,
      meta: { title: "Conexões", iconClass: "ri-links-line", permission },
    },
    {
      path: "/integracoes/celulares",
      name: "WhatsAppInstances",
      component: () => import("./whatsapp/WhatsAppInstances.vue"),
      meta: { title: "Celulares com WhatsApp", iconClass: "ri-whatsapp-line", permission, makerOnly: true },
    },
  ],
  menu: {
    integrations: () => ({
      ...menuGroups.company,
      items: [
        {
          route: "/integracoes",
          description: "WhatsApp, pagamentos, marketplaces, redes sociais e IA",
          searchText: "conectar api chave token provedor",
        },
        { route: "/integracoes/lista", description: "Todas as contas conectadas, com seus avisos" },
      ],
    }),
    // The numbers of all companies are the maker's business alone.
    phones: ({ isTavensa }) =>
      isTavensa
        ? {
            name: "manutencao",
            text: "Manutenção",
            iconClass: "ri-server-line",
            order: 95,
            items: [
              { route: "/integracoes/celulares", description: "Os celulares que as empresas conectaram, e como estão" },
            ],
          }
        : undefined,
  },
  screens: {
    Integrations,
    IntegrationsHub,
    WhatsAppWebConfig: () => import("./whatsapp/WhatsAppWebConfig.vue"),
    WhatsAppBusinessConnectView: () => import("./whatsapp/WhatsAppBusinessConnectView.vue"),
  },
  guests: { "files:tools": [{ key: "drives", component: () => import("./drives/DriveAccess.vue") }] },
});
