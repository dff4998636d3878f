import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const Caixa = () => import("./Caixa.vue");
const CentroCusto = () => import("./CentroCusto.vue");
const PlanoConta = () => import("./PlanoConta.vue");

const entries = [
  { route: "/contas-caixa", permission: "financeiro.caixa.consulta", description: "Gavetas, bancos e cartões da empresa", searchText: "saldo banco conta corrente" },
  { route: "/plano-contas", permission: "cadastros.plano_contas.consulta", description: "Como receitas e despesas são classificadas", searchText: "categorias" },
  { route: "/centros-custo", permission: "cadastros.centro_custo.consulta", description: "A que parte da empresa cabe cada lançamento" },
];

export default defineModule({
  key: "cash",
  routes: [
    { path: "/contas-caixa", name: "Caixa", component: Caixa, meta: { title: "Contas de caixa e banco", iconClass: "ri-bank-line" } },
    { path: "/plano-contas", name: "PlanoConta", component: PlanoConta, meta: { title: "Plano de contas", iconClass: "ri-node-tree" } },
    { path: "/centros-custo", name: "CentroCusto", component: CentroCusto, meta: { title: "Centros de custo", iconClass: "ri-pie-chart-line" } },
  ],
  menu: { cash: (org) => ({ ...menuGroups.finance, items: isModuleEnabled(org, "financeiro") ? entries : [] }) },
  screens: {
    Caixa,
    CentroCusto,
    PlanoConta,
    AberturaCaixa: () => import("./shared/AberturaCaixa.vue"),
    SuprimentoCaixa: () => import("./shared/SuprimentoCaixa.vue"),
    SangriaCaixa: () => import("./shared/SangriaCaixa.vue"),
    FechamentoCaixaValores: () => import("./shared/FechamentoCaixaValores.vue"),
  },
});
