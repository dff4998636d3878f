/*
 * Declares the domain screen with its path, title, group and right; its component is imported only
 * when `load` is called.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "domains",
  pages: [
    screen("Domain", {
      path: "/dominios",
      title: "Domínios",
      icon: "ri-global-line",
      right: "sistema.dominio",
      group: "company",
      description: "Endereços próprios para a loja, os portais e o sistema",
      searchText: "site",
      load: () => import("./Domain.vue"),
    }),
  ],
});
