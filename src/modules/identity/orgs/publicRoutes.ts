/*
 * Hands the router a single page, whose view is imported when the route is opened.
 */
import type { RouteRecordRaw } from "vue-router";

const routes: RouteRecordRaw[] = [
  {
    path: "/excluir-empresa",
    name: "OrgDeletionConfirm",
    component: () => import("./OrgDeletionConfirm.vue"),
    meta: { title: "Excluir empresa" },
  },
];
export default routes;
