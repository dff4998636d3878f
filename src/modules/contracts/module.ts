import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Contract = () => import("./Contract.vue");
const ReadjustmentPlan = () => import("./ReadjustmentPlan.vue");

export default defineModule({
  key: "contracts",
  routes: [
    {
      path: "/contratos",
      name: "Contract",
      component: Contract,
      meta: { title: "Contratos", iconClass: "ri-file-text-line" },
    },
    {
      path: "/contratos/reajustes",
      name: "ReadjustmentPlan",
      component: ReadjustmentPlan,
      meta: { title: "Planos de reajuste", iconClass: "ri-funds-line" },
    },
    {
      path: "/contratos/painel",
      name: "DashboardContratos",
      component: () => import("./DashboardContratos.vue"),
      meta: { title: "Painel de contratos", iconClass: "ri-line-chart-line" },
    },
  ],
  menu: {
    contracts: () => ({
      ...menuGroups.sales,
      items: [
        {
          permission: "vendas.contrato.consulta",
          description: "Vendas que se repetem a cada período",
          route: "/contratos",
          searchText: "assinatura mensalidade recorrência",
          order: 111,
        },
        {
          permission: "vendas.contrato.consulta",
          description: "Receita recorrente, perdas e pontualidade",
          route: "/contratos/painel",
          searchText: "mrr churn ltv",
          order: 111.1,
        },
        {
          permission: "vendas.reajuste.consulta",
          description: "Quando e quanto os contratos sobem",
          route: "/contratos/reajustes",
          searchText: "ipca igpm índice",
          order: 111.2,
        },
      ],
    }),
  },
  guests: {
    "Pedido:tabs": [
      {
        key: "recorrencia",
        order: 5,
        text: "Recorrências",
        component: () => import("./ContractTerms.vue"),
        suits: ({ tipo }: PedidoJson) => tipo === "TIPO_CONTRACT",
      },
    ],
  },
  screens: { Contract, "vendas/contract/Contract": Contract, ReadjustmentPlan },
});
