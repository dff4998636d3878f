/** The sales that a note names as its origin, and how they are stored with what the authority has decided. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { orders, settled, storeOrder } from "../../orders/shared/orders.ts";
import { withNoteChanges } from "../../orders/shared/notedSales.ts";

const ORDER = "pedido:";
export const orderOrigin = (id: string): string => `${ORDER}${id}`;
const isOrder = (origin: string): boolean => origin.startsWith(ORDER);

interface WithOrigins {
  origens?: string[];
}
export const ordersOf = ({ origens = [] }: WithOrigins): string[] =>
  origens.filter(isOrder).map((origin) => origin.slice(ORDER.length));
export const hasSales = ({ origens = [] }: WithOrigins): boolean => origens.some(isOrder);

/** The sales with something for a note. The others could not be cancelled without it; if there are only such, they tell why there is none. */
export function salesWith(sales: readonly PedidoJson[], has: (sale: PedidoJson) => unknown): PedidoJson[] {
  const some = sales.filter((sale) => has(sale));
  return some.length ? some : [...sales];
}

export const isOfSale = ({ origens = [] }: WithOrigins, id: string): boolean => origens.includes(orderOrigin(id));

/** Stores the authority's decision in a sale, even if other checks would refuse it today, such as for missing stock. */
export function storeTold(context: Context, changed: PedidoJson, before: PedidoJson): PedidoJson {
  try {
    return storeOrder(context, changed, before);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const next = withNoteChanges(settled(context, { ...changed, revisao: (before.revisao ?? 0) + 1 }), before);
    return orders(context).update(before.id!, next, { version: false });
  }
}
