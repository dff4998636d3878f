/** Keeps payment methods with open charges, and the last one left to customers, from being deleted. */
import { TransactionSchema, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { livesOn } from "../../core/uses.ts";
import { isOverdue } from "./charges.ts";

livesOn({
  of: PaymentMethodSchema,
  by: TransactionSchema,
  at: "paymentMethodId",
  words: ["a cobrança nº", "cobranças em aberto"],
  only: [{ fieldName: "status", value: "TRANSACTION_STATUS_PENDING" }],
  // A charge can be overdue while its stored status is still pending. Such a charge no longer
  // holds its payment method.
  where: (charge: TransactionJson) => !isOverdue(charge),
  remedy: "Cancele as cobranças ou espere o pagamento",
});
livesOn({
  of: PaymentMethodSchema,
  by: PedidoSchema,
  at: "transactionsOnline.paymentMethods[*].paymentMethodId",
  words: ["o link de pagamento do documento nº", "links de pagamento"],
  only: [
    { fieldName: "situacao", value: "PENDENTE" },
    { fieldName: "tipo", value: "cart", not: true },
  ],
  // Only the sole method of a link is held: with two in the link, either can go and the customer
  // still has the other. Carts don't count, as the filter above leaves them out.
  where: ({ transactionsOnline }: PedidoJson) => transactionsOnline?.paymentMethods?.length === 1,
});
