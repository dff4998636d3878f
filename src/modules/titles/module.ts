import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled, type OrgRecord } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

const ContasPagar = () => import("./ContasPagar.vue");
const ContasReceber = () => import("./ContasReceber.vue");
const Recibo = () => import("./Recibo.vue");
const CartaCredito = () => import("./CartaCredito.vue");
const Cashback = () => import("./Cashback.vue");
const Convenio = () => import("./Convenio.vue");

const entries = [
  {
    route: "/financeiro",
    order: 10,
    permission: "financeiro.contas_receber.consulta",
    description: "O que vence, o que atrasa e o que entrou hoje",
    searchText: "dashboard painel",
  },
  {
    route: "/contas-receber",
    order: 20,
    permission: "financeiro.contas_receber.consulta",
    description: "O que os clientes devem",
    searchText: "titulos cobrança boleto duplicata",
  },
  {
    route: "/contas-pagar",
    order: 30,
    permission: "financeiro.contas_pagar.consulta",
    description: "O que a empresa deve",
    searchText: "titulos fornecedores despesas",
  },
  {
    route: "/recibo",
    permission: "financeiro.recibo.consulta",
    description: "Valores pagos e recebidos, para imprimir e assinar",
  },
  {
    route: "/cartas-credito",
    permission: "financeiro.carta_credito.consulta",
    description: "Crédito de clientes para usar em compras",
    searchText: "devolução vale troca",
  },
  { route: "/cashback", permission: "financeiro.cashback.consulta", description: "O que os clientes ganham comprando" },
];
const hasFinance = (org: OrgRecord) => isModuleEnabled(org, "financeiro");

export default defineModule({
  key: "titles",
  routes: [
    {
      path: "/financeiro",
      name: "DashboardFinanceiro",
      component: () => import("./DashboardFinanceiro.vue"),
      meta: {
        title: "Painel financeiro",
        iconClass: "ri-dashboard-3-line",
        permission: "financeiro.contas_receber.consulta",
      },
    },
    {
      path: "/contas-receber",
      name: "ContasReceber",
      component: ContasReceber,
      meta: { title: "Contas a receber", iconClass: "ri-hand-coin-line" },
    },
    {
      path: "/contas-pagar",
      name: "ContasPagar",
      component: ContasPagar,
      meta: { title: "Contas a pagar", iconClass: "ri-bill-line" },
    },
    { path: "/recibo", name: "Recibo", component: Recibo, meta: { title: "Recibos", iconClass: "ri-receipt-line" } },
    {
      path: "/cartas-credito",
      name: "CartaCredito",
      component: CartaCredito,
      meta: { title: "Cartas de crédito", iconClass: "ri-coupon-3-line" },
    },
    {
      path: "/cashback",
      name: "Cashback",
      component: Cashback,
      meta: { title: "Cashback", iconClass: "ri-refund-2-line" },
    },
    {
      path: "/convenios-frota",
      name: "Convenio",
      component: Convenio,
      meta: { title: "Convênios de frota", iconClass: "ri-gas-station-line" },
    },
  ],
  menu: {
    titles: (org) => ({ ...menuGroups.finance, items: hasFinance(org) ? entries : [] }),
    station: (org) => ({
      ...menuGroups.station,
      items:
        isModuleEnabled(org, "posto") && usesModule(useConfigStore().config, "posto")
          ? [
              {
                route: "/convenios-frota",
                permission: "posto.convenio.consulta",
                description: "Clientes que abastecem a prazo e pagam por fatura",
                searchText: "combustível frota fatura",
              },
            ]
          : [],
    }),
  },
  screens: {
    ContasPagar,
    ContasReceber,
    ContaPagarLookup: ContasPagar,
    ContaReceberLookup: ContasReceber,
    Recibo,
    CartaCredito,
    Cashback,
    Convenio,
    GerarBoletosDialog: () => import("./GerarBoletosDialog.vue"),
  },
  guests: {
    home: [
      { key: "titles", component: () => import("./DashboardContasPendentes.vue"), order: 30, visible: hasFinance },
    ],
  },
});
