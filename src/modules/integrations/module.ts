/*
 * Declares the integrations area: its menu pages, two screens registered without a path here, and
 * a component offered to the "files:tools" slot under the key "drives". Views are given as
 * functions around a dynamic import, so their code is fetched when a loader runs and not when this
 * definition is read.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "integrations",
  pages: [
    screen("IntegrationsHub", {
      path: "/integracoes",
      title: "Integrações",
      icon: "ri-plug-line",
      right: "sistema.integracao",
      group: "company",
      description: "WhatsApp, pagamentos, marketplaces, redes sociais e IA",
      searchText: "conectar api chave token provedor",
      load: () => import("./hub/IntegrationsHub.vue"),
    }),
    screen("Integrations", {
      path: "/integracoes/lista",
      title: "Conexões",
      icon: "ri-links-line",
      right: "sistema.integracao",
      group: "company",
      description: "Todas as contas conectadas, com seus avisos",
      searchText: "contas conectadas",
      load: () => import("./Integrations.vue"),
    }),
    screen("WhatsAppInstances", {
      path: "/integracoes/celulares",
      title: "Celulares com WhatsApp",
      icon: "ri-whatsapp-line",
      right: "sistema.integracao",
      group: "maintenance",
      description: "Os celulares que as empresas conectaram, e como estão",
      // Boolean turns a missing flag into a plain false, so the condition yields true or false
      // even where isTavensa is undefined.
      when: ({ isTavensa }) => Boolean(isTavensa),
      meta: { makerOnly: true },
      load: () => import("./whatsapp/WhatsAppInstances.vue"),
    }),
  ],
  screens: {
    WhatsAppWebConfig: () => import("./whatsapp/WhatsAppWebConfig.vue"),
    WhatsAppBusinessConnectView: () => import("./whatsapp/WhatsAppBusinessConnectView.vue"),
  },
  guests: { "files:tools": [{ key: "drives", component: () => import("./drives/DriveAccess.vue") }] },
});
