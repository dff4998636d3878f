import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const PurchaseOrder = () => import("./PurchaseOrder.vue");
const Quotation = () => import("./Quotation.vue");

export default defineModule({
  key: "purchasing",
  routes: [
    {
      path: "/cotacoes",
      name: "Cotacao",
      component: Quotation,
      meta: { title: "Cotações", iconClass: "ri-scales-3-line" },
    },
    {
      path: "/pedidos-compra",
      name: "PedidoCompra",
      component: PurchaseOrder,
      meta: { title: "Pedidos de compra", iconClass: "ri-truck-line" },
    },
  ],
  menu: {
    purchasing: () => ({
      ...menuGroups.purchasing,
      items: [
        {
          permission: "compras.cotacao.consulta",
          description: "Preços pedidos a vários fornecedores, lado a lado",
          route: "/cotacoes",
        },
        {
          permission: "compras.pedido.consulta",
          description: "O que foi encomendado a fornecedores e o que já chegou",
          route: "/pedidos-compra",
        },
      ],
    }),
  },
  screens: {
    Cotacao: Quotation,
    PedidoCompra: PurchaseOrder,
    HistoricoCompras: () => import("./HistoricoCompras.vue"),
  },
});
