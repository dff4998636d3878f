/*
 * Registers the city page at /cidades and imports its view on demand.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "cities",
  pages: [
    screen("Cidade", {
      path: "/cidades",
      title: "Cidades",
      icon: "ri-map-pin-line",
      load: () => import("./Cidade.vue"),
    }),
  ],
});
