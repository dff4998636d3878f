import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";

/** What the staff does for the customers' portal; their own pages stand in `publicRoutes.ts`. */
export default defineModule({
  key: "portal",
  routes: [
    {
      path: "/portal-usuarios",
      name: "PortalUsers",
      component: () => import("./PortalUsers.vue"),
      meta: { title: "Acessos ao portal", iconClass: "ri-user-shared-line", permission: "sistema.portal.consulta" },
    },
    {
      path: "/portal-uso",
      name: "PortalUsageDashboard",
      component: () => import("./PortalUsageDashboard.vue"),
      meta: { title: "Uso do portal", iconClass: "ri-line-chart-line", permission: "sistema.portal.consulta" },
    },
    {
      path: "/portal-configuracoes",
      name: "PortalSettings",
      component: () => import("./PortalSettings.vue"),
      meta: { title: "Portal do cliente", iconClass: "ri-door-open-line", permission: "sistema.config.altera" },
    },
  ],
  menu: {
    portal: () => ({
      ...menuGroups.company,
      items: usesModule(useConfigStore().config, "portal")
        ? [
            {
              permission: "sistema.config.altera",
              description: "Endereço, aparência e o que os clientes veem",
              route: "/portal-configuracoes",
              searchText: "portal cliente",
              order: 60,
            },
            {
              permission: "sistema.portal.consulta",
              description: "Quais clientes entram no portal",
              route: "/portal-usuarios",
              searchText: "portal cliente convite",
              order: 61,
            },
            {
              permission: "sistema.portal.consulta",
              description: "Quem usa o portal, e para quê",
              route: "/portal-uso",
              searchText: "portal cliente acessos",
              order: 62,
            },
          ]
        : [],
    }),
  },
});
