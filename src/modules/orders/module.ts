import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Pedido = () => import("./Pedido.vue");
const OrdemServico = () => import("./OrdemServico.vue");
const Orcamento = () => import("./Orcamento.vue");

export default defineModule({
  key: "orders",
  routes: [
    { path: "/pedidos", name: "Pedido", component: Pedido, meta: { title: "Pedidos", iconClass: "ri-shopping-bag-3-line" } },
    { path: "/ordens-servico", name: "OrdemServico", component: OrdemServico, meta: { title: "Ordens de serviço", iconClass: "ri-tools-line" } },
    { path: "/orcamentos", name: "Orcamento", component: Orcamento, meta: { title: "Orçamentos", iconClass: "ri-file-list-3-line" } },
  ],
  menu: {
    orders: () => ({
      ...menuGroups.sales,
      items: [
        { permission: "vendas.pedido.consulta", text: "Pedidos", description: "Vendas abertas, fechadas e canceladas", route: "/pedidos", iconClass: "ri-shopping-bag-3-line" },
        { permission: "vendas.orcamento.consulta", text: "Orçamentos", description: "Propostas, validade e resposta do cliente", route: "/orcamentos", iconClass: "ri-file-list-3-line" },
      ],
    }),
    serviceOrders: () => ({
      ...menuGroups.services,
      items: [
        { permission: "vendas.os.consulta", text: "Ordens de serviço", description: "Consertos e serviços, do recebimento à entrega", route: "/ordens-servico", iconClass: "ri-tools-line" },
      ],
    }),
  },
  screens: {
    Pedido, OrigemPedido: Pedido, OrdemServico, Orcamento,
    "vendas/pedido/Pedido": Pedido, "vendas/ordemservico/OrdemServico": OrdemServico, "vendas/orcamento/Orcamento": Orcamento,
    MesclaPedidos: () => import("./tools/PedidoMescla.vue"),
    ExportacaoPedidos: () => import("./tools/PedidoExportacao.vue"),
    ImportacaoPedidos: () => import("./tools/ImportOrder.vue"),
    RecalcularComissao: () => import("./tools/RecalcularComissaoModal.vue"),
    RenumerarPedidos: () => import("./tools/RenumerarPedidos.vue"),
  },
});
