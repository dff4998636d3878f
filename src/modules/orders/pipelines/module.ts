import { defineModule } from "@/core/module";

const PipelinesEtapas = () => import("./PipelinesEtapas.vue");

// "Cadastros Gerais" shows its entry as soon as the route is there.
export default defineModule({
  key: "pipelines",
  routes: [
    {
      path: "/acompanhamentos",
      name: "PipelinesEtapas",
      component: PipelinesEtapas,
      meta: { title: "Etapas", iconClass: "ri-route-line", permission: "cadastros.acompanhamento.consulta" },
    },
  ],
  screens: { PipelinesEtapas },
});
