import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const PurchaseOrder = () => import("./PurchaseOrder.vue");

export default defineModule({
  key: "purchasing",
  routes: [{ path: "/pedidos-compra", name: "PedidoCompra", component: PurchaseOrder, meta: { title: "Pedidos de compra", iconClass: "ri-truck-line" } }],
  menu: {
    purchasing: () => ({
      ...menuGroups.purchasing,
      items: [
        { permission: "compras.pedido.consulta", description: "O que foi encomendado a fornecedores e o que já chegou", route: "/pedidos-compra" },
      ],
    }),
  },
  screens: { PedidoCompra: PurchaseOrder, HistoricoCompras: () => import("./HistoricoCompras.vue") },
});
