/** Webhooks of payment gateways. Anybody can call them, so their content is never trusted: they only trigger a query at the gateway. */
import { PaymentNotificationService as notices } from "#schema/pedido/notifications_pb.js";
import { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { rule } from "../../core/rules.ts";
import { catchUp } from "./cardGateway.ts";
import { charges, contextOf, isOpen, settleCharge } from "./charges.ts";

/** The same answer for known and unknown charges, so that it reveals nothing. */
const RECEIVED = { status: "RECEBIDO", message: "" };

async function look({ store }: Context, orgId = "", details = "") {
  const open = orgId
    ? charges(new Context(store, { orgId })).list({ match: { status: "TRANSACTION_STATUS_PENDING" } })
    : [];
  const charge = open.find(({ id, transactionId }) =>
    [id, transactionId].some((name) => name && details.includes(name)),
  );
  if (!charge) return RECEIVED;
  const own = contextOf(store, orgId, charge);
  try {
    const { id = "", paid, status } = await catchUp(own, charge);
    if (paid && isOpen({ status })) settleCharge(own, id);
  } catch (failure) {
    // Ignore it: the gateway is queried again every minute.
    if (!(failure instanceof NoAnswer)) throw failure;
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
