/** What is being made for sales, so that shipments load only finished pieces. */
import { ProductionOrderSchema, type ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import type { Context } from "../../../core/context.ts";
import { linkedOrderIds, saleKey } from "../links.ts";

export function productionFor(context: Context, saleIds: readonly string[]): ProductionOrderJson[] {
  const ids = linkedOrderIds(context, saleIds.map(saleKey));
  return ids.length ? context.records(ProductionOrderSchema).list({ ids }) : [];
}
