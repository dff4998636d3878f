/** What production costs: planned while it is typed, and in the end what it came to. */
import type { ProductionCostJson } from "#schema/productioncost/productioncost_pb.js";
import type {
  ExtraCostJson,
  ProductionInputJson,
  ProductionOrderJson,
} from "#schema/productionorder/productionorder_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "../../../core/format/numbers.ts";
import { multiply, round, sum } from "../../../core/money/money.ts";

/** The quantity of an input that so many pieces need, its loss included. */
export const neededQuantity = ({ requiredQuantity, lossPercent }: ProductionInputJson, pieces: unknown): number =>
  round(toNumber(requiredQuantity) * (1 + toNumber(lossPercent) / 100) * toNumber(pieces), 6);

export const otherCosts = ({ extraCosts = [] }: ProductionOrderJson): number =>
  sum(extraCosts.map(({ value }) => toNumber(value)));

/** The cost of one piece, with as many decimals as stock keeps. */
export const perPiece = (total: number, pieces: unknown): number =>
  toNumber(pieces) > 0 ? round(total / toNumber(pieces), 6) : 0;

/** The order with what is planned: quantities of the inputs, and what all of it should cost. */
export function withPlan<Order extends ProductionOrderJson>(order: Order): Order {
  const inputs = (order.inputs ?? []).map((input) => {
    const totalQuantity = neededQuantity(input, order.plannedQuantity);
    // A finished order keeps the cost of what was consumed.
    return {
      ...input,
      totalQuantity,
      totalCost: order.finishDate ? input.totalCost : multiply(input.unitCost, totalQuantity),
    };
  });
  const extraCosts = order.extraCosts?.map((cost) =>
    cost.unitValue && !order.finishDate
      ? { ...cost, value: multiply(cost.unitValue, toNumber(order.plannedQuantity)) }
      : cost,
  );
  const otherCost = otherCosts({ extraCosts });
  const plannedTotalCost = order.finishDate
    ? order.plannedTotalCost
    : sum([...inputs.map(({ totalCost }) => totalCost), toNumber(order.laborCost), otherCost]);
  return {
    ...order,
    inputs,
    ...(extraCosts && { extraCosts }),
    otherCost,
    plannedTotalCost,
    plannedUnitCost: perPiece(toNumber(plannedTotalCost), order.plannedQuantity),
  };
}

/** A cost of the catalogue as an order takes it: the amount alone. */
export const extraCostOf = (
  { name, value, type }: ProductionCostJson,
  plannedQuantity: unknown,
  id: string,
): ExtraCostJson => ({
  id,
  description: name,
  value: type === "PER_UNIT" ? multiply(toNumber(value), toNumber(plannedQuantity)) : toNumber(value),
  ...(type === "PER_UNIT" && { unitValue: toNumber(value) }),
});

/** A cost without categories and tags is for all products. */
export function suits(
  { categoryIds = [], tagNames = [] }: ProductionCostJson,
  { categoriaId = "", tags = [] }: ProdutoJson,
): boolean {
  if (!categoryIds.length && !tagNames.length) return true;
  const own = new Set(tags.map(({ value = "" }) => value.toUpperCase()));
  return categoryIds.includes(categoriaId) || tagNames.some((name) => own.has(name.toUpperCase()));
}
