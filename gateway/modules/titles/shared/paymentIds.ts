/**
 * Ids of payments. Callers choose them, and an outside program may use the same one in several documents. But money, titles and credit are booked
 * by payment id, so that it has to be unique.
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

/** Finds the document's payment by its id, or by the id with which it was sent. */
export const paymentOf = <Payment extends { id?: string }>(
  { id: documentId, pagamentos = [] }: Paid<Payment>,
  id = "",
): Payment | undefined =>
  pagamentos.find((payment) => payment.id === id) ??
  pagamentos.find((payment) => payment.id === idWithin(documentId, id));

/** The id for a new payment: the one that was sent, unless it is in use already. */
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
