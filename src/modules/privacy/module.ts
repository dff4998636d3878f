import { defineModule } from "@/core/module";

export default defineModule({
  key: "privacy",
  routes: [
    {
      path: "/privacidade",
      name: "ConsentManagement",
      component: () => import("./ConsentManagement.vue"),
      meta: { title: "Privacidade e termos", iconClass: "ri-shield-user-line" },
    },
  ],
  guests: {
    layout: [{ key: "changedTerms", component: () => import("./ChangedTerms.vue") }],
  },
});
