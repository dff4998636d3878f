/** What has left the house with a truck, for those who wait to send it. */
import { itemKey, shippedElsewhere } from "../../../../src/modules/logistics/shared/quantities.ts";
import type { Context } from "../../../core/context.ts";
import { shipmentsOf } from "../shipments.ts";

/** How much of an order's item is on the road or was delivered; what came back does not count. */
export function shippedItems(
  context: Context,
  ordersIds: readonly string[],
): (orderId?: string, orderItemId?: string) => number {
  const left = shipmentsOf(context, ordersIds).filter(
    ({ dispatchStatus }) => dispatchStatus === "IN_TRANSIT" || dispatchStatus === "COMPLETED",
  );
  const shipped = shippedElsewhere(left);
  return (orderId, orderItemId) => shipped.get(itemKey(orderId, orderItemId)) ?? 0;
}
