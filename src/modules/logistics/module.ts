/*
 * Registers the logistics screens, the menu entry for drivers and the routes of their pages. The
 * office screens are declared through screen(), while the driver's pages are nested routes with a
 * menu entry written by hand. Components are imported on demand, so their code is fetched when a
 * page is first needed.
 */
import { menuGroups } from "@/core/menu/groups";
import { defineModule, screen } from "@/core/module";

/**
 * Shared by the parent route and both children, so a change here affects the list and the detail
 * alike.
 */
const driver = { carregaApp: false, title: "Minhas entregas", iconClass: "ri-map-pin-user-line" };

export default defineModule({
  key: "logistics",
  pages: [
    screen("Shipment", {
      path: "/carregamentos",
      title: "Carregamentos",
      icon: "ri-truck-line",
      right: "logistica.carregamento",
      group: "logistics",
      description: "Pedidos que saem juntos e as suas entregas",
      searchText: "despacho romaneio entrega rastreio",
      order: 10,
      load: () => import("./Shipment.vue"),
    }),
    screen("ShipmentConfig", {
      path: "/configuracoes-entrega",
      title: "Configurações de entrega",
      icon: "ri-settings-3-line",
      permission: "logistica.carregamento.altera",
      group: "logistics",
      description: "Avisos ao cliente, comprovantes e prazos",
      searchText: "frete",
      order: 90,
      load: () => import("./ShipmentConfig.vue"),
    }),
  ],
  menu: {
    // `items` comes after the spread, so it wins over a member of that name in the group.
    drivers: () => ({
      ...menuGroups.logistics,
      items: [
        {
          route: "/entregas",
          permission: "logistica.entrega.consulta",
          description: "O que o motorista entrega hoje",
          searchText: "motorista",
          order: 20,
        },
      ],
    }),
  },
  routes: [
    {
      path: "/entregas",
      // The parent of both driver pages: the empty child path gives the list at /entregas, and
      // ":id" the detail, as in /entregas/42.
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
});
