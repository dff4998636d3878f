import { defineModule } from "@/core/module";

const selector = { key: "model", component: () => import("./shared/AiModelSelector.vue") };

export default defineModule({
  key: "ai",
  guests: {
    "ai:model": [selector],
    "reports:ai": [selector],
  },
});
