/**
 * Notices of payment gateways. Anybody can send one, so none is believed: it only makes the server look how the charge
 * stands with the gateway.
 */
import { PaymentNotificationService as notices } from "#schema/pedido/notifications_pb.js";
import { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { charges, contextOf, settleCharge, withExpiry } from "./charges.ts";

/** One answer for known and unknown charges, so that nobody learns which there are. */
const RECEIVED = { status: "RECEBIDO", message: "" };

function look({ store }: Context, orgId = "", details = "") {
  const open = orgId
    ? charges(new Context(store, { orgId })).list({ match: { status: "TRANSACTION_STATUS_PENDING" } })
    : [];
  const charge = open.find(({ transactionId }) => transactionId && details.includes(transactionId));
  if (charge) {
    const own = contextOf(store, orgId, charge);
    // What the played gateway knows stands in the charge itself.
    if (withExpiry(own, charge).paid) settleCharge(own, charge.id!);
  }
  return RECEIVED;
}

rule(notices.method.cieloRetorno, ({ orgId, transactionDetails }, context) => look(context, orgId, transactionDetails));
rule(notices.method.cieloNotificacao, ({ orgId, notificationDetails }, context) =>
  look(context, orgId, notificationDetails),
);
rule(notices.method.pagHiper, ({ orgId, notificationDetails }, context) => look(context, orgId, notificationDetails));
rule(notices.method.pagarMe, ({ orgId, notificationDetails }, context) => look(context, orgId, notificationDetails));
rule(notices.method.brazilPays, ({ orgId, notificationDetails }, context) => look(context, orgId, notificationDetails));
rule(notices.method.gerencianet, ({ orgId, pixDetails }, context) => look(context, orgId, pixDetails));
