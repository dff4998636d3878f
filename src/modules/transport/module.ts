import { defineModule, screen } from "@/core/module";

const icons = { cte: "ri-truck-line", mdfe: "ri-road-map-line", gnre: "ri-bank-line" };

export default defineModule({
  key: "transport",
  pages: [
    screen("Mdfe", {
      path: "/mdfe",
      title: "MDF-e",
      icon: icons.mdfe,
      right: "fiscal.mdfe",
      group: "fiscal",
      description: "Manifestos das viagens, da saída ao encerramento",
      searchText: "frete transporte",
      load: () => import("./mdfe/Mdfe.vue"),
    }),
    screen("Cte", {
      path: "/cte",
      title: "CT-e",
      icon: icons.cte,
      right: "fiscal.cte",
      group: "fiscal",
      description: "Fretes que a empresa faz para outros",
      searchText: "conhecimento de transporte",
      load: () => import("./cte/Cte.vue"),
    }),
    screen("Gnre", {
      path: "/gnre",
      title: "GNRE",
      icon: icons.gnre,
      right: "fiscal.gnre",
      group: "fiscal",
      description: "Guias de ICMS devido a outros estados",
      searchText: "imposto difal",
      load: () => import("./gnre/Gnre.vue"),
    }),
  ],
  screens: { NfeGeraGnre: () => import("./gnre/NfeGeraGnre.vue") },
});
