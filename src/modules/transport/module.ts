import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Cte = () => import("./cte/Cte.vue");
const Mdfe = () => import("./mdfe/Mdfe.vue");
const Gnre = () => import("./gnre/Gnre.vue");
const icons = { cte: "ri-truck-line", mdfe: "ri-road-map-line", gnre: "ri-bank-line" };

export default defineModule({
  key: "transport",
  routes: [
    {
      path: "/mdfe",
      name: "Mdfe",
      component: Mdfe,
      meta: { title: "MDF-e", permission: "fiscal.mdfe.consulta", iconClass: icons.mdfe },
    },
    {
      path: "/cte",
      name: "Cte",
      component: Cte,
      meta: { title: "CT-e", permission: "fiscal.cte.consulta", iconClass: icons.cte },
    },
    {
      path: "/gnre",
      name: "Gnre",
      component: Gnre,
      meta: { title: "GNRE", permission: "fiscal.gnre.consulta", iconClass: icons.gnre },
    },
  ],
  menu: {
    transportDocuments: () => ({
      ...menuGroups.fiscal,
      items: [
        {
          route: "/mdfe",
          description: "Manifestos das viagens, da saída ao encerramento",
          permission: "fiscal.mdfe.consulta",
        },
        { route: "/cte", description: "Fretes que a empresa faz para outros", permission: "fiscal.cte.consulta" },
        { route: "/gnre", description: "Guias de ICMS devido a outros estados", permission: "fiscal.gnre.consulta" },
      ],
    }),
  },
  screens: { Mdfe, Cte, Gnre, NfeGeraGnre: () => import("./gnre/NfeGeraGnre.vue") },
});
