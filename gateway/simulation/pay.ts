/** Payment pages that customers open by themselves. */
import type { CheckoutDataJson, CheckoutPaymentResponseJson } from "#schema/ecommerce/checkout_pb.js";
import { cents } from "./sales.ts";
import { ORG, type Customer, type Town } from "./town.ts";

/** Chooses Pix for a document, and presses the button twice. */
export async function codeOnPage(
  town: Town,
  customer: Customer,
  id: string,
  owed: number,
): Promise<{ id: string; asked: number }> {
  const page = `/public/checkout/${ORG}/${id}`;
  const { pedido } = await town.call<CheckoutDataJson>("stranger", "GET", page);
  const { valorTotal, valorNotas, valorAbatido, valorTotalPago } = pedido!;
  // All four amounts are whole cents before they are added: 10000 for the sale, 500 for notes,
  // 1000 taken off and 2000 paid leave 7500 to ask for.
  const asked = cents(valorTotal) + cents(valorNotas) - cents(valorAbatido) - cents(valorTotalPago);
  town.paper.ask(customer, "a payment page", asked, owed);
  const order = () =>
    town.call<CheckoutPaymentResponseJson>("stranger", "POST", `${page}/pix`, { formaPagamentoId: "pix" });
  // The second order goes out only when the first is answered, as the list is worked out from left
  // to right. Both have to name the same transaction, so that pressing twice leaves one debt with
  // one code.
  const [first, second] = [await order(), await order()];
  if (first.transactionId !== second.transactionId) throw new Error("There are two codes for one debt.");
  return { id: first.transactionId!, asked };
}

export const payCode = (town: Town, id: string) =>
  town.call("stranger", "POST", "/public/banco-pix", { id, action: "pay" });
