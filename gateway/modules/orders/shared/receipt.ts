/** Confirmation that goods or work have arrived, by the staff, the customer's link, or the portal. */
import type { ConfirmationOrderReceiptJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { isByTruck } from "../../stock/shared/whereabouts.ts";
import { withEvent } from "./orders.ts";
import { movedOn } from "./stages.ts";

/** Records the confirmation; further ones change nothing. */
export function withReceipt(
  context: Context,
  order: PedidoJson,
  receipt: Pick<ConfirmationOrderReceiptJson, "userId" | "userName" | "url">,
  where = "",
): PedidoJson {
  if (order.confirmationReceipt?.dateTime) return order;
  const confirmed = withEvent(
    context,
    { ...order, confirmationReceipt: { dateTime: new Date().toISOString(), ...receipt } },
    "PEDIDO_EVENT_TYPE_RECEIPT_CONFIRMED",
    `Recebimento confirmado por ${receipt.userName}${where}`,
  );
  // Glasses are handed over only when they are paid.
  if (order.otica && Number(order.divida ?? 0) > 0) return confirmed;
  // His word counts for what has left: the order is delivered once trucks have brought all of it.
  return isByTruck(context, order) ? confirmed : movedOn(context, confirmed, "ENTREGUE");
}
