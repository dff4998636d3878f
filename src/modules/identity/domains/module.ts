import { defineModule } from "@/app/module";
import { useAppStore } from "@/app/stores/app";

const Domain = () => import("./Domain.vue");

export default defineModule({
  key: "domains",
  routes: [
    { path: "/dominios", name: "Domain", component: Domain, meta: { title: "Domínios", iconClass: "ri-global-line" } },
  ],
  menu: {
    domains: () =>
      useAppStore().hasPermission("sistema.dominio.consulta")
        ? {
            name: "sistema",
            text: "Sistema",
            iconClass: "ri-settings-3-line",
            items: [
              {
                text: "Domínios",
                description: "Endereços próprios para a loja, os portais e o sistema",
                route: "/dominios",
                iconClass: "ri-global-line",
              },
            ],
          }
        : null,
  },
  screens: { Domain },
});
