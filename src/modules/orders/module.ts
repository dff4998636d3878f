/*
 * Registers the sales screens with the application: orders, quotes, service orders and a sales
 * dashboard, each with its path, menu group and required right. It also adds a block to the home
 * page and lists further screen names that lead to the same components. Components are given as
 * import functions, so their code is fetched when first needed and not at start.
 */
import { defineModule, screen } from "@/core/module";

/**
 * Named because each is used twice or more, under pages and under screens, so that both lead to
 * the same component.
 */
const Pedido = () => import("./Pedido.vue");
const OrdemServico = () => import("./OrdemServico.vue");
const Orcamento = () => import("./Orcamento.vue");

export default defineModule({
  key: "orders",
  pages: [
    screen("Pedido", {
      path: "/pedidos",
      title: "Pedidos",
      icon: "ri-shopping-bag-3-line",
      right: "vendas.pedido",
      group: "sales",
      description: "Vendas abertas, fechadas e canceladas",
      searchText: "venda vender",
      order: 30,
      load: Pedido,
    }),
    screen("Orcamento", {
      path: "/orcamentos",
      title: "Orçamentos",
      icon: "ri-file-list-3-line",
      right: "vendas.orcamento",
      group: "sales",
      description: "Propostas, validade e resposta do cliente",
      searchText: "proposta cotação",
      order: 40,
      load: Orcamento,
    }),
    screen("DashboardVendas", {
      path: "/vendas/painel",
      title: "Painel de vendas",
      icon: "ri-bar-chart-2-line",
      right: "vendas.pedido",
      group: "sales",
      description: "Doze meses de vendas, e o que mais vende",
      searchText: "dashboard faturamento gráfico",
      order: 110,
      // Written in place, since no entry under screens refers to the dashboard.
      load: () => import("./dashboards/DashboardVendas.vue"),
    }),
    screen("OrdemServico", {
      path: "/ordens-servico",
      title: "Ordens de serviço",
      icon: "ri-tools-line",
      right: "vendas.os",
      group: "services",
      description: "Consertos e serviços, do recebimento à entrega",
      searchText: "os conserto manutenção assistência técnica",
      load: OrdemServico,
    }),
  ],
  guests: {
    home: [{ key: "sales", component: () => import("./dashboards/HomeVendas.vue"), order: 20 }],
  },
  screens: {
    OrigemPedido: Pedido,
    "vendas/pedido/Pedido": Pedido,
    "vendas/ordemservico/OrdemServico": OrdemServico,
    "vendas/orcamento/Orcamento": Orcamento,
  },
});
