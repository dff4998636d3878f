import type { RouteRecordRaw } from "vue-router";

/** For suppliers who were asked for their prices. */
export default [
  {
    path: "/cotacao/:token",
    name: "CotacaoPublica",
    component: () => import("./CotacaoPublica.vue"),
    meta: { title: "Cotação", public: true },
  },
] satisfies RouteRecordRaw[];
