/*
 * Turns production orders into display rows for one sale: demands of other sales are dropped, each
 * remaining demand is paired with its order, and the pairs are sorted and formatted.
 */
import { formatDatetime } from "@/core/format/dates";
import { toNumber } from "@/core/format/numbers";
import type { ProductionOrder } from "./shared/ProductionOrderService";
import { amount } from "./words";

/** What production does for one sale, a row for each demand. */
export function saleRows(
  orders: readonly ProductionOrder[],
  saleOrderId: string,
  statusLabel: (status: string | undefined) => string,
) {
  // The sort is stable, so several demands of one order keep their sequence.
  return orders
    .flatMap((order) =>
      (order.demands ?? [])
        .filter((demand) => demand?.saleOrderId === saleOrderId)
        .map((demand) => ({ order, demand })),
    )
    .toSorted((a, b) => toNumber(a.order.number) - toNumber(b.order.number))
    .map(({ order, demand }) => {
      // Converted once, for the subtraction below too: 5 asked and 7 made gives a falta of 0, not
      // -2.
      const [quantity, made] = [toNumber(demand.quantity), toNumber(demand.fulfilledQuantity)];
      return {
        id: demand.id,
        ordem: order.number,
        situacao: statusLabel(order.status),
        produto: order.productName,
        demandado: amount(quantity),
        produzido: amount(made),
        falta: amount(Math.max(0, quantity - made)),
        previsao: order.expectedDate ? formatDatetime(order.expectedDate, "DD/MM/YYYY") : "",
      };
    });
}
