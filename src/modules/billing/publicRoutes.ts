import type { RouteRecordRaw } from "vue-router";

/** For customers who got a charge. */
export default [
  {
    path: "/ja-paguei/:org/:id",
    name: "PublicBillingClaim",
    component: () => import("./PublicBillingClaim.vue"),
    meta: { title: "Já paguei", public: true },
  },
] satisfies RouteRecordRaw[];
