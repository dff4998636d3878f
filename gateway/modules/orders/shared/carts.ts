/** A cart of the online store sells nothing yet. Once it is paid, or its buyer pays at the counter, it becomes an order. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";

/** `adopt` runs while the cart is still open: what belongs to it, such as the charge that pays it, goes over to the order. */
type Convert = (context: Context, cartId: string, adopt?: (order: PedidoJson) => void) => PedidoJson;

let convert: Convert | undefined;
/** Filled by the rules of this area. */
export const convertCartsBy = (own: Convert): void => void (convert = own);

/** The cart's order: the same one, however often it is asked for. */
export const orderFromCart: Convert = (...given) => {
  if (!convert) throw new Error("The rules of carts are not loaded.");
  return convert(...given);
};
