/**
 * Where the goods of a sale are, line by line. Trucks, returns and production name the line of the sale; this is the one
 * place that adds them up, for client and gateway.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import type { ShipmentJson, ShipmentOrderJson } from "#schema/shipment/shipment_pb.js";

export interface Whereabouts {
  ordered: number;
  /** Given back by the customer. */
  returned: number;
  /** Loaded on trucks that have not left yet. */
  loaded: number;
  onRoad: number;
  /** Delivered by trucks. */
  delivered: number;
  /** Quantity produced so far, where goods are made for the sale. */
  made?: number;
  toLoad: number;
  toLeave: number;
  toReturn: number;
  /** The line can't have fewer pieces, since these have left the house. */
  least: number;
}

interface GoodsEntries {
  trucks: readonly (ShipmentJson | null | undefined)[];
  production?: readonly ProductionOrderJson[];
  /** Returned quantity by the line's id; by default what the lines themselves say. */
  returned?: (lineId: string) => number;
}

const numberOf = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0);
export const rounded = (quantity: number): number => Math.floor(quantity * 100_000 + 0.5) / 100_000;
const atLeastNone = (quantity: number): number => Math.max(0, rounded(quantity));

/** The sale whose goods these are: a truck that had left before a merge names the order of its papers. */
export const saleOnTruck = ({ mergedInto, orderId = "" }: ShipmentOrderJson): string => mergedInto || orderId;

export const hasLeft = ({ dispatchStatus }: ShipmentJson): boolean =>
  dispatchStatus === "IN_TRANSIT" || dispatchStatus === "COMPLETED";

type Place = "loaded" | "onRoad" | "delivered";

/** Nothing for what came back. Whoever failed to deliver still has the goods on his truck. */
function placeOf(truck: ShipmentJson, { deliveryStatus }: ShipmentOrderJson): Place | undefined {
  if (deliveryStatus === "RETURNED") return undefined;
  if (deliveryStatus === "DELIVERED") return "delivered";
  return hasLeft(truck) ? "onRoad" : "loaded";
}

/** `exceptTruck` is being loaded or is about to leave: its own goods don't stand in its way. */
export function whereaboutsOf(
  { id: orderId = "", produtos = [] }: PedidoJson,
  { trucks, production = [], returned }: GoodsEntries,
  exceptTruck = "",
): (lineId?: string) => Whereabouts {
  const places: Record<Place | "made", Map<string, number>> = {
    loaded: new Map(),
    onRoad: new Map(),
    delivered: new Map(),
    made: new Map(),
  };
  const add = (place: Place | "made", lineId = "", quantity: number) =>
    places[place].set(lineId, (places[place].get(lineId) ?? 0) + quantity);

  for (const truck of trucks) {
    if (!truck || truck.status === "CANCELLED" || (exceptTruck && truck.id === exceptTruck)) continue;
    for (const one of truck.orders ?? []) {
      const place = saleOnTruck(one) === orderId ? placeOf(truck, one) : undefined;
      if (place) for (const { orderItemId, quantity } of one.items ?? []) add(place, orderItemId, numberOf(quantity));
    }
  }
  for (const { status, demands = [] } of production) {
    for (const { saleOrderId, saleOrderItemId, quantity, fulfilledQuantity } of status === "CANCELLED" ? [] : demands)
      if (saleOrderId === orderId && numberOf(fulfilledQuantity))
        add("made", saleOrderItemId, Math.min(numberOf(fulfilledQuantity), numberOf(quantity)));
  }

  const lines = new Map(produtos.map((line) => [line.id, line]));
  return (lineId = "") => {
    const line = lines.get(lineId);
    const ordered = numberOf(line?.quantidade);
    const back = returned ? returned(lineId) : numberOf(line?.quantidadeDevolvida);
    const [loaded = 0, onRoad = 0, delivered = 0, made] = (["loaded", "onRoad", "delivered", "made"] as const).map(
      (place) => places[place].get(lineId),
    );
    const away = onRoad + delivered;
    const kept = ordered - back;
    const ready = Math.min(kept, made ?? Infinity);
    return {
      ordered,
      returned: back,
      loaded,
      onRoad,
      delivered,
      ...(made !== undefined && { made }),
      toLoad: atLeastNone(ready - away - loaded),
      toLeave: atLeastNone(ready - away),
      toReturn: atLeastNone(kept - onRoad),
      least: rounded(away),
    };
  };
}
