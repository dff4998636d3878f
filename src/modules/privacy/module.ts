/*
 * Registers the consent screen under its path and a guest component for `layout`; each is imported
 * only on demand.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "privacy",
  pages: [
    screen("ConsentManagement", {
      path: "/privacidade",
      title: "Privacidade e termos",
      icon: "ri-shield-user-line",
      load: () => import("./ConsentManagement.vue"),
    }),
  ],
  guests: {
    layout: [{ key: "changedTerms", component: () => import("./ChangedTerms.vue") }],
  },
});
