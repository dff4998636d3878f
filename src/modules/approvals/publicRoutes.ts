import type { RouteRecordRaw } from "vue-router";

/** For customers who are asked themselves. */
export default [
  {
    path: "/consentimento/:token",
    name: "Consentimento",
    component: () => import("./Consentimento.vue"),
    meta: { title: "Uso do seu crédito", public: true },
  },
] satisfies RouteRecordRaw[];
