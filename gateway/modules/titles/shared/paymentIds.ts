/**
 * Payments by their ids. The caller draws them, and a program outside may count from 1 in each document, or pay two debts
 * with one receipt; but money, titles and credit are booked under a payment's id, so that no two documents may share one.
 */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { Context } from "../../../core/context.ts";
import { findMovement } from "../../cash/shared/movements.ts";
import { findAccount } from "./cashback.ts";

interface Paid<Payment> {
  id?: string;
  pagamentos?: readonly Payment[];
}

const idWithin = (documentId = "", id = "") => `${id}-${documentId}`;

/** The document's payment, by the id that it has or by the one under which it was sent. */
export const paymentOf = <Payment extends { id?: string }>(
  { id: documentId, pagamentos = [] }: Paid<Payment>,
  id = "",
): Payment | undefined =>
  pagamentos.find((payment) => payment.id === id) ??
  pagamentos.find((payment) => payment.id === idWithin(documentId, id));

/** The id under which a document keeps a new payment: the one that was sent, unless something was booked under it before. */
export function ownPaymentId(
  context: Context,
  source: "PEDIDO" | "TITULO",
  document: Paid<unknown>,
  id: string,
  personId = "",
): string {
  const isTaken =
    findMovement(context, source, id) ||
    context.records(ContasSchema).exists({ match: { origem: source, origemId: `${id}-1` } }) ||
    (personId &&
      (findAccount(context, personId)?.usages?.some(({ originId }) => originId === id) ||
        context.records(CartaCreditoSchema).exists({
          match: { "pessoa.id": personId },
          conditions: [{ fieldName: "historico[*].id", value: id }],
        })));
  return isTaken ? idWithin(document.id, id) : id;
}
