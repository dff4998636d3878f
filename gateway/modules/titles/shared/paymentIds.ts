/**
 * Ids of payments. Callers choose them, and an outside program may use the same one in several documents. But money, titles and credit are booked
 * by payment id, so that it has to be unique.
 */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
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

type Source = "PEDIDO" | "TITULO";

/** Whether money, a title or credit of the person was booked by this id: another payment with it would count as done. */
function isBooked(context: Context, source: Source, id: string, personId = ""): boolean {
  const letters = context.records(CartaCreditoSchema);
  const match = { "pessoa.id": personId };
  return Boolean(
    findMovement(context, source, id) ||
    context.records(ContasSchema).exists({ match: { origem: source, origemId: `${id}-1` } }) ||
    (personId &&
      (findAccount(context, personId)?.usages?.some(({ originId }) => originId === id) ||
        // Most have none, and what lies within them takes longer to ask for.
        (letters.exists({ match }) &&
          letters.exists({ match, conditions: [{ fieldName: "historico[*].id", value: id }] })))),
  );
}

export function demandUnbooked(context: Context, source: Source, id: string, personId?: string): void {
  if (isBooked(context, source, id, personId))
    throw invalid("Um pagamento com este identificador já foi lançado em outro documento.", "id");
}

/** Words and UUIDs. Any other could look like what is made of an id, such as the key of a payment's change. */
const plain = /^(\w+|[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12})$/i;

/**
 * The id for a new payment: the one that was sent, unless it is in use already. What is planned is booked later: it gets one
 * that no other document has by then.
 */
export function ownPaymentId(
  context: Context,
  source: Source,
  document: Paid<unknown>,
  id: string,
  { personId, isPlanned, isFromPage }: { personId?: string; isPlanned?: boolean; isFromPage?: boolean } = {},
): string {
  if (!isPlanned && (!isFromPage || plain.test(id)) && !isBooked(context, source, id, personId)) return id;
  const own = idWithin(document.id, id);
  demandUnbooked(context, source, own, personId);
  return own;
}
