import { defineModule } from "@/core/module";

const Vehicle = () => import("./Vehicle.vue");

// The menu has an entry for the fleet, which shows as soon as the route is there.
export default defineModule({
  key: "rentals",
  routes: [{ path: "/veiculos", name: "Vehicle", component: Vehicle, meta: { title: "Veículos", iconClass: "ri-car-line", permission: "vendas.veiculo.consulta" } }],
  screens: { Vehicle },
});
