import type { RouteRecordRaw } from "vue-router";

/** For whoever got a link to his notes. */
export default [
  {
    path: "/notas-servico/:token",
    name: "NotasServicoPublicas",
    component: () => import("./PublicServiceNotes.vue"),
    meta: { title: "Nota de serviço", public: true },
  },
] satisfies RouteRecordRaw[];
