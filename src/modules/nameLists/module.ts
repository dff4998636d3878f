/*
 * Registers the page for the lists of names, with its path, title and right, and imports the view
 * on demand.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "nameLists",
  pages: [
    screen("NameList", {
      path: "/listas",
      title: "Listas de nomes",
      icon: "ri-list-unordered",
      right: "cadastros.lista",
      group: "registers",
      description: "Listas curtas usadas nos cadastros",
      load: () => import("./NameList.vue"),
    }),
  ],
});
