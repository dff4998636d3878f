import { defineModule } from "@/core/module";

/** What a company decides about its accountant; the accountants' own pages stand in `publicRoutes.ts`. */
export default defineModule({
  key: "partner",
  guests: {
    "Config:panels": [
      { key: "PortalParceiroCard", text: "Portal do contador", component: () => import("./PortalParceiroCard.vue") },
    ],
  },
});
