import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const Person = () => import("./Person.vue");
const GrupoPessoa = () => import("./groups/GrupoPessoa.vue");
const Teams = () => import("./teams/Teams.vue");

const entries = [
  {
    permission: "cadastros.grupo_pessoa.consulta",
    text: "Grupos de pessoas",
    description: "Como a empresa separa seus clientes e fornecedores",
    route: "/grupos-pessoa",
    iconClass: "ri-group-line",
  },
  {
    permission: "cadastros.time.consulta",
    text: "Times de vendas",
    description: "Vendedores, gerentes e regiões",
    route: "/times",
    iconClass: "ri-team-line",
  },
];

export default defineModule({
  key: "people",
  routes: [
    { path: "/pessoas", name: "Person", component: Person, meta: { title: "Pessoas", iconClass: "ri-user-star-line" } },
    { path: "/grupos-pessoa", name: "GrupoPessoa", component: GrupoPessoa, meta: { title: "Grupos de pessoas", iconClass: "ri-group-line" } },
    { path: "/times", name: "Teams", component: Teams, meta: { title: "Times de vendas", iconClass: "ri-team-line" } },
  ],
  menu: {
    people: (org) => ({
      ...menuGroups.registers,
      items: isModuleEnabled(org, "pessoa") ? entries : [],
    }),
  },
  screens: { Person, GrupoPessoa, Teams, PessoaDependente: () => import("./PersonDependent.vue") },
});
