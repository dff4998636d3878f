import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

const Org = () => import("./Org.vue");

const entries = [
  {
    description: "Trocar de empresa, adicionar outra e escolher a padrão",
    route: "/minhas-empresas",
  },
  {
    description: "Cadastros compartilhados entre empresas do mesmo dono",
    route: "/grupo-empresas",
  },
];

const makerEntries = [
  {
    text: "Cadastro de empresas",
    description: "Dados, situação e código de todas as empresas",
    route: "/empresas",
  },
  {
    description: "Cadastros em análise, empresas e contas bloqueadas",
    route: "/tentativas-cadastro",
  },
];

export default defineModule({
  key: "orgs",
  routes: [
    { path: "/empresas", name: "Org", component: Org, meta: { title: "Empresas", iconClass: "ri-building-4-line" } },
    {
      path: "/minhas-empresas",
      name: "MyOrgs",
      component: () => import("./MyOrgs.vue"),
      meta: { title: "Minhas empresas", iconClass: "ri-building-line" },
    },
    {
      path: "/org/new",
      name: "OrgNew",
      component: () => import("./OrgNew.vue"),
      meta: { title: "Nova empresa", iconClass: "ri-add-line", permission: "sistema.config.altera" },
    },
    {
      path: "/grupo-empresas",
      name: "OrgGroup",
      component: () => import("./OrgGroup.vue"),
      meta: { title: "Grupo de empresas", iconClass: "ri-links-line", permission: "sistema.config.altera" },
    },
    {
      path: "/tentativas-cadastro",
      name: "TentativasCadastro",
      component: () => import("./TentativasCadastro.vue"),
      meta: {
        title: "Tentativas e bloqueios",
        iconClass: "ri-user-forbid-line",
        permission: "sistema.config.consulta",
        makerOnly: true,
      },
    },
  ],
  menu: {
    orgs: () => ({
      ...menuGroups.company,
      items: entries,
    }),
    allOrgs: ({ isTavensa }) =>
      isTavensa && useAppStore().hasPermission("sistema.config.consulta")
        ? { ...menuGroups.resellers, items: makerEntries }
        : null,
  },
  screens: { Org },
});
