/*
 * Registers the finance screens with the application: their paths, menu entries, rights and
 * components. Components are given as functions with a dynamic import, so their code is fetched
 * when a screen is first needed. Whether a page is offered depends on the organisation through its
 * when condition, and on the user through its right or permission. Besides the pages, the module
 * names some components for use elsewhere and puts a panel of pending titles on the home page.
 */
import { defineModule, screen } from "@/core/module";
import { isModuleEnabled, type OrgRecord } from "@/core/stores/app";
import { isStation } from "@/modules/forecourt/shared/isStation";

/**
 * Kept in a constant because the page and the lookup below share it, so both show the same
 * component.
 */
const ContasPagar = () => import("./ContasPagar.vue");
const ContasReceber = () => import("./ContasReceber.vue");

/**
 * Judges the organisation and not the user; the rights of the user are stated separately on each
 * page.
 */
const hasFinance = (org: OrgRecord) => isModuleEnabled(org, "financeiro");

export default defineModule({
  key: "titles",
  pages: [
    screen("DashboardFinanceiro", {
      path: "/financeiro",
      title: "Painel financeiro",
      icon: "ri-dashboard-3-line",
      // Who sees one kind alone gets the figures of that one.
      permission: ["financeiro.contas_receber.consulta", "financeiro.contas_pagar.consulta"],
      group: "finance",
      order: 10,
      description: "O que vence, o que atrasa e o que entrou hoje",
      searchText: "dashboard painel",
      when: hasFinance,
      // This page lists complete permissions ending in "consulta", whereas the others name a right
      // without an action.
      load: () => import("./DashboardFinanceiro.vue"),
    }),
    screen("ContasReceber", {
      path: "/contas-receber",
      title: "Contas a receber",
      icon: "ri-hand-coin-line",
      right: "financeiro.contas_receber",
      group: "finance",
      order: 20,
      description: "O que os clientes devem",
      searchText: "titulos cobrança boleto duplicata fiado caderneta quem me deve",
      when: hasFinance,
      load: ContasReceber,
    }),
    screen("ContasPagar", {
      path: "/contas-pagar",
      title: "Contas a pagar",
      icon: "ri-bill-line",
      right: "financeiro.contas_pagar",
      group: "finance",
      order: 30,
      description: "O que a empresa deve",
      searchText: "titulos fornecedores despesas",
      when: hasFinance,
      load: ContasPagar,
    }),
    screen("Recibo", {
      path: "/recibo",
      title: "Recibos",
      icon: "ri-receipt-line",
      right: "financeiro.recibo",
      group: "finance",
      description: "Valores pagos e recebidos, para imprimir e assinar",
      searchText: "comprovante",
      when: hasFinance,
      // From this page on no order is given; the three before it fix theirs at 10, 20 and 30,
      // which leaves room between them.
      load: () => import("./Recibo.vue"),
    }),
    screen("CartaCredito", {
      path: "/cartas-credito",
      title: "Cartas de crédito",
      icon: "ri-coupon-3-line",
      right: "financeiro.carta_credito",
      group: "finance",
      description: "Crédito de clientes para usar em compras",
      searchText: "devolução vale presente troca",
      when: hasFinance,
      // Credit letters and cashback have separate rights, so a user may be given one without the
      // other.
      load: () => import("./CartaCredito.vue"),
    }),
    screen("Cashback", {
      path: "/cashback",
      title: "Cashback",
      icon: "ri-refund-2-line",
      right: "financeiro.cashback",
      group: "finance",
      description: "O que os clientes ganham comprando",
      searchText: "fidelidade pontos",
      when: hasFinance,
      load: () => import("./Cashback.vue"),
    }),
    screen("Convenio", {
      path: "/convenios-frota",
      title: "Convênios de frota",
      icon: "ri-gas-station-line",
      right: "posto.convenio",
      group: "station",
      description: "Clientes que abastecem a prazo e pagam por fatura",
      searchText: "combustível frota fatura",
      when: isStation,
      // This page stands in the station group and depends on isStation instead of the finance
      // module, so switching that module off does not by itself hide it.
      load: () => import("./Convenio.vue"),
    }),
  ],
  screens: {
    ContaPagarLookup: ContasPagar,
    ContaReceberLookup: ContasReceber,
    // An entry in this group is just a name and a loader, with no path, menu group, right or
    // condition of its own. Whoever opens it has to see to those.
    GerarBoletosDialog: () => import("./GerarBoletosDialog.vue"),
  },
  guests: {
    home: [
      { key: "titles", component: () => import("./DashboardContasPendentes.vue"), order: 30, visible: hasFinance },
    ],
  },
});
