import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Custodia = () => import("./Custodia.vue");

export default defineModule({
  key: "custody",
  routes: [
    {
      path: "/custodias",
      name: "Custodia",
      component: Custodia,
      meta: { title: "Custódias", iconClass: "ri-hand-heart-line" },
    },
  ],
  menu: {
    custody: () => ({
      ...menuGroups.stock,
      items: [
        {
          permission: "estoque.custodia.consulta",
          description: "Equipamentos emprestados a clientes",
          route: "/custodias",
          searchText: "comodato emprestado",
          order: 190,
        },
      ],
    }),
  },
  screens: { Custodia },
});
