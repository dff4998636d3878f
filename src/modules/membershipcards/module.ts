import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Carteirinha = () => import("./Carteirinha.vue");

export default defineModule({
  key: "membershipcards",
  routes: [
    {
      path: "/carteirinhas",
      name: "Carteirinha",
      component: Carteirinha,
      meta: { title: "Carteirinhas", iconClass: "ri-bank-card-line", permission: "vendas.carteirinha.consulta" },
    },
  ],
  menu: {
    membershipcards: () => ({
      ...menuGroups.services,
      items: [
        {
          permission: "vendas.carteirinha.consulta",
          description: "Cartões dos titulares: foto, validade e renovação",
          route: "/carteirinhas",
          searchText: "convênio titular foto",
          order: 61,
        },
      ],
    }),
  },
  screens: { Carteirinha },
});
