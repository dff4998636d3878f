import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Partnership = () => import("./Partnership.vue");

export default defineModule({
  key: "partnerships",
  routes: [{ path: "/convenios", name: "Partnership", component: Partnership, meta: { title: "Convênios", iconClass: "ri-hand-heart-line", permission: "vendas.convenio.consulta" } }],
  menu: {
    partnerships: () => ({
      ...menuGroups.services,
      items: [{ permission: "vendas.convenio.consulta", description: "Titulares, serviços e profissionais de cada convênio", route: "/convenios", order: 60 }],
    }),
  },
  screens: { Partnership },
});
