import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { publicAddress } from "../../../core/pages.ts";
import { withConnection } from "../../pos/shared/connection.ts";

export const checkoutAddress = (context: Context, id = ""): string => publicAddress(`/checkout/${context.orgId}/${id}`);

/** Path of a document's payment page; empty if the company offers no online payment. */
export function checkoutPage(context: Context, { id, transactionsOnline }: PedidoJson): string {
  const chosen = transactionsOnline?.paymentMethods?.map(({ paymentMethodId }) => paymentMethodId) ?? [];
  const isOffered = context
    .records(PaymentMethodSchema)
    .list({ match: { disponivelCheckout: true } })
    .some((method) => (!chosen.length || chosen.includes(method.id)) && withConnection(context, method));
  return isOffered ? checkoutAddress(context, id) : "";
}
