import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const BillingPlan = () => import("./BillingPlan.vue");
const Billings = () => import("./Billings.vue");
const Boletos = () => import("./Boletos.vue");
const Carteira = () => import("./Carteira.vue");

export default defineModule({
  key: "billing",
  routes: [
    {
      path: "/cobrancas",
      name: "Billings",
      component: Billings,
      meta: { title: "Cobranças enviadas", iconClass: "ri-mail-send-line" },
    },
    {
      path: "/cobrancas/planos",
      name: "BillingPlan",
      component: BillingPlan,
      meta: { title: "Planos de cobrança", iconClass: "ri-calendar-schedule-line" },
    },
    {
      path: "/cobrancas/painel",
      name: "DashboardCobrancas",
      component: () => import("./DashboardCobrancas.vue"),
      meta: { title: "Painel de cobranças", iconClass: "ri-pie-chart-line" },
    },
    { path: "/boletos", name: "Boletos", component: Boletos, meta: { title: "Boletos", iconClass: "ri-barcode-line" } },
    {
      path: "/boletos/carteiras",
      name: "Carteira",
      component: Carteira,
      meta: { title: "Carteiras de cobrança", iconClass: "ri-bank-line" },
    },
  ],
  menu: {
    billing: () => ({
      ...menuGroups.finance,
      items: [
        {
          permission: "financeiro.cobranca.consulta",
          description: "O que foi cobrado, e o que falhou",
          route: "/cobrancas",
          order: 70,
        },
        {
          permission: "vendas.plano_cobranca.consulta",
          description: "Cobranças que saem sozinhas",
          route: "/cobrancas/planos",
          searchText: "régua de cobrança",
          order: 71,
        },
        {
          permission: "financeiro.cobranca.consulta",
          description: "Envios, leituras e pagamentos",
          route: "/cobrancas/painel",
          order: 72,
        },
        {
          permission: "financeiro.boletos.consulta",
          description: "Boletos, remessas e retornos do banco",
          route: "/boletos",
          searchText: "cnab remessa retorno",
          order: 73,
        },
        {
          permission: "financeiro.carteira.consulta",
          description: "Convênios com os bancos para boletos",
          route: "/boletos/carteiras",
          order: 74,
        },
      ],
    }),
  },
  guests: {
    "ContaReceber:tabs": [{ key: "boletos", text: "Boletos", component: () => import("./ContaBoletos.vue") }],
  },
  screens: { BillingPlan, Billings, Boletos, Carteira },
});
