import { defineModule } from "@/app/module";
import { type OrgRecord, useAppStore } from "@/app/stores/app";

const Org = () => import("./Org.vue");

const entries = [
  {
    shown: () => useAppStore().hasPermission("sistema.config.consulta"),
    text: "Minhas empresas",
    description: "Trocar de empresa, adicionar outra e escolher a padrão",
    route: "/minhas-empresas",
    iconClass: "ri-building-line",
  },
  {
    shown: () => useAppStore().hasPermission("sistema.config.altera"),
    text: "Grupo de empresas",
    description: "Cadastros compartilhados entre empresas do mesmo dono",
    route: "/grupo-empresas",
    iconClass: "ri-links-line",
  },
  {
    shown: ({ isTavensa }: OrgRecord) => isTavensa === true,
    text: "Empresas",
    description: "Todas as empresas que usam o sistema",
    route: "/empresas",
    iconClass: "ri-building-4-line",
  },
  {
    shown: ({ isTavensa }: OrgRecord) => isTavensa === true,
    text: "Tentativas e bloqueios",
    description: "Cadastros em análise, empresas e contas bloqueadas",
    route: "/tentativas-cadastro",
    iconClass: "ri-shield-user-line",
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
    { path: "/org/new", name: "OrgNew", component: () => import("./OrgNew.vue"), meta: { title: "Nova empresa", iconClass: "ri-add-line" } },
    {
      path: "/grupo-empresas",
      name: "OrgGroup",
      component: () => import("./OrgGroup.vue"),
      meta: { title: "Grupo de empresas", iconClass: "ri-links-line" },
    },
    {
      path: "/tentativas-cadastro",
      name: "TentativasCadastro",
      component: () => import("./TentativasCadastro.vue"),
      meta: { title: "Tentativas e bloqueios", iconClass: "ri-shield-user-line" },
    },
  ],
  menu: {
    orgs: (org) => ({
      name: "sistema",
      text: "Sistema",
      iconClass: "ri-settings-3-line",
      items: entries.filter(({ shown }) => shown(org)).map(({ shown: _, ...item }) => item),
    }),
  },
  screens: { Org },
});
