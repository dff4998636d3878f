/*
 * Registers the screen for membership cards, which is loaded when it is opened.
 */
import { ownCardName } from "@/core/config/cardName";
import { defineModule, screen } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";

export default defineModule({
  key: "membershipcards",
  pages: [
    screen("Carteirinha", {
      path: "/carteirinhas",
      title: "Carteirinhas",
      // A function, so that the name is read from the configuration store when the menu needs it,
      // not on import.
      menuTitle: () => ownCardName(useConfigStore().config),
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
