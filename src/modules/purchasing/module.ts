/*
 * Declares the purchasing module: its two pages with their paths and rights, and a command that it
 * adds to products. Every component sits behind a function with a dynamic import, so its code is
 * loaded only when that function is called.
 */
import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import type { ProductSubject } from "@/modules/products/shared/ProductSubject";

export default defineModule({
  key: "purchasing",
  pages: [
    screen("Cotacao", {
      path: "/cotacoes",
      title: "Cotações",
      icon: "ri-scales-3-line",
      right: "compras.cotacao",
      group: "purchasing",
      description: "Preços pedidos a vários fornecedores, lado a lado",
      searchText: "comprar comparar preço",
      load: () => import("./Quotation.vue"),
    }),
    screen("PedidoCompra", {
      path: "/pedidos-compra",
      title: "Pedidos de compra",
      icon: "ri-truck-line",
      right: "compras.pedido",
      group: "purchasing",
      description: "O que foi encomendado a fornecedores e o que já chegou",
      searchText: "comprar encomenda",
      load: () => import("./PurchaseOrder.vue"),
    }),
  ],
  commands: {
    Produto: [
      {
        cmd: "historicoCompras",
        text: "Histórico de Compras",
        icon: "file-alt",
        group: "Histórico",
        order: 10,
        // Offered only where the subject says `mayMove`, and off while the subject is a selection,
        // since the history takes a single product.
        when: ({ mayMove }) => mayMove,
        isOff: ({ isSelection }) => isSelection,
        component: () => import("./HistoricoCompras.vue"),
        // Waits for the whole product, so these props come as a promise.
        props: async ({ whole }) => ({ product: await whole() }),
      },
    ] satisfies Command<ProductSubject>[],
  },
});
