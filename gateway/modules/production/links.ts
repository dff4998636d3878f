/** Links from sales and batches to the production orders that made or used them, as an index. */
import { ProductionLinkSchema, type ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import type { Context } from "../../core/context.ts";

export const saleKey = (id: string | undefined): string => `venda:${id}`;
export const saleNumberKey = (number: string | number | undefined): string => `numero:${number}`;
/**
 * Trimmed and upper-cased, so that " ab12 " and "AB12" both give "lote:AB12"; a lookup must build
 * its key here too.
 */
export const batchKey = (batchNumber: string): string => `lote:${batchNumber.trim().toUpperCase()}`;

/**
 * A set, because two inputs may have used the same batch, which needs only one link.
 */
const keysOf = ({ saleOrderId, saleOrderNumber, demands = [], inputs = [] }: ProductionOrderJson): Set<string> =>
  new Set([
    ...(saleOrderId ? [saleKey(saleOrderId)] : []),
    ...(Number(saleOrderNumber) ? [saleNumberKey(saleOrderNumber)] : []),
    ...demands.flatMap((demand) => [saleKey(demand.saleOrderId), saleNumberKey(demand.saleOrderNumber)]),
    ...inputs.flatMap(({ consumedBatches = [] }) =>
      consumedBatches.map(({ batchNumber = "" }) => batchKey(batchNumber)),
    ),
  ]);

/** Updates the links from the order. */
export function storeLinks(context: Context, order: ProductionOrderJson): void {
  const links = context.records(ProductionLinkSchema);
  const wanted = keysOf(order);
  // `delete` tells whether the key was still wanted and takes it out, so a second link with the
  // same key is removed as well. With links a and b stored and b and c wanted, a goes, b stays and
  // c is left to create.
  for (const { id = "", key = "" } of links.list({ match: { orderId: order.id } }))
    if (!wanted.delete(key)) links.remove(id);
  for (const key of wanted) links.create({ key, orderId: order.id });
}

/**
 * Without keys there is no query and no order; an order that several keys lead to comes once.
 */
export const linkedOrderIds = (context: Context, keys: readonly string[]): string[] => [
  ...new Set(
    keys.length
      ? context
          .records(ProductionLinkSchema)
          .list({ match: { key: [...keys] } })
          .map(({ orderId = "" }) => orderId)
      : [],
  ),
];
