import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const ContasPagar = () => import("./ContasPagar.vue");
const ContasReceber = () => import("./ContasReceber.vue");

export default defineModule({
  key: "titles",
  routes: [
    { path: "/contas-receber", name: "ContasReceber", component: ContasReceber, meta: { title: "Contas a receber", iconClass: "ri-hand-coin-line" } },
    { path: "/contas-pagar", name: "ContasPagar", component: ContasPagar, meta: { title: "Contas a pagar", iconClass: "ri-bill-line" } },
  ],
  menu: {
    titles: (org) => ({
      ...menuGroups.finance,
      items: isModuleEnabled(org, "financeiro")
        ? [
            { route: "/contas-receber", permission: "financeiro.contas_receber.consulta", description: "O que os clientes devem", searchText: "titulos cobrança boleto duplicata" },
            { route: "/contas-pagar", permission: "financeiro.contas_pagar.consulta", description: "O que a empresa deve", searchText: "titulos fornecedores despesas" },
          ]
        : [],
    }),
  },
  screens: { ContasPagar, ContasReceber, ContaPagarLookup: ContasPagar, ContaReceberLookup: ContasReceber },
});
