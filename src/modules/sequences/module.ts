import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Sequencial = () => import("./Sequencial.vue");

export default defineModule({
  key: "sequences",
  routes: [
    {
      path: "/sequenciais",
      name: "Sequencial",
      component: Sequencial,
      meta: { title: "Sequenciais", iconClass: "ri-sort-number-asc", permission: "sistema.sequencial.consulta" },
    },
  ],
  menu: {
    sequences: () => ({
      ...menuGroups.company,
      items: [
        {
          description: "Numeração de documentos e controles",
          route: "/sequenciais",
        },
      ],
    }),
  },
  screens: { Sequencial },
});
