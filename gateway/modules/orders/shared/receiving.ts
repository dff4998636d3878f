/** Records online payments, such as a Pix confirmed by the bank, in the same way as those of a till. */
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";

interface Receiving {
  receive: (context: Context, order: PedidoJson, payments: readonly PedidoPagamentoJson[]) => PedidoJson;
  /** `on`: when the money went back, if a bank's statement tells it later. */
  giveBack: (
    context: Context,
    order: PedidoJson,
    payment: PedidoPagamentoJson,
    reason: string,
    on?: string,
  ) => PedidoJson;
  /** Requires approval to refund money that is not booked in the sale yet. */
  demandRefundOf: (context: Context, order: PedidoJson, refunds: readonly PedidoPagamentoJson[]) => void;
  /** Keeps the price to which the user agrees by charging it. */
  agreeByCharge: (context: Context, order: PedidoJson) => void;
}

let rules: Receiving | undefined;
/** Sets the functions, which are in the rules of payments. */
export const receiveBy = (own: Receiving): void => void (rules = own);

const known = (): Receiving => {
  if (!rules) throw new Error("The rules of payments are not loaded.");
  return rules;
};
export const receivePayments: Receiving["receive"] = (...given) => known().receive(...given);
export const demandRefundOf: Receiving["demandRefundOf"] = (...given) => known().demandRefundOf(...given);
export const giveBackPayment: Receiving["giveBack"] = (...given) => known().giveBack(...given);
export const agreeByCharge: Receiving["agreeByCharge"] = (...given) => known().agreeByCharge(...given);
