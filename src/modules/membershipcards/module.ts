import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "membershipcards",
  pages: [
    screen("Carteirinha", {
      path: "/carteirinhas",
      title: "Carteirinhas",
      icon: "ri-bank-card-line",
      right: "vendas.carteirinha",
      group: "services",
      description: "Cartões dos titulares: foto, validade e renovação",
      searchText: "convênio titular foto",
      order: 61,
      load: () => import("./Carteirinha.vue"),
    }),
  ],
});
