/*
 * Registers the onboarding page for the top bar and adds the first steps to the layout, with both
 * components loaded by dynamic import.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "onboarding",
  pages: [
    screen("OnboardingPage", {
      path: "/primeiros-passos",
      title: "Primeiros passos",
      icon: "ri-compass-3-line",
      group: "topBar",
      searchText: "dados de exemplo remover começar ajuda",
      load: () => import("./OnboardingPage.vue"),
    }),
  ],
  guests: {
    layout: [{ key: "firstSteps", component: () => import("./FirstSteps.vue") }],
  },
});
