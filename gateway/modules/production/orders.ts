/** Reads, creates and stores production orders for all rules. */
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { ProductionCostSchema } from "#schema/productioncost/productioncost_pb.js";
import {
  ProductionOrderSchema,
  type ProductionInputJson,
  type ProductionOrderJson,
} from "#schema/productionorder/productionorder_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { extraCostOf, suits, withPlan } from "../../../src/modules/production/shared/costs.ts";
import { isOpen, PENDING } from "../../../src/modules/production/shared/orderFields.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { localDay } from "../../core/zone.ts";
import { storeLinks } from "./links.ts";
import { costOf, estimate, inputsFor, madeProduct } from "./shared/recipe.ts";
import { ownCode } from "../products/shared/find.ts";
import { stockLimits } from "../products/shared/stockLimits.ts";
import { settled, usableStock } from "../stock/shared/batches.ts";
import { refuseKit } from "../stock/shared/kits.ts";

export const productionOrders = (context: Context) => context.records(ProductionOrderSchema);

export const orderLabel = ({ number }: ProductionOrderJson): string => `Ordem de produção ${number}`;

/** An order is late from the day after the expected one. */
const isLate = (order: ProductionOrderJson): boolean =>
  Boolean(order.expectedDate) && isOpen(order) && Date.parse(order.expectedDate!) < localDay(Date.now()).start;

/** Adds values that depend on today and on the stock, which are never stored. */
export function shownOrder(context: Context, order: ProductionOrderJson): ProductionOrderJson {
  const products = context.records(ProdutoSchema);
  const limitsOf = stockLimits(context);
  const place = isOpen(order)
    ? context.records(EstoqueSchema).first({ match: { nome: order.inputStockName } })
    : undefined;
  const inputs = isOpen(order)
    ? order.inputs?.map((input) => {
        const product = products.find(input.productId!);
        return product
          ? {
              ...input,
              availableStock: usableStock(context, product, place?.id),
              minStock: limitsOf(product).minimum,
            }
          : input;
      })
    : order.inputs;
  return { ...order, inputs, isLate: isLate(order) };
}

function demandOpenOrder(order: ProductionOrderJson): void {
  if (!isOpen(order))
    throw new Refusal(
      409,
      "ORDER_STATE",
      `${orderLabel(order)} já foi ${order.status === "CANCELLED" ? "cancelada" : "finalizada"}.`,
    );
}

/** Days that are typed into an order after its pieces were reported belong to their batch too. */
function tellBatch(context: Context, before: ProductionOrderJson, order: ProductionOrderJson): void {
  const days = {
    ...(order.batchExpirationDate !== before.batchExpirationDate && { expirationDate: order.batchExpirationDate }),
    ...(order.batchManufactureDate !== before.batchManufactureDate && {
      manufacturingDate: order.batchManufactureDate,
    }),
  };
  const batch = order.batchId ? context.records(BatchSchema).find(order.batchId) : undefined;
  if (batch && Object.keys(days).length) context.records(BatchSchema).update(batch.id!, settled({ ...batch, ...days }));
}

/** Changes an open order; if the change returns the same object, nothing is stored. */
export function changeProductionOrder(
  context: Context,
  id: string | undefined,
  change: (order: ProductionOrderJson) => ProductionOrderJson,
  { anyState = false, version = true } = {},
): ProductionOrderJson {
  return context.transaction(() => {
    const order = productionOrders(context).get(id ?? "");
    if (!anyState) demandOpenOrder(order);
    const next = change(order);
    if (next === order) return order;
    tellBatch(context, order, next);
    return storeProductionOrder(context, next, { version });
  });
}

export function storeProductionOrder(
  context: Context,
  order: ProductionOrderJson,
  { version = true } = {},
): ProductionOrderJson {
  const stored = productionOrders(context).update(order.id!, withPlan(order), { version });
  storeLinks(context, stored);
  return stored;
}

/** Prepares inputs for storing: name, unit and cost come from the product, and consumed quantities only from entries. */
export function settledInputs(
  context: Context,
  inputs: readonly ProductionInputJson[],
  product: ProdutoJson,
  stored: readonly ProductionInputJson[] = [],
): ProductionInputJson[] {
  const products = context.records(ProdutoSchema);
  const settled = inputs.map((input): ProductionInputJson => {
    const { productId = "" } = input;
    const same = stored.find((row) => row.id === input.id);
    // If another product replaces an input that was used already, the used quantity keeps a row of its own.
    const isOther = Boolean(same?.consumedQuantity) && same!.productId !== productId;
    const known = isOther ? undefined : same;
    const id = (!isOther && input.id) || newId();
    const part = products.find(productId);
    if (!part && !known) throw invalid(`O insumo ${input.productName ?? ""} não está no cadastro.`, "inputs");
    if (productId === product.id) throw invalid(`${product.nome} não pode ser insumo dele mesmo.`, "inputs");
    if (!known) refuseKit(part, "inputs");
    return {
      ...input,
      id,
      ...(part && { productName: part.nome, productCode: ownCode(part), unit: part.un }),
      unitCost: known?.consumedQuantity ? known.unitCost : part ? costOf(context, part) : known?.unitCost,
      consumedQuantity: known?.consumedQuantity ?? 0,
      consumedCost: known?.consumedCost ?? 0,
      consumedBatches: known?.consumedBatches ?? [],
      consumedSerials: known?.consumedSerials ?? [],
    };
  });
  // Keep removed inputs that were used already.
  const kept = stored.filter((row) => row.consumedQuantity && !settled.some(({ id }) => id === row.id));
  return [...settled, ...kept.map((row) => ({ ...row, requiredQuantity: 0 }))];
}

export const productFields = (product: ProdutoJson): ProductionOrderJson => ({
  productId: product.id,
  productName: product.nome,
  productUnit: product.un,
  productCode: ownCode(product),
});

/** Standard costs that are added to each order for this product. */
export const standardCosts = (context: Context, product: ProdutoJson, plannedQuantity = 0) =>
  context
    .records(ProductionCostSchema)
    .list({ match: { active: true, applyByDefault: true } })
    .filter((cost) => suits(cost, product))
    .map((cost) => extraCostOf(cost, plannedQuantity, newId()));

/** Creates an order that is not started yet. Without inputs it gets those of the recipe. */
export function createProductionOrder(context: Context, order: ProductionOrderJson): ProductionOrderJson {
  const { user } = context.caller;
  const product = madeProduct(context, order.productId, { withInputs: Boolean(order.inputs?.length) });
  if (!(Number(order.plannedQuantity) > 0))
    throw invalid(`Informe quanto será produzido de ${product.nome}.`, "plannedQuantity");
  // Read the recipe in any case, which refuses one that contains itself.
  const { inputs: recipe } = estimate(context, product, { explode: order.explodeSubAssemblies });
  const inputs = order.inputs?.length ? order.inputs : inputsFor(product, recipe);
  return context.transaction(() => {
    const records = productionOrders(context);
    const created = records.create(
      withPlan({
        inputStockName: "PADRAO",
        outputStockName: "PADRAO",
        ...order,
        ...productFields(product),
        id: undefined,
        number: String(records.nextNumber("number")),
        status: PENDING,
        inputs: settledInputs(context, inputs, product),
        demands: [],
        entries: [],
        // Quantities and costs come only from entries.
        producedQuantity: 0,
        lostQuantity: 0,
        lossPercentage: 0,
        inputCost: 0,
        totalCost: 0,
        unitCost: 0,
        userId: user?.id,
        userName: user?.name ?? "Sistema",
      }),
    );
    storeLinks(context, created);
    return created;
  });
}
