/** Reports produced pieces: inputs leave stock, the product enters it, and waiting sales are served, in one transaction. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import {
  ProductionOrderSchema,
  type AllocationJson,
  type ProductionEntryJson,
  type ProductionInputJson,
  type ProductionOrderJson,
  type UsedUnitsJson,
} from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema, type ProdutoJson, type SerialInfoJson } from "#schema/produto/produto_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { multiply, round, sum } from "../../../src/core/money/money.ts";
import { exactQuantity, openQuantity, suggestAllocations } from "../../../src/modules/production/shared/allocation.ts";
import { neededQuantity, otherCosts, perPiece } from "../../../src/modules/production/shared/costs.ts";
import { FINISHED, IN_PROGRESS } from "../../../src/modules/production/shared/orderFields.ts";
import { isCounted } from "../../../src/modules/products/shared/counted.ts";
import { hasVariations } from "../../../src/modules/products/shared/variations.ts";
import { isStandard } from "../../../src/modules/stock/shared/locations.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { foundEarlier, keepCounted } from "../stock/shared/countedBefore.ts";
import { movementOf, moveStock, recostStock, reverseStock, type StockDocument } from "../stock/shared/moveStock.ts";
import { returnEntered } from "../stock/shared/returnEntered.ts";
import { demandNotSent, followSale, moveSales, stillWanted } from "./demands.ts";
import { changeProductionOrder, orderLabel, productionOrders } from "./orders.ts";
import { demandNotMade } from "./madeBefore.ts";
import { takeNotedGoods, takeSentMaterial } from "./outsideWork.ts";
import { costOf, locationNamed } from "./shared/recipe.ts";

export const documentOf = (order: ProductionOrderJson): StockDocument => ({
  origem: "PRODUCAO",
  origemId: order.id!,
  origemNumero: String(order.number),
  referencia: orderLabel(order),
});

/** Serial numbers chosen for the inputs; rows with the same product share them. */
type NamedUnits = ReadonlyMap<string, Required<SerialInfoJson>>;
const namedUnits = (used: readonly UsedUnitsJson[] = []): NamedUnits =>
  new Map(
    used.map(({ productId = "", serial: { ids = [], serialNumbers = [] } = {} }) => [
      productId,
      { ids: [...ids], serialNumbers: [...serialNumbers] },
    ]),
  );

function takeUnits(units: NamedUnits, productId: string, quantity: number): SerialInfoJson | undefined {
  const named = units.get(productId);
  return named && { ids: named.ids.splice(0, quantity), serialNumbers: named.serialNumbers.splice(0, quantity) };
}

interface Made {
  goodQuantity: number;
  lostQuantity: number;
  prioritizeStock?: boolean;
  notes?: string;
  allocations?: readonly AllocationJson[];
  serial?: SerialInfoJson;
  usedUnits?: readonly UsedUnitsJson[];
  countedBefore?: boolean;
  materialSent?: boolean;
  sameGoods?: boolean;
}

interface Source {
  estoqueId: string;
  units: NamedUnits;
}

/** Who makes something at once is asked for no place: an input that the usual one lacks is taken from where it lies. */
function placeOf(
  { estoques = {} }: ProdutoJson,
  quantity: number,
  { inputStockName = "" }: ProductionOrderJson,
  usual: string,
) {
  const hasEnough = (id: string) => (estoques[id]?.quantidade ?? 0) >= quantity;
  if (hasEnough(usual) || (inputStockName && !isStandard({ nome: inputStockName.toUpperCase() }))) return usual;
  return Object.keys(estoques).find(hasEnough) ?? usual;
}

/** Takes the input for so many pieces out of stock; answers its row with the consumed quantity and cost. */
function consume(
  context: Context,
  order: ProductionOrderJson,
  input: ProductionInputJson,
  entryId: string,
  pieces: number,
  { estoqueId, units }: Source,
): ProductionInputJson {
  const quantity = neededQuantity(input, pieces);
  if (quantity <= 0) return input;
  const product = context.records(ProdutoSchema).find(input.productId!);
  if (!product) throw invalid(`${input.productName} não está mais no cadastro. Troque o insumo da ordem.`, "inputs");
  const unitCost = costOf(context, product);
  const [movement] = moveStock(context, documentOf(order), [
    {
      lineId: `${entryId}/${input.id}`,
      produtoId: product.id!,
      quantidade: -quantity,
      estoqueId: placeOf(product, quantity, order, estoqueId),
      serial: takeUnits(units, product.id!, quantity),
    },
  ]);
  const consumedBatches = [...(input.consumedBatches ?? [])];
  for (const { id: batchId, batchNumber, quantidade = 0 } of movement?.lotes ?? []) {
    const place = consumedBatches.findIndex((batch) => batch.batchId === batchId);
    if (place < 0) consumedBatches.push({ batchId, batchNumber, quantity: quantidade });
    else
      consumedBatches[place] = {
        ...consumedBatches[place],
        quantity: round(consumedBatches[place].quantity! + quantidade, 6),
      };
  }
  const consumedQuantity = round((input.consumedQuantity ?? 0) + quantity, 6);
  // Keep fractions of a cent: pieces reported one by one would add up to a wrong cost.
  const consumedCost = round((input.consumedCost ?? 0) + unitCost * quantity, 6);
  const consumedSerials = [...(input.consumedSerials ?? []), ...(movement?.serial?.serialNumbers ?? [])];
  return {
    ...input,
    consumedBatches,
    consumedSerials,
    consumedQuantity,
    consumedCost,
    unitCost: input.consumedQuantity ? perPiece(consumedCost, consumedQuantity) : unitCost,
  };
}

/** Assigns pieces to the chosen demands, else to those that are due first. */
function allocate(
  order: ProductionOrderJson,
  { goodQuantity, prioritizeStock, allocations = [] }: Made,
): AllocationJson[] {
  if (!allocations.length) return suggestAllocations(order, goodQuantity, prioritizeStock);
  const rows = allocations
    .filter(({ quantity }) => exactQuantity(quantity) > 0)
    .map(({ demandId = "", quantity }): AllocationJson => {
      if (!demandId) return { demandId, quantity: exactQuantity(quantity) };
      const demand = order.demands?.find(({ id }) => id === demandId);
      if (!demand)
        throw invalid(
          "Um dos pedidos não está mais ligado a esta ordem. Confira o destino da produção.",
          "allocations",
        );
      const { saleOrderNumber, customerName } = demand;
      if (exactQuantity(quantity) > openQuantity(demand)) {
        throw invalid(
          `O pedido ${saleOrderNumber} espera só por mais ${openQuantity(demand).toLocaleString("pt-BR")}. Confira o destino da produção.`,
          "allocations",
        );
      }
      return { demandId, saleOrderNumber, customerName, quantity: exactQuantity(quantity) };
    });
  if (new Set(rows.map(({ demandId }) => demandId)).size < rows.length)
    throw invalid("Um pedido aparece duas vezes no destino da produção.", "allocations");
  if (exactQuantity(rows.reduce((total, { quantity = 0 }) => total + quantity, 0)) !== goodQuantity) {
    throw invalid("O destino da produção não soma a quantidade boa.", "allocations");
  }
  return rows;
}

/** Costs besides the inputs, for the pieces made so far. */
function furtherCosts(order: ProductionOrderJson, pieces: number): number {
  const planned = order.plannedQuantity || pieces;
  const all = sum([order.laborCost, otherCosts(order)]);
  return order.status === FINISHED || pieces >= planned ? all : multiply(all, pieces / planned);
}

const costOfInputs = (inputs: ProductionOrderJson["inputs"] = []) =>
  round(inputs.reduce((total, { consumedCost = 0 }) => total + consumedCost, 0));

/** The order with its current cost and quantities. */
export function withFigures(order: ProductionOrderJson): ProductionOrderJson {
  const { producedQuantity: good = 0, lostQuantity: lost = 0, inputs = [] } = order;
  const pieces = exactQuantity(good + lost);
  const inputCost = costOfInputs(inputs);
  const totalCost = sum([inputCost, furtherCosts(order, pieces)]);
  return {
    ...order,
    inputCost,
    totalCost,
    unitCost: perPiece(totalCost, good),
    lossPercentage: pieces ? round((lost / pieces) * 100) : 0,
  };
}

/** The demands with the pieces assigned to each sale. */
const withAllocations = (demands: ProductionOrderJson["demands"], allocations: readonly AllocationJson[]) =>
  demands?.map((demand) => {
    const { quantity = 0 } = allocations.find(({ demandId }) => demandId === demand.id) ?? {};
    if (!quantity) return demand;
    return { ...demand, fulfilledQuantity: exactQuantity((demand.fulfilledQuantity ?? 0) + quantity) };
  });

/** Adds the good pieces of an entry to stock, at the order's cost so far. */
function storeGoods(
  context: Context,
  order: ProductionOrderJson,
  product: ProdutoJson,
  { id: lineId = "", goodQuantity = 0, createdAt }: ProductionEntryJson,
  serial?: SerialInfoJson,
): ProductionOrderJson {
  const batchCode = order.batchCode || (product.hasBatchControl ? `OP${order.number}` : "");
  const [movement] = moveStock(context, documentOf(order), [
    {
      lineId,
      produtoId: product.id!,
      quantidade: goodQuantity,
      estoqueId: locationNamed(context, order.outputStockName).id,
      custoUnitario: order.unitCost,
      serial,
      ...(product.hasBatchControl && {
        batch: {
          batchNumber: batchCode,
          manufacturingDate: order.batchManufactureDate ?? createdAt,
          expirationDate: order.batchExpirationDate,
        },
      }),
    },
  ]);
  return { ...order, batchCode, batchId: movement?.lotes?.[0]?.id ?? order.batchId };
}

/** How much of each material so many pieces take. */
function neededBy({ inputs = [] }: ProductionOrderJson, pieces: number): Map<string, number> {
  const needed = new Map<string, number>();
  for (const input of inputs)
    needed.set(input.productId!, round((needed.get(input.productId!) ?? 0) + neededQuantity(input, pieces), 6));
  return needed;
}

/** Adds an entry to the order. */
function withEntry(context: Context, order: ProductionOrderJson, made: Made): ProductionOrderJson {
  const [goodQuantity, lostQuantity] = [exactQuantity(made.goodQuantity), exactQuantity(made.lostQuantity)];
  const pieces = exactQuantity(goodQuantity + lostQuantity);
  if (goodQuantity < 0 || lostQuantity < 0 || pieces <= 0)
    throw invalid("Informe quanto foi produzido ou perdido.", "goodQuantity");
  const product = context.records(ProdutoSchema).find(order.productId!);
  if (!product) throw invalid(`${order.productName} não está mais no cadastro.`, "productId");
  const isCut = !Number.isInteger(goodQuantity) || !Number.isInteger(lostQuantity);
  if (isCut && isCounted(product))
    throw invalid(`${product.nome} é contado em ${product.un}. Informe uma quantidade inteira.`, "goodQuantity");
  if (hasVariations(product)) {
    const way =
      order.entries?.length || order.demands?.length
        ? "Cancele esta ordem, que fica no histórico, e crie outra para a variação produzida."
        : "Troque o produto da ordem pela variação produzida.";
    throw invalid(`${product.nome} ganhou variações depois desta ordem. ${way}`, "productId");
  }
  const { user } = context.caller;
  const entryId = newId();
  const now = new Date().toISOString();
  const allocations = allocate(order, { ...made, goodQuantity });
  const source: Source = {
    estoqueId: locationNamed(context, order.inputStockName).id!,
    units: namedUnits(made.usedUnits),
  };
  demandNotMade(context, order, goodQuantity, made.sameGoods);
  takeSentMaterial(context, neededBy(order, pieces), made.materialSent);
  takeNotedGoods(context, order, goodQuantity, made.sameGoods);
  const inputs = (order.inputs ?? []).map((input) => consume(context, order, input, entryId, pieces, source));
  const entry: ProductionEntryJson = {
    id: entryId,
    createdAt: now,
    goodQuantity,
    lostQuantity,
    notes: made.notes?.trim(),
    allocations,
    inputCost: round(costOfInputs(inputs) - costOfInputs(order.inputs)),
    userId: user?.id,
    userName: user?.name ?? "Sistema",
  };
  const next = withFigures({
    ...order,
    status: IN_PROGRESS,
    startDate: order.startDate ?? now,
    producedQuantity: exactQuantity((order.producedQuantity ?? 0) + goodQuantity),
    lostQuantity: exactQuantity((order.lostQuantity ?? 0) + lostQuantity),
    inputs,
    entries: [...(order.entries ?? []), entry],
    demands: withAllocations(order.demands, allocations),
  });
  return goodQuantity
    ? besideCounts(context, storeGoods(context, next, product, entry, made.serial), entry, made.countedBefore)
    : next;
}

/** Bread that was counted before its baker reports it is not in stock twice, nor is its flour used twice. He alone knows. */
function besideCounts(
  context: Context,
  order: ProductionOrderJson,
  entry: ProductionEntryJson,
  countedBefore?: boolean,
): ProductionOrderJson {
  const document = documentOf(order);
  const made = movementOf(context, document, entry.id!);
  const pieces = `${quantityText(entry.goodQuantity)} ${order.productUnit || "un"} de ${order.productName}`;
  const countId = made && foundEarlier(context, [made], `já contou estes ${pieces}?`, countedBefore);
  if (!countId) return order;
  const used = (order.inputs ?? []).flatMap(({ id }) => movementOf(context, document, `${entry.id}/${id}`) ?? []);
  keepCounted(context, countId, [made, ...used]);
  const entries = order.entries!.map((one) => (one.id === entry.id ? { ...one, countId } : one));
  return { ...order, entries };
}

export function addEntry(context: Context, id: string | undefined, made: Made) {
  return context.transaction(() => {
    const order = changeProductionOrder(context, id, (stored) => withEntry(context, stored, made), { version: false });
    moveSales(context, order);
    return { order, entry: order.entries!.at(-1)! };
  });
}

/** The input's row without the consumption of an entry. */
function unconsumed(
  context: Context,
  order: ProductionOrderJson,
  input: ProductionInputJson,
  entryId: string,
): ProductionInputJson {
  const movement = movementOf(context, documentOf(order), `${entryId}/${input.id}`);
  if (!movement) return input;
  const { quantidade = 0, custoUnitario, lotes = [], serial } = movement;
  const consumedQuantity = Math.max(0, round((input.consumedQuantity ?? 0) - quantidade, 6));
  const cost = (custoUnitario || input.unitCost || 0) * quantidade;
  const consumedCost = consumedQuantity ? Math.max(0, round((input.consumedCost ?? 0) - cost, 6)) : 0;
  return {
    ...input,
    consumedQuantity,
    consumedCost,
    unitCost: consumedQuantity ? perPiece(consumedCost, consumedQuantity) : input.unitCost,
    consumedSerials: input.consumedSerials?.filter((number) => !serial?.serialNumbers?.includes(number)),
    consumedBatches: input.consumedBatches?.flatMap((batch) => {
      const { quantidade: back = 0 } = lotes.find(({ id }) => id === batch.batchId) ?? {};
      const quantity = round(batch.quantity! - back, 6);
      return quantity > 0 ? [{ ...batch, quantity }] : [];
    }),
  };
}

/** Removes the last entry: its pieces leave stock, and the inputs return. */
function withoutEntry(
  context: Context,
  order: ProductionOrderJson,
  { id = "", goodQuantity = 0, lostQuantity = 0, allocations = [], countId }: ProductionEntryJson,
): ProductionOrderJson {
  demandNotSent(context, order, allocations);
  const inputs = order.inputs?.map((input) => unconsumed(context, order, input, id));
  const document = documentOf(order);
  // Accept a negative balance if the company allows it: pieces may have been sold before.
  if (context.records(ConfigSchema).find(context.orgId)?.vendas?.bloquearEstoqueNegativo && !countId)
    returnEntered(context, document, "O apontamento não pode ser desfeito", [id]);
  const back = reverseStock(context, document, [id, ...(order.inputs ?? []).map((input) => `${id}/${input.id}`)]);
  if (countId) keepCounted(context, countId, back);
  const entries = order.entries!.filter((entry) => entry.id !== id);
  return withFigures({
    ...order,
    producedQuantity: exactQuantity((order.producedQuantity ?? 0) - goodQuantity),
    lostQuantity: exactQuantity((order.lostQuantity ?? 0) - lostQuantity),
    inputs,
    entries,
    batchId: entries.length ? order.batchId : undefined,
    demands: withAllocations(
      order.demands,
      allocations.map((row) => ({ ...row, quantity: -(row.quantity ?? 0) })),
    ),
  });
}

/** Undoes a wrong entry, so that it can be reported again; an order that it had finished is reopened. */
export function undoEntry(context: Context, id: string | undefined, entryId = ""): ProductionOrderJson {
  return context.transaction(() => {
    const undo = (stored: ProductionOrderJson) => {
      const entry = stored.entries?.find((one) => one.id === entryId);
      // Undone already, by a call whose answer was lost.
      if (!entry) return stored;
      if (entry !== stored.entries!.at(-1))
        throw invalid("Só o último apontamento pode ser desfeito. Abra a ordem de novo.", "entryId");
      return withoutEntry(context, stored, entry);
    };
    const before = productionOrders(context).get(id ?? "");
    const left = changeProductionOrder(context, id, undo, { anyState: true });
    if (left.entries?.length === before.entries?.length) return left;
    if (left.status !== FINISHED) {
      // Release demands of sales that were reduced since.
      for (const saleId of new Set(left.demands?.map(({ saleOrderId = "" }) => saleOrderId)))
        followSale(context, context.records(PedidoSchema).find(saleId) ?? { id: saleId, situacao: "CANCELADO" });
      return productionOrders(context).get(left.id!);
    }
    const goOn = ({ finishDate: _, ...order }: ProductionOrderJson) =>
      withFigures({ ...order, status: IN_PROGRESS, demands: stillWanted(context, order) });
    return changeProductionOrder(context, id, goOn, { anyState: true, version: false });
  });
}

export interface Ending {
  producedQuantity?: number;
  lostQuantity?: number;
  batchCode?: string;
  batchManufactureDate?: string;
  batchExpirationDate?: string;
  notes?: string;
  serial?: SerialInfoJson;
  usedUnits?: readonly UsedUnitsJson[];
  countedBefore?: boolean;
  materialSent?: boolean;
  sameGoods?: boolean;
}

/** Corrects the cost of the pieces in stock, which is only known at the end. */
export function recostGoods(context: Context, order: ProductionOrderJson): void {
  const lines = order
    .entries!.filter(({ goodQuantity = 0 }) => goodQuantity > 0)
    .map(({ id: lineId = "" }) => ({ document: documentOf(order), lineId, custoUnitario: order.unitCost! }));
  recostStock(context, lines);
}

/** Refuses to replace the whole quantity if somebody has reported pieces meanwhile, which would be lost. */
function demandNothingMade(
  { entries = [], productUnit = "" }: ProductionOrderJson,
  { producedQuantity, lostQuantity }: Ending,
) {
  if (!entries.length || !(producedQuantity || lostQuantity)) return;
  const made = exactQuantity(entries.reduce((total, { goodQuantity = 0 }) => total + goodQuantity, 0));
  const { userName } = entries.at(-1)!;
  throw new Refusal(
    409,
    "CHANGED_MEANWHILE",
    `Enquanto isso, ${userName} apontou produção nesta ordem, que está com ${quantityText(made)} ${productUnit || "un"} prontos. Nada foi finalizado: aponte o que falta, e finalize depois.`,
  );
}

/** With entries, quantity and batch follow from them, whatever the page sends; only how long the batch keeps may still be missing. */
function ended(context: Context, stored: ProductionOrderJson, ending: Ending): ProductionOrderJson {
  const { producedQuantity = 0, lostQuantity = 0, notes = "", serial, usedUnits, ...more } = ending;
  const { countedBefore, materialSent, sameGoods, ...batch } = more;
  if (stored.status === FINISHED) {
    const isOver = ({ status }: ProductionOrderJson) => status === FINISHED;
    demandOwnWork(context, ProductionOrderSchema, stored.id!, isOver, `${orderLabel(stored)} já foi finalizada`);
    return stored;
  }
  if (stored.status === "CANCELLED") throw invalid(`${orderLabel(stored)} foi cancelada.`);
  demandNothingMade(stored, ending);
  const given = Object.fromEntries(Object.entries(batch).filter(([, value]) => value));
  const made = {
    goodQuantity: producedQuantity,
    lostQuantity,
    serial,
    usedUnits,
    countedBefore,
    materialSent,
    sameGoods,
  };
  const { batchExpirationDate = ending.batchExpirationDate } = stored;
  const order = stored.entries?.length
    ? { ...stored, batchExpirationDate }
    : withEntry(context, { ...stored, ...given }, made);
  const remark = notes.trim();
  const isNoted = !remark || order.notes?.includes(remark);
  const pieces = exactQuantity((order.producedQuantity ?? 0) + (order.lostQuantity ?? 0));
  const next = withFigures({
    ...order,
    status: FINISHED,
    // What each piece costs is owed for those that were made, and not for all that were planned.
    extraCosts: order.extraCosts?.map((cost) =>
      cost.unitValue ? { ...cost, value: multiply(cost.unitValue, pieces) } : cost,
    ),
    notes: isNoted ? order.notes : [order.notes, remark].filter(Boolean).join("\n"),
    inputs: order.inputs?.map((input) => ({ ...input, totalCost: round(input.consumedCost) })),
  });
  recostGoods(context, next);
  return { ...next, finishDate: new Date().toISOString() };
}

export function finishOrder(context: Context, id: string | undefined, ending: Ending): ProductionOrderJson {
  return context.transaction(() => {
    const end = (stored: ProductionOrderJson) => ended(context, stored, ending);
    const finished = changeProductionOrder(context, id, end, { anyState: true });
    moveSales(context, finished);
    return finished;
  });
}
