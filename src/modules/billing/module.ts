import { defineModule, screen } from "@/core/module";

const Boletos = () => import("./Boletos.vue");

export default defineModule({
  key: "billing",
  pages: [
    screen("Billings", {
      path: "/cobrancas",
      title: "Cobranças enviadas",
      icon: "ri-mail-send-line",
      right: "financeiro.cobranca",
      group: "finance",
      description: "O que foi cobrado, e o que falhou",
      searchText: "inadimplentes atrasados lembrete",
      order: 70,
      load: () => import("./Billings.vue"),
    }),
    screen("BillingPlan", {
      path: "/cobrancas/planos",
      title: "Planos de cobrança",
      icon: "ri-calendar-schedule-line",
      right: "vendas.plano_cobranca",
      group: "finance",
      description: "Cobranças que saem sozinhas",
      searchText: "régua de cobrança",
      order: 71,
      load: () => import("./BillingPlan.vue"),
    }),
    screen("DashboardCobrancas", {
      path: "/cobrancas/painel",
      title: "Painel de cobranças",
      icon: "ri-pie-chart-line",
      right: "financeiro.cobranca",
      group: "finance",
      description: "Envios, leituras e pagamentos",
      searchText: "dashboard",
      order: 72,
      load: () => import("./DashboardCobrancas.vue"),
    }),
    screen("Boletos", {
      path: "/boletos",
      title: "Boletos",
      icon: "ri-barcode-line",
      right: "financeiro.boletos",
      group: "finance",
      description: "Boletos, remessas e retornos do banco",
      searchText: "cnab remessa retorno",
      order: 73,
      load: Boletos,
    }),
    screen("Carteira", {
      path: "/boletos/carteiras",
      title: "Carteiras de cobrança",
      icon: "ri-bank-line",
      right: "financeiro.carteira",
      group: "finance",
      description: "Convênios com os bancos para boletos",
      searchText: "cnab",
      order: 74,
      load: () => import("./Carteira.vue"),
    }),
  ],
  guests: {
    "ContaReceber:tabs": [{ key: "boletos", text: "Boletos", component: () => import("./ContaBoletos.vue") }],
  },
});
