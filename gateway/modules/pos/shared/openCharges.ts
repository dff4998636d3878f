import type { TransactionJson } from "#schema/checkout/checkout_pb.js";

/** Whether the buyer may still pay the charge, or has paid it while the answer is not here yet. */
export const mayBePaid = ({ status, paid, timeout, expiration }: TransactionJson): boolean =>
  status === "TRANSACTION_STATUS_PENDING" &&
  Boolean(paid || timeout || !expiration || expiration > new Date().toISOString());
