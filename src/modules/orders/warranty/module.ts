import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "warranties",
  pages: [
    screen("Garantias", {
      path: "/garantias",
      title: "Garantias",
      icon: "ri-shield-check-line",
      right: "vendas.pedido",
      group: "sales",
      description: "O que foi vendido e ainda tem garantia",
      searchText: "defeito assistência",
      order: 115,
      load: () => import("./Garantias.vue"),
    }),
  ],
});
