import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { askForApprovals } from "@/modules/approvals/shared/store";

askForApprovals();

const Liberacoes = () => import("@/modules/approvals/Liberacoes.vue");

export default defineModule({
  key: "approvals",
  routes: [
    {
      path: "/liberacoes",
      name: "Liberacoes",
      component: Liberacoes,
      meta: { title: "Liberações", iconClass: "ri-shield-check-line", singleTab: true },
    },
  ],
  menu: {
    approvals: () => ({
      ...menuGroups.team,
      items: [
        {
          description: "Operações que aguardam a decisão de um usuário autorizado",
          route: "/liberacoes",
        },
      ],
    }),
  },
  screens: { Liberacoes },
  guests: {
    home: [{ key: "approvals", component: () => import("./HomeApprovals.vue"), order: 90 }],
  },
});
