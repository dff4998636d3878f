/** Converts carts of the online store into orders: when they are paid, or when the buyer pays at the counter. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";

/** `adopt` runs while the cart is still open, and moves to the order what belongs to it, such as its charge. */
type Convert = (context: Context, cartId: string, adopt?: (order: PedidoJson) => void) => PedidoJson;

let convert: Convert | undefined;
/** Sets the function, which is in this area's rules. */
export const convertCartsBy = (own: Convert): void => void (convert = own);

/** The cart's order; further calls return the same one. */
export const orderFromCart: Convert = (...given) => {
  if (!convert) throw new Error("The rules of carts are not loaded.");
  return convert(...given);
};
