/** Confirmation that goods or work have arrived, by the staff, the customer's link, or the portal. */
import type { ConfirmationOrderReceiptJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { defineEvent } from "../../../core/notifications.ts";
import { isByTruck } from "../../stock/shared/whereabouts.ts";
import { tellSeller } from "../seller.ts";
import { withEvent } from "./orders.ts";
import { movedOn } from "./stages.ts";

const confirmedEarly = defineEvent({
  key: "vendas.recebimento.antes_da_saida",
  name: "Recebimento confirmado antes da saída",
  description: "Um cliente confirmou que recebeu um pedido que ainda não tinha saído para entrega",
  group: "vendas",
});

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
  if (isByTruck(context, order)) return confirmed;
  // Where no stage tells it, the time does: otherwise the next truck would bring the goods again. A customer's word alone
  // would keep them from being sent, and no stage could be moved back.
  if (!order.acompanhamento?.id && receipt.userId)
    return { ...confirmed, dataHoraEntrega: order.dataHoraEntrega ?? confirmed.confirmationReceipt!.dateTime };
  const delivered = movedOn(context, confirmed, "ENTREGUE");
  // Nobody would send any more what a customer has confirmed too early.
  const isEarly = order.tipo === "ped" && order.acompanhamento?.code !== "EM_ROTA";
  if (!receipt.userId && isEarly && delivered !== confirmed)
    tellSeller(context, delivered, {
      event: confirmedEarly,
      title: `${documentLabel(order)}: o cliente confirmou o recebimento`,
      body: `Confirmado por ${receipt.userName}${where}. Estava em "${order.acompanhamento?.name ?? ""}" e passou a entregue. Se ainda não saiu, volte a etapa.`,
    });
  return delivered;
}
