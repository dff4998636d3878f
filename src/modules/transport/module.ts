import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Cte = () => import("./cte/Cte.vue");
const icons = { cte: "ri-truck-line", mdfe: "ri-road-map-line", gnre: "ri-bank-line" };

export default defineModule({
  key: "transport",
  routes: [
    { path: "/cte", name: "Cte", component: Cte, meta: { title: "CT-e", permission: "fiscal.cte.consulta", iconClass: icons.cte } },
  ],
  menu: {
    transportDocuments: () => ({
      ...menuGroups.fiscal,
      items: [
        { route: "/cte", description: "Fretes que a empresa faz para outros", permission: "fiscal.cte.consulta" },
      ],
    }),
  },
  screens: { Cte },
});
