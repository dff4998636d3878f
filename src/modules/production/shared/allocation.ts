/** To whom goes what was made: page and gateway ask the same function. */
import type { AllocationJson, DemandJson, ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { toNumber } from "../../../core/format/numbers.ts";
import { round } from "../../../core/money/money.ts";

/** Quantities have decimals; what lies beyond these is noise of binary numbers. */
export const exactQuantity = (quantity: unknown): number => round(toNumber(quantity), 5);

/** What a sale still waits for. */
export const openQuantity = ({ quantity, fulfilledQuantity }: DemandJson): number =>
  Math.max(0, exactQuantity(toNumber(quantity) - toNumber(fulfilledQuantity)));

/** What is still to be made of an order; a lost piece counts as done. */
export const restOf = ({ plannedQuantity, producedQuantity, lostQuantity }: ProductionOrderJson): number =>
  Math.max(0, exactQuantity(toNumber(plannedQuantity) - toNumber(producedQuantity) - toNumber(lostQuantity)));

const moment = (date: string | undefined) => (date ? Date.parse(date) : Infinity);
/** Two missing dates are equal, and infinity minus infinity is no number. */
const compare = (a: number, b: number) => (a === b ? 0 : a - b);

/** What is due first, else what was ordered first. */
export const byUrgency = (a: Pick<DemandJson, "deliveryDate" | "orderDate">, b: typeof a): number =>
  compare(moment(a.deliveryDate), moment(b.deliveryDate)) || compare(moment(a.orderDate), moment(b.orderDate));

/** The sales that are due first get theirs; what remains goes into stock, as the last row. */
export function suggestAllocations(
  order: Pick<ProductionOrderJson, "demands">,
  quantity: unknown,
  prioritizeStock = false,
): AllocationJson[] {
  let rest = exactQuantity(quantity);
  if (rest <= 0) return [];
  const rows: AllocationJson[] = [];
  const waiting = prioritizeStock
    ? []
    : (order.demands ?? []).filter((demand) => demand && openQuantity(demand) > 0).sort(byUrgency);
  for (const demand of waiting) {
    if (rest <= 0) break;
    const { id: demandId, saleOrderNumber, customerName } = demand;
    const given = Math.min(openQuantity(demand), rest);
    rows.push({ demandId, saleOrderNumber, customerName, quantity: given });
    rest = exactQuantity(rest - given);
  }
  return rest > 0 ? [...rows, { demandId: "", quantity: rest }] : rows;
}
