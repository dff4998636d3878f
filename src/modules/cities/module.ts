import { defineModule } from "@/core/module";

const Cidade = () => import("./Cidade.vue");

export default defineModule({
  key: "cities",
  routes: [
    { path: "/cidades", name: "Cidade", component: Cidade, meta: { title: "Cidades", iconClass: "ri-map-pin-line" } },
  ],
  screens: { Cidade },
});
