/*
 * Declares what production adds to the application: its pages, a command on products and a tab on
 * sales orders. The definitions hold data and small functions; the Vue components are named
 * through dynamic imports, so declaring the module does not load them. Conditions beside the
 * command and the tab decide from the product, the organisation or the order whether each is
 * offered.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";
import type { ProductSubject } from "@/modules/products/shared/ProductSubject";

/**
 * Shared by the page and by the `CustoProducao` entry under `screens`, so both open the same
 * component.
 */
const ProductionCost = () => import("./ProductionCost.vue");

/**
 * Six of the pages ask for this permission; the costs page names "producao.custo" under `right`
 * instead.
 */
const permission = "producao.ordem.consulta";

export default defineModule({
  key: "production",
  pages: [
    screen("ProductionPanel", {
      path: "/painel-producao",
      title: "Painel da produção",
      icon: "ri-dashboard-line",
      permission: permission,
      group: "production",
      description: "O que está por fazer, em produção e pronto",
      searchText: "dashboard",
      load: () => import("./ProductionPanel.vue"),
    }),
    screen("PrepareProduction", {
      path: "/preparar-producao",
      title: "Preparar produção",
      icon: "ri-list-check-3",
      permission: permission,
      group: "production",
      description: "Pedidos em aberto viram ordens de produção",
      searchText: "gerar ordens de pedidos",
      load: () => import("./PrepareProduction.vue"),
    }),
    screen("ProductionOrder", {
      path: "/ordens-producao",
      title: "Ordens de produção",
      icon: "ri-hammer-line",
      permission: permission,
      group: "production",
      description: "O que se produz, de quê e a que custo",
      searchText: "OP fabricação ficha técnica insumos",
      load: () => import("./ProductionOrder.vue"),
    }),
    screen("ShopFloor", {
      path: "/chao-de-fabrica",
      title: "Chão de fábrica",
      icon: "ri-tools-line",
      permission: permission,
      group: "production",
      description: "Apontar o que acabou de ser produzido",
      searchText: "apontamento",
      load: () => import("./ShopFloor.vue"),
    }),
    screen("ProductionShipping", {
      path: "/expedicao-producao",
      title: "Expedição da produção",
      icon: "ri-truck-line",
      permission: permission,
      group: "production",
      description: "O que foi produzido para pedidos e pode sair",
      searchText: "despacho",
      load: () => import("./ProductionShipping.vue"),
    }),
    screen("EstimateProduction", {
      path: "/estimar-producao",
      title: "Estimar produção",
      icon: "ri-calculator-line",
      permission: permission,
      group: "production",
      description: "Quanto o estoque de insumos permite produzir",
      load: () => import("./EstimateProduction.vue"),
    }),
    screen("ProductionCost", {
      path: "/custos-producao",
      title: "Custos de produção",
      icon: "ri-money-dollar-circle-line",
      right: "producao.custo",
      group: "production",
      description: "Energia, rótulos e outros custos das ordens",
      searchText: "mão de obra",
      load: ProductionCost,
    }),
  ],
  screens: { CustoProducao: ProductionCost },
  commands: {
    Produto: [
      {
        cmd: "produzir",
        text: "Produzir",
        icon: "hammer",
        group: "Movimentações",
        order: 10,
        // All three must hold: the product has an id, is composed and has a fixed composition. A
        // missing product gives undefined, which counts as no.
        when: ({ product }) => product?.id && product.composto && product.composicaoFixa,
        component: () => import("./QuickProductionDialog.vue"),
        // The dialog gets what whole() resolves to, not the `product` that the condition above
        // looked at, so opening it has to wait for that promise.
        props: async ({ whole }) => ({ product: await whole() }),
      },
    ] satisfies Command<ProductSubject>[],
  },
  guests: {
    "Pedido:tabs": [
      {
        key: "producao",
        text: "Produção",
        component: () => import("./SaleProductionTab.vue"),
        // Depends on the organisation alone; the order itself is judged by `suits`.
        visible: (org) => isModuleEnabled(org, "production.order"),
        // An order without an id has no tab yet, and neither has one whose `tipo` is "orc" or
        // "TIPO_RENT_CAR".
        suits: (order: PedidoJson) => Boolean(order.id) && order.tipo !== "orc" && order.tipo !== "TIPO_RENT_CAR",
      },
    ],
  },
});
