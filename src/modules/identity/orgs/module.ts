/*
 * Registers five company screens under one key, each with its address, its title and the import
 * that loads its view. Two of them are tied to isMaker, which looks at the company as well as at
 * the user's permission, while others name a permission or right in their own entry. The views are
 * imported inside functions, so their code is fetched only when load is called.
 */
import { defineModule, screen } from "@/core/module";
import { type OrgRecord, useAppStore } from "@/core/stores/app";

/**
 * Both conditions must hold. Without isTavensa the answer is false before the store is touched,
 * and the store is asked inside the function, so loading this module needs none.
 */
const isMaker = ({ isTavensa }: OrgRecord) =>
  Boolean(isTavensa) && useAppStore().hasPermission("sistema.config.consulta");

export default defineModule({
  key: "orgs",
  pages: [
    screen("MyOrgs", {
      path: "/minhas-empresas",
      title: "Minhas empresas",
      icon: "ri-building-line",
      group: "company",
      description: "Trocar de empresa, adicionar outra e escolher a padrão",
      searchText: "filial",
      load: () => import("./MyOrgs.vue"),
    }),
    screen("OrgGroup", {
      path: "/grupo-empresas",
      title: "Grupo de empresas",
      icon: "ri-links-line",
      permission: "sistema.config.altera",
      group: "company",
      description: "Cadastros compartilhados entre empresas do mesmo dono",
      searchText: "filial matriz",
      load: () => import("./OrgGroup.vue"),
    }),
    screen("Org", {
      path: "/empresas",
      title: "Empresas",
      icon: "ri-building-4-line",
      group: "resellers",
      menuTitle: "Cadastro de empresas",
      description: "Dados, situação e código de todas as empresas",
      when: isMaker,
      load: () => import("./Org.vue"),
    }),
    screen("OrgNew", {
      path: "/org/new",
      title: "Nova empresa",
      icon: "ri-add-line",
      permission: "sistema.config.altera",
      load: () => import("./OrgNew.vue"),
    }),
    screen("TentativasCadastro", {
      path: "/tentativas-cadastro",
      title: "Tentativas e bloqueios",
      icon: "ri-user-forbid-line",
      right: "sistema.config",
      group: "resellers",
      description: "Cadastros em análise, empresas e contas bloqueadas",
      when: isMaker,
      meta: { makerOnly: true },
      load: () => import("./TentativasCadastro.vue"),
    }),
  ],
});
