import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Autorizacao = () => import("./Autorizacao.vue");

export default defineModule({
  key: "authorizations",
  routes: [
    {
      path: "/autorizacoes",
      name: "Autorizacao",
      component: Autorizacao,
      meta: { title: "Autorizações", iconClass: "ri-shield-user-line", permission: "vendas.autorizacao.consulta" },
    },
  ],
  menu: {
    authorizations: () => ({
      ...menuGroups.services,
      items: [
        {
          permission: "vendas.autorizacao.consulta",
          description: "Serviços por convênio, do titular ao profissional",
          route: "/autorizacoes",
          order: 50,
        },
      ],
    }),
  },
  screens: { Autorizacao },
});
