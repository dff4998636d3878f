import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Shipment = () => import("./Shipment.vue");

export default defineModule({
  key: "logistics",
  routes: [{ path: "/carregamentos", name: "Shipment", component: Shipment, meta: { title: "Carregamentos", iconClass: "ri-truck-line" } }],
  menu: {
    logistics: () => ({ ...menuGroups.logistics, items: [{ route: "/carregamentos", permission: "logistica.carregamento.consulta", description: "Pedidos que saem juntos e as suas entregas", searchText: "despacho romaneio entrega rastreio", order: 10 }] }),
  },
  screens: { Shipment },
});
