/*
 * Declares the module for number sequences with its single screen, whose component is imported
 * only when load is called.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "sequences",
  pages: [
    screen("Sequencial", {
      path: "/sequenciais",
      title: "Sequenciais",
      icon: "ri-sort-number-asc",
      right: "sistema.sequencial",
      group: "company",
      description: "Numeração de documentos e controles",
      searchText: "número inicial",
      load: () => import("./Sequencial.vue"),
    }),
  ],
});
