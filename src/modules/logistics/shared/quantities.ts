/** How much of an order's goods may still be loaded. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";

export const itemKey = (orderId = "", orderItemId = ""): string => `${orderId}|${orderItemId}`;

const numberOf = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0);
export const rounded = (quantity: number): number => Math.floor(quantity * 100_000 + 0.5) / 100_000;

function sums(entries: Iterable<[key: string, quantity: number]>): Map<string, number> {
  const found = new Map<string, number>();
  for (const [key, quantity] of entries) found.set(key, (found.get(key) ?? 0) + quantity);
  return found;
}

/** What other shipments hold, by item. Goods that came back may leave again. */
export const shippedElsewhere = (
  shipments: readonly (ShipmentJson | null | undefined)[],
  ownId?: string,
): Map<string, number> =>
  sums(
    shipments.flatMap((shipment) =>
      !shipment || shipment.status === "CANCELLED" || (ownId && shipment.id === ownId)
        ? []
        : (shipment.orders ?? [])
            .filter(({ deliveryStatus }) => deliveryStatus !== "RETURNED")
            .flatMap(({ orderId, items = [] }) =>
              items.map(({ orderItemId, quantity }): [string, number] => [
                itemKey(orderId, orderItemId),
                numberOf(quantity),
              ]),
            ),
    ),
  );

/** What was made for each item; one for which nothing is finished is not among them. */
const produced = (orders: readonly ProductionOrderJson[]): Map<string, number> =>
  sums(
    orders.flatMap(({ status, demands = [] }) =>
      status === "CANCELLED"
        ? []
        : demands
            .filter(({ fulfilledQuantity }) => numberOf(fulfilledQuantity))
            .map(({ saleOrderId, saleOrderItemId, quantity, fulfilledQuantity }): [string, number] => [
              itemKey(saleOrderId, saleOrderItemId),
              Math.min(numberOf(fulfilledQuantity), numberOf(quantity)),
            ]),
    ),
  );

export interface LoadRow {
  /** Tells the rows apart. */
  id: string;
  orderId: string;
  orderNumber: number;
  orderItemId: string;
  nome: string;
  un: string;
  pedida: number;
  expedida: number;
  disponivel: number;
  temProducao: boolean;
  quantity: number;
}

/** One row for each item of the picked orders, in their order. */
export function loadRows(
  orders: readonly PedidoJson[],
  shipments: readonly ShipmentJson[],
  productionOrders: readonly ProductionOrderJson[],
  ownId?: string,
): LoadRow[] {
  const shipped = shippedElsewhere(shipments, ownId);
  const made = produced(productionOrders);
  return orders.flatMap(({ id: orderId = "", numero: orderNumber = 0, produtos = [] }) =>
    produtos.map(({ id: orderItemId = "", nome = "", un = "", quantidade }) => {
      const key = itemKey(orderId, orderItemId);
      const pedida = numberOf(quantidade);
      const expedida = shipped.get(key) ?? 0;
      const temProducao = made.has(key);
      const left = temProducao ? Math.min(pedida - expedida, made.get(key)! - expedida) : pedida - expedida;
      const disponivel = Math.max(0, rounded(left));
      return {
        id: key,
        orderId,
        orderNumber,
        orderItemId,
        nome,
        un,
        pedida,
        expedida,
        disponivel,
        temProducao,
        quantity: disponivel,
      };
    }),
  );
}
