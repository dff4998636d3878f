/*
 * Lists the routes for unsubscribing and for reading a term by its slug, each page imported on
 * demand.
 */
import type { RouteRecordRaw } from "vue-router";

const routes: RouteRecordRaw[] = [
  {
    path: "/descadastro",
    name: "UnsubscribePage",
    component: () => import("./UnsubscribePage.vue"),
    meta: { title: "Descadastro" },
  },
  { path: "/termos/:slug", name: "TermsPage", component: () => import("./TermsPage.vue"), meta: { title: "Termos" } },
];
export default routes;
