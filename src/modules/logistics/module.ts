import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Shipment = () => import("./Shipment.vue");
const driver = { carregaApp: false, title: "Minhas entregas", iconClass: "ri-map-pin-user-line" };

export default defineModule({
  key: "logistics",
  routes: [
    {
      path: "/carregamentos",
      name: "Shipment",
      component: Shipment,
      meta: { title: "Carregamentos", iconClass: "ri-truck-line" },
    },
    {
      path: "/configuracoes-entrega",
      name: "ShipmentConfig",
      component: () => import("./ShipmentConfig.vue"),
      meta: { title: "Configurações de entrega", iconClass: "ri-settings-3-line" },
    },
    {
      path: "/entregas",
      component: () => import("./DriverApp.vue"),
      meta: driver,
      children: [
        { path: "", name: "DriverShipmentList", component: () => import("./DriverShipmentList.vue"), meta: driver },
        {
          path: ":id",
          name: "DriverShipmentDetail",
          component: () => import("./DriverShipmentDetail.vue"),
          meta: driver,
        },
      ],
    },
  ],
  menu: {
    logistics: () => ({
      ...menuGroups.logistics,
      items: [
        {
          route: "/carregamentos",
          permission: "logistica.carregamento.consulta",
          description: "Pedidos que saem juntos e as suas entregas",
          searchText: "despacho romaneio entrega rastreio",
          order: 10,
        },
        {
          route: "/entregas",
          text: "Minhas entregas",
          permission: "logistica.entrega.consulta",
          description: "O que o motorista entrega hoje",
          searchText: "motorista",
          order: 20,
        },
        {
          route: "/configuracoes-entrega",
          permission: "logistica.carregamento.altera",
          description: "Avisos ao cliente, comprovantes e prazos",
          order: 90,
        },
      ],
    }),
  },
  screens: { Shipment },
});
