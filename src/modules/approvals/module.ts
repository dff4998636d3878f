import { defineModule, screen } from "@/core/module";
import { askForApprovals } from "@/modules/approvals/shared/store";

askForApprovals();

export default defineModule({
  key: "approvals",
  pages: [
    screen("Liberacoes", {
      path: "/liberacoes",
      title: "Liberações",
      icon: "ri-shield-check-line",
      group: "team",
      description: "Operações que aguardam a decisão de um usuário autorizado",
      searchText: "aprovação autorizar desconto",
      meta: { singleTab: true },
      load: () => import("@/modules/approvals/Liberacoes.vue"),
    }),
  ],
  guests: {
    home: [{ key: "approvals", component: () => import("./HomeApprovals.vue"), order: 90 }],
  },
});
