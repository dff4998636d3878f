import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** Whether the buyer may still pay the charge, or has paid it while the answer is not here yet. */
export const mayBePaid = ({ status, paid, timeout, expiration }: TransactionJson): boolean =>
  status === "TRANSACTION_STATUS_PENDING" &&
  Boolean(paid || timeout || !expiration || expiration > new Date().toISOString());

/** Whether the document may be paid online by the payment method; without a choice of its own, by each. */
export const takesOnline = ({ transactionsOnline }: PedidoJson, methodId = ""): boolean => {
  const allowed = transactionsOnline?.paymentMethods ?? [];
  return !allowed.length || allowed.some(({ paymentMethodId }) => paymentMethodId === methodId);
};
