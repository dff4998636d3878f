/**
 * What was made of goods whose purchase was put right afterwards: with a price that was typed ten times too high, or that only the supplier's note
 * told, its pieces would keep a wrong cost until the last one is sold.
 */
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { perPiece } from "../../../src/modules/production/shared/costs.ts";
import { FINISHED } from "../../../src/modules/production/shared/orderFields.ts";
import type { Context } from "../../core/context.ts";
import { followCosts, movementOf } from "../stock/shared/moveStock.ts";
import { documentOf, recostGoods, withFigures } from "./entries.ts";
import { productionOrders, storeProductionOrder } from "./orders.ts";

/** Prices differ a little from purchase to purchase. What was made keeps the cost that people have seen, unless that was quite wrong. */
const isWrong = (before: number, now: number): boolean => Math.abs(now - before) > Math.max(before, now) / 2;

/** Works out anew what an input has cost in an order. `costs`: of one piece, by movement. */
function recost(context: Context, orderId: string, productId: string, costs: ReadonlyMap<string, number>): void {
  const order = productionOrders(context).find(orderId);
  if (!order) return;
  const { inputs = [], entries = [] } = order;
  const usedIn = (entryId = "", inputId = ""): MovimentoEstoqueJson =>
    movementOf(context, documentOf(order), `${entryId}/${inputId}`) ?? {};
  const next = inputs.map((input) => {
    if (input.productId !== productId || !input.consumedQuantity) return input;
    const consumedCost = entries.reduce((total, entry) => {
      const { id = "", quantidade = 0 } = usedIn(entry.id, input.id);
      return round(total + (costs.get(id) ?? 0) * quantidade, 6);
    }, 0);
    if (!consumedCost || !isWrong(input.consumedCost ?? 0, consumedCost)) return input;
    return { ...input, consumedCost, unitCost: perPiece(consumedCost, input.consumedQuantity) };
  });
  if (next.every((input, index) => input === inputs[index])) return;
  const costIn = (entryId = "") =>
    next.reduce((total, { id, unitCost = 0 }) => total + (usedIn(entryId, id).quantidade ?? 0) * unitCost, 0);
  const changed = withFigures({
    ...order,
    inputs: next,
    entries: entries.map((entry) => ({ ...entry, inputCost: round(costIn(entry.id)) })),
  });
  storeProductionOrder(context, changed, { version: false });
  if (order.status === FINISHED) recostGoods(context, changed);
}

followCosts((context, productId, used) => {
  const costs = new Map(used.map(([{ id = "" }, cost]) => [id, cost]));
  for (const id of new Set(used.map(([{ origemId = "" }]) => origemId))) recost(context, id, productId, costs);
});
