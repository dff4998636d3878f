/*
 * Registers the contracts area with the application: three sales pages, a recurrence tab offered
 * to the order screen, and one screen key that points to the contract page. Components are given
 * as import functions, so their code loads when the function is called.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { defineModule, screen } from "@/core/module";

/**
 * Kept in a constant because both the page and the entry under screens load this same component.
 */
const Contract = () => import("./Contract.vue");

export default defineModule({
  key: "contracts",
  pages: [
    screen("Contract", {
      path: "/contratos",
      title: "Contratos",
      icon: "ri-file-text-line",
      right: "vendas.contrato",
      group: "sales",
      description: "Vendas que se repetem a cada período",
      searchText: "assinatura mensalidade recorrência",
      order: 111,
      load: Contract,
    }),
    screen("DashboardContratos", {
      path: "/contratos/painel",
      title: "Painel de contratos",
      icon: "ri-line-chart-line",
      right: "vendas.contrato",
      group: "sales",
      description: "Receita recorrente, perdas e pontualidade",
      searchText: "mrr churn ltv",
      order: 111.1,
      load: () => import("./DashboardContratos.vue"),
    }),
    screen("ReadjustmentPlan", {
      path: "/contratos/reajustes",
      title: "Planos de reajuste",
      icon: "ri-funds-line",
      right: "vendas.reajuste",
      group: "sales",
      description: "Quando e quanto os contratos sobem",
      searchText: "ipca igpm índice",
      order: 111.2,
      load: () => import("./ReadjustmentPlan.vue"),
    }),
  ],
  guests: {
    "Pedido:tabs": [
      {
        key: "recorrencia",
        order: 5,
        text: "Recorrências",
        component: () => import("./ContractTerms.vue"),
        // Orders of other types do not get the tab, as its content edits contract terms.
        suits: ({ tipo }: PedidoJson) => tipo === "TIPO_CONTRACT",
      },
    ],
  },
  screens: { "vendas/contract/Contract": Contract },
});
