import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const Person = () => import("./Person.vue");
const GrupoPessoa = () => import("./groups/GrupoPessoa.vue");
const Teams = () => import("./teams/Teams.vue");

const entries = [
  {
    description: "Como a empresa separa seus clientes e fornecedores",
    route: "/grupos-pessoa",
  },
  {
    description: "Vendedores, gerentes e regiões",
    route: "/times",
  },
];

export default defineModule({
  key: "people",
  routes: [
    {
      path: "/pessoas",
      name: "Person",
      component: Person,
      meta: { title: "Pessoas", iconClass: "ri-user-star-line", permission: "cadastros.pessoa.consulta" },
    },
    {
      path: "/grupos-pessoa",
      name: "GrupoPessoa",
      component: GrupoPessoa,
      meta: { title: "Grupos de pessoas", iconClass: "ri-group-line", permission: "cadastros.grupo_pessoa.consulta" },
    },
    {
      path: "/times",
      name: "Teams",
      component: Teams,
      meta: { title: "Times de vendas", iconClass: "ri-team-line", permission: "cadastros.time.consulta" },
    },
  ],
  menu: {
    people: (org) => ({
      ...menuGroups.registers,
      items: isModuleEnabled(org, "pessoa") ? entries : [],
    }),
  },
  screens: { Person, GrupoPessoa, Teams, PessoaDependente: () => import("./PersonDependent.vue") },
});
