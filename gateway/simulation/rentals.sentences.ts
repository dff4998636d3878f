import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { priceOfRental, rentals } from "./rentals.ts";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";

export const rentedDays = sentence("Each begun day of a rented car is charged once", async (town, compare) => {
  for (const rental of rentals(town)) {
    if (rental.isCancelled) continue;
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${rental.id}`);
    const about = `the ${rental.car} for ${rental.customer}`;
    compare(about, priceOfRental(rental), cents(pedido.valorTotal));
    compare(`${about}, open`, priceOfRental(rental) - rental.paid, cents(pedido.divida));
  }
});
