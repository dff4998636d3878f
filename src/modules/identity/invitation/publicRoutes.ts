/*
 * Gives the router the invitation page, whose component loads on the first visit.
 */
import type { RouteRecordRaw } from "vue-router";

const routes: RouteRecordRaw[] = [
  {
    path: "/convite",
    name: "ConfirmRejectInvitation",
    component: () => import("./ConfirmRejectInvitation.vue"),
    meta: { title: "Convite" },
  },
];
export default routes;
