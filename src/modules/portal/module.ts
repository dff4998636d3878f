/*
 * Registers the staff's pages for the portal: its settings, the customers' access and the usage
 * figures. They share one condition, which looks up in the configuration store whether the
 * `portal` module is in use. The store is reached when the condition is called and not while this
 * module is being read, so Pinia need not be active at import time.
 */
import { usesModule } from "@/core/config/modulesInUse";
import { defineModule, screen } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";

/** What the staff does for the customers' portal; their own pages stand in `publicRoutes.ts`. */
const isOpen = () => usesModule(useConfigStore().config, "portal");

export default defineModule({
  key: "portal",
  pages: [
    screen("PortalSettings", {
      path: "/portal-configuracoes",
      title: "Portal do cliente",
      icon: "ri-door-open-line",
      permission: "sistema.config.altera",
      group: "company",
      description: "Endereço, aparência e o que os clientes veem",
      searchText: "portal cliente",
      order: 60,
      when: isOpen,
      // The import stands inside a function, so the page's code is fetched when `load` is called
      // and not together with the module's definition.
      load: () => import("./PortalSettings.vue"),
    }),
    screen("PortalUsers", {
      path: "/portal-usuarios",
      title: "Acessos ao portal",
      icon: "ri-user-shared-line",
      right: "sistema.portal",
      group: "company",
      description: "Quais clientes entram no portal",
      searchText: "portal cliente convite",
      order: 61,
      when: isOpen,
      load: () => import("./PortalUsers.vue"),
    }),
    screen("PortalUsageDashboard", {
      path: "/portal-uso",
      title: "Uso do portal",
      icon: "ri-line-chart-line",
      right: "sistema.portal",
      group: "company",
      description: "Quem usa o portal, e para quê",
      searchText: "portal cliente acessos",
      order: 62,
      when: isOpen,
      load: () => import("./PortalUsageDashboard.vue"),
    }),
  ],
});
