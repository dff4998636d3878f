/*
 * Registers the rentals module with a screen for rentals, a screen for vehicles and four tabs
 * offered to the "Pedido:tabs" place of orders. Screens and tabs come by dynamic import, so their
 * code is fetched when a loader is called and not with this definition. The tabs share one test on
 * the order's type, so they suit the same orders.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { defineModule, screen } from "@/core/module";

/**
 * An order with another `tipo`, or with none yet, fails this test.
 */
const suits = ({ tipo }: PedidoJson) => tipo === "TIPO_RENT_CAR";

// The menu has an entry for the fleet, which shows as soon as the route is there.
export default defineModule({
  key: "rentals",
  pages: [
    screen("RentCar", {
      path: "/locacoes",
      title: "Locações",
      icon: "ri-key-2-line",
      right: "vendas.rentcar",
      group: "sales",
      description: "Reservas, retirada e devolução de carros",
      searchText: "aluguel carro veículo reserva rent a car",
      order: 112,
      load: () => import("./RentCar.vue"),
    }),
    screen("Vehicle", {
      path: "/veiculos",
      title: "Veículos",
      icon: "ri-car-line",
      right: "vendas.veiculo",
      load: () => import("./Vehicle.vue"),
    }),
  ],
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
});
