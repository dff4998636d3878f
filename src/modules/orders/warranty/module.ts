import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

export default defineModule({
  key: "warranties",
  routes: [
    {
      path: "/garantias",
      name: "Garantias",
      component: () => import("./Garantias.vue"),
      meta: { title: "Garantias", iconClass: "ri-shield-check-line", permission: "vendas.pedido.consulta" },
    },
  ],
  menu: {
    warranties: () => ({
      ...menuGroups.sales,
      items: [
        {
          permission: "vendas.pedido.consulta",
          description: "O que foi vendido e ainda tem garantia",
          route: "/garantias",
          order: 115,
        },
      ],
    }),
  },
});
