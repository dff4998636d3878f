import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Estoque = () => import("./Estoque.vue");

export default defineModule({
  key: "stock",
  routes: [{ path: "/estoques", name: "Estoque", component: Estoque, meta: { title: "Locais de estoque", iconClass: "ri-home-gear-line" } }],
  menu: {
    stock: () => ({
      ...menuGroups.stock,
      items: [
        {
          permission: "estoque.local.consulta",
          text: "Locais de estoque",
          description: "Onde a empresa guarda as mercadorias",
          route: "/estoques",
          iconClass: "ri-home-gear-line",
        },
      ],
    }),
  },
  screens: { Estoque },
});
