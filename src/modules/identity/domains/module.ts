import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Domain = () => import("./Domain.vue");

export default defineModule({
  key: "domains",
  routes: [
    { path: "/dominios", name: "Domain", component: Domain, meta: { title: "Domínios", iconClass: "ri-global-line" } },
  ],
  menu: {
    domains: () => ({
      ...menuGroups.company,
      items: [
        {
          permission: "sistema.dominio.consulta",
          description: "Endereços próprios para a loja, os portais e o sistema",
          route: "/dominios",
        },
      ],
    }),
  },
  screens: { Domain },
});
