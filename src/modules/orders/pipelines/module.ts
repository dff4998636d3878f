import { defineModule, screen } from "@/core/module";

// "Cadastros Gerais" shows its entry as soon as the route is there.
export default defineModule({
  key: "pipelines",
  pages: [
    screen("PipelinesEtapas", {
      path: "/acompanhamentos",
      title: "Etapas",
      icon: "ri-route-line",
      right: "cadastros.acompanhamento",
      load: () => import("./PipelinesEtapas.vue"),
    }),
  ],
});
