import type { RouteRecordRaw } from "vue-router";

/** For whoever waits for the goods. */
export default [
  {
    path: "/manifesto/:token",
    name: "MdfePublicDownload",
    component: () => import("./PublicManifest.vue"),
    meta: { title: "Manifesto de carga", public: true },
  },
] satisfies RouteRecordRaw[];
