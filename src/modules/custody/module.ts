/*
 * Registers the custody screen under `/custodias`; its component is imported dynamically, so it is
 * loaded when `load` is called and not with the module.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "custody",
  pages: [
    screen("Custodia", {
      path: "/custodias",
      title: "Custódias",
      icon: "ri-hand-heart-line",
      right: "estoque.custodia",
      group: "stock",
      description: "Equipamentos emprestados a clientes",
      searchText: "comodato emprestado",
      order: 190,
      load: () => import("./Custodia.vue"),
    }),
  ],
});
