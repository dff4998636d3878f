import { defineModule, screen } from "@/core/module";
import { isModuleEnabled, type OrgRecord } from "@/core/stores/app";

const isOpen = (org: OrgRecord) => isModuleEnabled(org, "pessoa");

export default defineModule({
  key: "people",
  pages: [
    screen("GrupoPessoa", {
      path: "/grupos-pessoa",
      title: "Grupos de pessoas",
      icon: "ri-group-line",
      right: "cadastros.grupo_pessoa",
      group: "registers",
      description: "Como a empresa separa seus clientes e fornecedores",
      searchText: "tipo de cliente",
      when: isOpen,
      load: () => import("./groups/GrupoPessoa.vue"),
    }),
    screen("Teams", {
      path: "/times",
      title: "Times de vendas",
      icon: "ri-team-line",
      right: "cadastros.time",
      group: "registers",
      description: "Vendedores, gerentes e regiões",
      searchText: "equipe vendedor comissão",
      when: isOpen,
      load: () => import("./teams/Teams.vue"),
    }),
    screen("Person", {
      path: "/pessoas",
      title: "Pessoas",
      icon: "ri-user-star-line",
      right: "cadastros.pessoa",
      load: () => import("./Person.vue"),
    }),
  ],
  screens: { PessoaDependente: () => import("./PersonDependent.vue") },
});
