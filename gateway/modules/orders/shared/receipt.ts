/** The word that goods or work have arrived, whoever gives it: staff, the customer by his link, or the portal. */
import type { ConfirmationOrderReceiptJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { withEvent } from "./orders.ts";
import { movedOn } from "./stages.ts";

/** Confirmed once: a second word changes nothing. */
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
  // Glasses are handed over once they are paid.
  return order.otica && Number(order.divida ?? 0) > 0 ? confirmed : movedOn(context, confirmed, "ENTREGUE");
}
