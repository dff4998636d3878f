/** What has left the house with a truck, for those who wait to send it. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { itemKey, loadRows, shippedElsewhere } from "../../../../src/modules/logistics/shared/quantities.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { productionFor } from "../../production/shared/madeFor.ts";
import { shipments, shipmentsOf } from "../shipments.ts";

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

const waiting: FilterConditionJson[] = [
  { fieldName: "situacao", operator: "IN", value: "PENDENTE,FECHADO" },
  { fieldName: "dataHoraEntrega", operator: "NULL" },
];

/** What an order has to be to go onto this shipment: it waits, and other trucks have left something of it. */
export function loadableFor(context: Context, shipmentId: string): FilterConditionJson[] {
  const underWay = shipments(context).list({
    conditions: [{ fieldName: "dispatchStatus", operator: "IN", value: "COMPLETED,CANCELLED", not: true }],
  });
  const ids = [
    ...new Set(
      underWay
        .filter(({ id }) => id !== shipmentId)
        .flatMap(({ orders: loaded = [] }) => loaded.map(({ orderId = "" }) => orderId)),
    ),
  ];
  if (!ids.length) return waiting;
  const found = orders(context).list({ ids, conditions: waiting });
  const rows = loadRows(found, shipmentsOf(context, ids), productionFor(context, ids), shipmentId);
  const free = new Set(rows.filter(({ disponivel }) => disponivel > 0).map(({ orderId }) => orderId));
  const taken = found.flatMap(({ id = "" }) => (free.has(id) ? [] : [id]));
  return taken.length ? [...waiting, { fieldName: "id", operator: "IN", value: taken.join(","), not: true }] : waiting;
}
