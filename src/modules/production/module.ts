import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const ProductionOrder = () => import("./ProductionOrder.vue");
const ProductionCost = () => import("./ProductionCost.vue");
const EstimateProduction = () => import("./EstimateProduction.vue");
const ShopFloor = () => import("./ShopFloor.vue");
const PrepareProduction = () => import("./PrepareProduction.vue");
const ProductionPanel = () => import("./ProductionPanel.vue");
const ProductionShipping = () => import("./ProductionShipping.vue");

const permission = "producao.ordem.consulta";

export default defineModule({
  key: "production",
  routes: [
    {
      path: "/painel-producao",
      name: "ProductionPanel",
      component: ProductionPanel,
      meta: { title: "Painel da produção", iconClass: "ri-dashboard-line", permission },
    },
    {
      path: "/preparar-producao",
      name: "PrepareProduction",
      component: PrepareProduction,
      meta: { title: "Preparar produção", iconClass: "ri-list-check-3", permission },
    },
    {
      path: "/ordens-producao",
      name: "ProductionOrder",
      component: ProductionOrder,
      meta: { title: "Ordens de produção", iconClass: "ri-hammer-line" },
    },
    {
      path: "/chao-de-fabrica",
      name: "ShopFloor",
      component: ShopFloor,
      meta: { title: "Chão de fábrica", iconClass: "ri-tools-line", permission },
    },
    {
      path: "/expedicao-producao",
      name: "ProductionShipping",
      component: ProductionShipping,
      meta: { title: "Expedição da produção", iconClass: "ri-truck-line", permission },
    },
    {
      path: "/estimar-producao",
      name: "EstimateProduction",
      component: EstimateProduction,
      meta: { title: "Estimar produção", iconClass: "ri-calculator-line", permission },
    },
    {
      path: "/custos-producao",
      name: "ProductionCost",
      component: ProductionCost,
      meta: { title: "Custos de produção", iconClass: "ri-money-dollar-circle-line" },
    },
  ],
  menu: {
    production: () => ({
      ...menuGroups.production,
      items: [
        { route: "/painel-producao", permission, description: "O que está por fazer, em produção e pronto" },
        {
          route: "/preparar-producao",
          permission,
          description: "Pedidos em aberto viram ordens de produção",
          searchText: "gerar ordens de pedidos",
        },
        {
          route: "/ordens-producao",
          permission,
          description: "O que se produz, de quê e a que custo",
          searchText: "OP fabricação ficha técnica insumos",
        },
        {
          route: "/chao-de-fabrica",
          permission,
          description: "Apontar o que acabou de ser produzido",
          searchText: "apontamento",
        },
        { route: "/expedicao-producao", permission, description: "O que foi produzido para pedidos e pode sair" },
        { route: "/estimar-producao", permission, description: "Quanto o estoque de insumos permite produzir" },
        {
          route: "/custos-producao",
          permission: "producao.custo.consulta",
          description: "Energia, rótulos e outros custos das ordens",
        },
      ],
    }),
  },
  screens: {
    ProductionOrder,
    CustoProducao: ProductionCost,
    QuickProductionDialog: () => import("./QuickProductionDialog.vue"),
  },
  guests: {
    "Pedido:tabs": [
      {
        key: "producao",
        text: "Produção",
        component: () => import("./SaleProductionTab.vue"),
        visible: (org) => isModuleEnabled(org, "production.order"),
        suits: (order: PedidoJson) => Boolean(order.id) && order.tipo !== "orc" && order.tipo !== "TIPO_RENT_CAR",
      },
    ],
  },
});
