import type { RouteRecordRaw } from "vue-router";

/** For whoever got a link to his notes. */
export default [
  {
    path: "/notas/:token",
    name: "NotasPublicas",
    component: () => import("./PublicNotes.vue"),
    meta: { title: "Nota fiscal", public: true },
  },
] satisfies RouteRecordRaw[];
