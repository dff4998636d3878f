import { defineModule } from "@/core/module";

export default defineModule({
  key: "onboarding",
  routes: [
    {
      path: "/primeiros-passos",
      name: "OnboardingPage",
      component: () => import("./OnboardingPage.vue"),
      meta: { title: "Primeiros passos", iconClass: "ri-compass-3-line" },
    },
  ],
  guests: {
    layout: [{ key: "firstSteps", component: () => import("./FirstSteps.vue") }],
  },
});
