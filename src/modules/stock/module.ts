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
          description: "Onde a empresa guarda as mercadorias",
          route: "/estoques",
        },
      ],
    }),
  },
  screens: {
    Estoque,
    AjusteEstoque: () => import("./AjusteEstoque.vue"),
    MovimentoEstoque: () => import("./MovimentoEstoque.vue"),
  },
});
