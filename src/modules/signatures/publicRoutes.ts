import type { RouteRecordRaw } from "vue-router";

/** For those who sign, and for those who check a signature. */
export default [
  {
    path: "/assinar/:token",
    name: "SignPage",
    component: () => import("./SignPage.vue"),
    meta: { title: "Assinar documento", public: true },
  },
  {
    path: "/verificar/:codigo",
    name: "VerifyPage",
    component: () => import("./VerifyPage.vue"),
    meta: { title: "Verificar assinatura", public: true },
  },
] satisfies RouteRecordRaw[];
