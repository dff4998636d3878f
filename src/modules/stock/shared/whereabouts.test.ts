import { expect, it } from "vitest";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import type { ShipmentJson, ShipmentOrderJson } from "#schema/shipment/shipment_pb.js";
import { whereaboutsOf } from "./whereabouts";

const truck = (
  quantity: number,
  deliveryStatus: ShipmentOrderJson["deliveryStatus"],
  more: ShipmentJson & { order?: ShipmentOrderJson } = {},
): ShipmentJson => ({
  dispatchStatus: deliveryStatus === "PENDING" ? undefined : "IN_TRANSIT",
  orders: [{ orderId: "a", deliveryStatus, items: [{ orderItemId: "1", quantity }], ...more.order }],
  ...more,
});
const made = (fulfilledQuantity: number, quantity = 10, status?: "CANCELLED"): ProductionOrderJson => ({
  status,
  demands: [{ saleOrderId: "a", saleOrderItemId: "1", quantity, fulfilledQuantity }],
});

it.each<[string, number, ShipmentJson[], ProductionOrderJson[], number, number[]]>([
  ["nothing has moved", 10, [], [], 0, [10, 10, 10, 0]],
  ["4 on other trucks, 5 made", 10, [truck(4, "PENDING")], [made(5)], 0, [1, 5, 10, 0]],
  ["more on other trucks than was ordered", 10, [truck(12, "PENDING")], [], 0, [0, 10, 10, 0]],
  ["more made than was asked", 10, [], [made(9, 6)], 0, [6, 6, 10, 0]],
  ["nothing finished yet, or cancelled", 10, [], [made(0), made(4, 4, "CANCELLED")], 0, [10, 10, 10, 0]],
  ["on the road", 5, [truck(3, "OUT_FOR_DELIVERY")], [], 0, [2, 2, 2, 3]],
  ["not delivered, and still on the truck", 4, [truck(4, "DELIVERY_FAILED")], [], 0, [0, 0, 0, 4]],
  ["delivered, and some given back", 5, [truck(5, "DELIVERED")], [], 2, [0, 0, 3, 5]],
  ["given back before it left", 5, [truck(3, "DELIVERED")], [], 1, [1, 1, 4, 3]],
  ["back in the house", 5, [truck(3, "RETURNED"), truck(2, "PENDING", { status: "CANCELLED" })], [], 0, [5, 5, 5, 0]],
  ["on the truck that is asked about", 5, [truck(3, "PENDING", { id: "own" })], [], 0, [5, 5, 5, 0]],
  ["gone on in another order", 5, [truck(3, "OUT_FOR_DELIVERY", { order: { mergedInto: "b" } })], [], 0, [5, 5, 5, 0]],
  [
    "come from another order",
    5,
    [truck(3, "DELIVERED", { order: { orderId: "b", mergedInto: "a" } })],
    [],
    0,
    [2, 2, 5, 3],
  ],
  ["thirds", 1, [truck(1 / 3, "PENDING"), truck(1 / 3, "PENDING")], [], 0, [0.33333, 1, 1, 0]],
])("%s", (_name, quantidade, trucks, production, returned, expected) => {
  const order = { id: "a", produtos: [{ id: "1", quantidade, quantidadeDevolvida: returned }] };
  const { toLoad, toLeave, toReturn, least } = whereaboutsOf(order, { trucks, production }, "own")("1");
  expect([toLoad, toLeave, toReturn, least]).toEqual(expected);
});
