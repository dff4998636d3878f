/** Whoever has paid for goods hears when they go to another address: anybody who may change sales can write his own. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { joinSales } from "./shared/joining.ts";
import { withEvent } from "./shared/orders.ts";

/**
 * Missing parts drop out, so an order without a delivery gives an empty string, which the rule
 * below takes as no address.
 */
const placeOf = ({ delivery }: PedidoJson): string =>
  [delivery?.address?.address, delivery?.address?.number, delivery?.address?.city].filter(Boolean).join(", ");

joinSales("deliveryChanges", {
  of: ["ped", "os"],
  complete: (context, order, before) => {
    const [place, was] = [placeOf(order), before ? placeOf(before) : ""];
    // Payments are looked up in the order as it was: one that arrives together with the new
    // address does not count, and a new order has no former state to look in.
    const isPaid = before?.pagamentos?.some(isEffective);
    // A first address is no change of address; one that is replaced or removed is.
    if (!context.caller.user || !isPaid || !was || place === was) return order;
    const where = place ? `vai para ${place}` : "não vai mais para o seu endereço";
    tellCustomer(context, order.pessoa?.id, (company) => ({
      subject: `Outra entrega para a sua compra em ${company}`,
      text: `${documentLabel(order)} agora ${where}.`,
    }));
    return withEvent(
      context,
      order,
      "PEDIDO_EVENT_TYPE_STAGE_CHANGED",
      `Entrega mudou de ${was} para ${place || "nenhum endereço"}`,
    );
  },
});
