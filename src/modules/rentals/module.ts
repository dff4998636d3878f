import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Vehicle = () => import("./Vehicle.vue");
const RentCar = () => import("./RentCar.vue");
const suits = ({ tipo }: PedidoJson) => tipo === "TIPO_RENT_CAR";

// The menu has an entry for the fleet, which shows as soon as the route is there.
export default defineModule({
  key: "rentals",
  routes: [
    {
      path: "/veiculos",
      name: "Vehicle",
      component: Vehicle,
      meta: { title: "Veículos", iconClass: "ri-car-line", permission: "vendas.veiculo.consulta" },
    },
    { path: "/locacoes", name: "RentCar", component: RentCar, meta: { title: "Locações", iconClass: "ri-key-2-line" } },
  ],
  menu: {
    rentals: () => ({
      ...menuGroups.sales,
      items: [
        {
          permission: "vendas.rentcar.consulta",
          text: "Locações",
          description: "Reservas, retirada e devolução de carros",
          route: "/locacoes",
          searchText: "aluguel carro veículo reserva rent a car",
          iconClass: "ri-key-2-line",
          order: 112,
        },
      ],
    }),
  },
  guests: {
    "Pedido:tabs": [
      { key: "veiculo", order: -4, text: "Veículo", component: () => import("./RentCarVehicle.vue"), suits },
      { key: "locatario", order: -3, text: "Condutor", component: () => import("./RentCarCustomer.vue"), suits },
      { key: "adicionais", order: -2, text: "Adicionais", component: () => import("./RentCarExtras.vue"), suits },
      {
        key: "cobrancasExtras",
        order: -1,
        text: "Cobranças extras",
        component: () => import("./RentCarCharges.vue"),
        suits,
      },
    ],
  },
  screens: { Vehicle, RentCar },
});
