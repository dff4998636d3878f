import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Pedido = () => import("./Pedido.vue");
const OrdemServico = () => import("./OrdemServico.vue");
const Orcamento = () => import("./Orcamento.vue");
const DashboardVendas = () => import("./dashboards/DashboardVendas.vue");

export default defineModule({
  key: "orders",
  routes: [
    {
      path: "/pedidos",
      name: "Pedido",
      component: Pedido,
      meta: { title: "Pedidos", iconClass: "ri-shopping-bag-3-line", permission: "vendas.pedido.consulta" },
    },
    {
      path: "/ordens-servico",
      name: "OrdemServico",
      component: OrdemServico,
      meta: { title: "Ordens de serviço", iconClass: "ri-tools-line", permission: "vendas.os.consulta" },
    },
    {
      path: "/orcamentos",
      name: "Orcamento",
      component: Orcamento,
      meta: { title: "Orçamentos", iconClass: "ri-file-list-3-line", permission: "vendas.orcamento.consulta" },
    },
    {
      path: "/vendas/painel",
      name: "DashboardVendas",
      component: DashboardVendas,
      meta: { title: "Painel de vendas", iconClass: "ri-bar-chart-2-line", permission: "vendas.pedido.consulta" },
    },
  ],
  menu: {
    orders: () => ({
      ...menuGroups.sales,
      items: [
        { description: "Vendas abertas, fechadas e canceladas", route: "/pedidos", order: 30 },
        { description: "Propostas, validade e resposta do cliente", route: "/orcamentos", order: 40 },
        { description: "Doze meses de vendas, e o que mais vende", route: "/vendas/painel", order: 110 },
      ],
    }),
    serviceOrders: () => ({
      ...menuGroups.services,
      items: [{ description: "Consertos e serviços, do recebimento à entrega", route: "/ordens-servico" }],
    }),
  },
  guests: {
    home: [{ key: "sales", component: () => import("./dashboards/HomeVendas.vue"), order: 20 }],
  },
  screens: {
    Pedido,
    OrigemPedido: Pedido,
    OrdemServico,
    Orcamento,
    "vendas/pedido/Pedido": Pedido,
    "vendas/ordemservico/OrdemServico": OrdemServico,
    "vendas/orcamento/Orcamento": Orcamento,
  },
});
