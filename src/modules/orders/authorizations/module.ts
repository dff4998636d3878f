/*
 * Describes the one screen at /autorizacoes and the right it names; its component is imported only
 * when load is called.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "authorizations",
  pages: [
    screen("Autorizacao", {
      path: "/autorizacoes",
      title: "Autorizações",
      icon: "ri-shield-user-line",
      right: "vendas.autorizacao",
      group: "services",
      description: "Serviços por convênio, do titular ao profissional",
      searchText: "guia de atendimento",
      order: 50,
      load: () => import("./Autorizacao.vue"),
    }),
  ],
});
