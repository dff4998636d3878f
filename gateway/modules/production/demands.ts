/** Demands of sales on production: which items are still to be made, and the stages of the sales' pipelines. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type {
  AllocationJson,
  DemandJson,
  NewDemandJson,
  OpenDemandJson,
  ProductionOrderJson,
} from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { CONTRACT, periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { exactQuantity, openQuantity } from "../../../src/modules/production/shared/allocation.ts";
import { CANCELLED, isOpen, PENDING } from "../../../src/modules/production/shared/orderFields.ts";
import { stockParts } from "../../../src/modules/products/shared/composition.ts";
import { measuresText } from "../../../src/modules/products/shared/measures.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import { changeOrder } from "../orders/shared/orders.ts";
import type { JoinedLines } from "../orders/shared/ownLines.ts";
import { usableStock } from "../stock/shared/batches.ts";
import { onTrucks, returnedOf } from "../stock/shared/whereabouts.ts";
import { handedOverAt, isOver, movedOn } from "../orders/shared/stages.ts";
import { linkedOrderIds, saleKey } from "./links.ts";
import { productionOrders, storeProductionOrder } from "./orders.ts";

export const ordersForSale = (context: Context, saleId: string | undefined): ProductionOrderJson[] => {
  const ids = linkedOrderIds(context, [saleKey(saleId)]);
  return ids.length ? productionOrders(context).list({ ids }) : [];
};

/** The quantity that an order covers for a sale. An order that has ended covers only what it has made; the rest is open again. */
const served = (order: ProductionOrderJson, { quantity = 0, fulfilledQuantity = 0 }: DemandJson): number =>
  isOpen(order) ? Math.max(quantity, fulfilledQuantity) : fulfilledQuantity;

const servedOf = (orders: readonly ProductionOrderJson[], itemId: string | undefined): number =>
  orders
    .flatMap((order) =>
      (order.demands ?? [])
        .filter((demand) => demand.saleOrderItemId === itemId)
        .map((demand) => served(order, demand)),
    )
    .reduce((total, one) => total + one, 0);

/** How much was made for an item of a sale. */
export const madeOf = (context: Context, { id }: PedidoJson, itemId: string | undefined): number =>
  ordersForSale(context, id)
    .flatMap(({ demands = [] }) => demands)
    .filter((demand) => demand.saleOrderItemId === itemId)
    .reduce((total, { fulfilledQuantity = 0 }) => total + fulfilledQuantity, 0);

export const isWaiting = (sale: PedidoJson): boolean => !isOver(sale) && !documentType(sale.tipo).isOffer;

export function hasLeft(sale: PedidoJson): boolean {
  const at = handedOverAt(sale);
  return at !== undefined && at <= new Date().toISOString();
}

const cycleOf = (sale: PedidoJson) => (sale.tipo === CONTRACT ? periodOf(sale) : undefined);

/** Whether nobody waits for goods of the sale any more. Those of a contract were for the days of their cycle, whenever it is paid. */
export function isServed(sale: PedidoJson): boolean {
  const cycle = cycleOf(sale);
  return hasLeft(sale) || (cycle !== undefined && cycle.end <= today());
}

/** The day for which the goods are wanted; those of a contract for the beginning of their cycle. */
function wantedFor(sale: PedidoJson): string | undefined {
  const cycle = cycleOf(sale);
  return sale.previsaoEntrega ?? (cycle && startOf(cycle.start));
}

const factsOf = (sale: PedidoJson) => ({
  saleOrderId: sale.id,
  saleOrderNumber: String(sale.numero ?? 0),
  customerName: sale.pessoa?.nome,
  deliveryDate: wantedFor(sale),
  orderDate: sale.createdAt,
});

interface Item {
  /** The line's own, or that of a part behind it. */
  id: string;
  line: PedidoProdutoJson;
  productId: string;
  name?: string;
  unit?: string;
  ordered: number;
  /** Without what came back. */
  quantity: number;
}

/** What a sale needs ready: its lines, and for a kit its parts, since a basket is put together from what was made before. */
export function itemsOf(context: Context, sale: PedidoJson): Item[] {
  const returned = returnedOf(context, sale);
  return (sale.produtos ?? []).flatMap((line): Item[] => {
    const { id = "", nome, un, quantidade: ordered = 0 } = line;
    // Nobody waits for what he has given back.
    const kept = (quantity: number) =>
      returned(id) ? exactQuantity((quantity * (ordered - returned(id))) / ordered) : quantity;
    const own = { id, line, productId: productIdOf(line)!, name: nome, unit: un, ordered, quantity: kept(ordered) };
    const records = context.records(ProdutoSchema);
    const product = line.composicao?.length ? records.find(own.productId) : undefined;
    if (!product) return [own];
    return stockParts(product, ordered, line.composicao).map(({ partId, produtoId, quantidade }) => {
      if (!partId) return own;
      const part = records.find(produtoId);
      const names = { id: `${id}/${partId}`, productId: produtoId, name: part?.nome, unit: part?.un };
      return { ...names, line, ordered: quantidade, quantity: kept(quantidade) };
    });
  });
}

/** What the name of the product doesn't say: goods of one area may differ in their sides. */
const detailsOf = ({ line }: Item): string | undefined =>
  [measuresText(line), line.obs, line.observacao].filter(Boolean).join(" · ") || undefined;

const lineOf = (itemId = "") => itemId.split("/")[0]!;

/** How much of an item has left with trucks. */
export const goneOf = (context: Context, sale: PedidoJson, trucks?: ShipmentJson[]) => {
  const of = onTrucks(context, sale, trucks);
  return ({ line, ordered }: Item): number =>
    line.quantidade ? exactQuantity((of(line.id).least * ordered) / line.quantidade) : 0;
};

/** The items of a sale with the quantities that no order covers and no truck has taken yet. */
export function openDemandsOf(context: Context, sale: PedidoJson): OpenDemandJson[] {
  const working = ordersForSale(context, sale.id);
  const gone = goneOf(context, sale);
  return itemsOf(context, sale).map((item) => ({
    ...factsOf(sale),
    saleOrderItemId: item.id,
    productId: item.productId,
    productName: item.name,
    unit: item.unit,
    details: detailsOf(item),
    quantity: item.quantity,
    openQuantity: Math.max(0, exactQuantity(item.quantity - Math.max(servedOf(working, item.id), gone(item)))),
  }));
}

/** Adds demands to an order; each item of a sale has one demand. */
export function withDemands(
  context: Context,
  order: ProductionOrderJson,
  wanted: readonly NewDemandJson[],
): ProductionOrderJson {
  const demands = [...(order.demands ?? [])];
  const added = new Map<string, number>();
  for (const { saleOrderId = "", saleOrderItemId = "", quantity: given } of wanted) {
    const quantity = exactQuantity(given);
    if (quantity <= 0) continue;
    const sale = context.records(PedidoSchema).get(saleOrderId);
    if (!isWaiting(sale)) throw invalid(`${documentLabel(sale)} não espera por produção.`, "saleOrderId");
    const item = openDemandsOf(context, sale).find((open) => open.saleOrderItemId === saleOrderItemId);
    if (item?.productId !== order.productId)
      throw invalid(`${documentLabel(sale)} não tem ${order.productName} neste item.`, "saleOrderItemId");
    const before = added.get(saleOrderItemId) ?? 0;
    const left = exactQuantity(item!.openQuantity! - before);
    if (quantity > left) {
      throw invalid(
        `${documentLabel(sale)} espera só por mais ${left.toLocaleString("pt-BR")} ${item!.unit} de ${item!.productName}.`,
        "quantity",
      );
    }
    added.set(saleOrderItemId, exactQuantity(before + quantity));
    const place = demands.findIndex((demand) => demand.saleOrderItemId === saleOrderItemId);
    const { saleOrderNumber, customerName, deliveryDate, orderDate, details } = item!;
    const facts = { saleOrderId, saleOrderItemId, saleOrderNumber, customerName, deliveryDate, orderDate, details };
    if (place < 0) demands.push({ ...facts, id: newId(), quantity, fulfilledQuantity: 0 });
    else demands[place] = { ...demands[place], ...facts, quantity: exactQuantity(demands[place].quantity! + quantity) };
  }
  if (!added.size) throw invalid("Informe a quantidade de ao menos um item.", "demands");
  return { ...order, demands };
}

/** The demands that a resumed order can still cover: other orders may have taken the rest meanwhile. */
export const stillWanted = (context: Context, order: ProductionOrderJson): DemandJson[] =>
  (order.demands ?? []).flatMap((demand) => {
    const { saleOrderId = "", saleOrderItemId, quantity = 0, fulfilledQuantity = 0 } = demand;
    const sale = context.records(PedidoSchema).find(saleOrderId);
    const { openQuantity: open = 0 } =
      (sale && isWaiting(sale) ? openDemandsOf(context, sale) : []).find(
        (line) => line.saleOrderItemId === saleOrderItemId && line.productId === order.productId,
      ) ?? {};
    const wanted = Math.min(quantity, exactQuantity(fulfilledQuantity + open));
    return wanted > 0 ? [{ ...demand, quantity: wanted }] : [];
  });

/** Refuses to take back pieces that were made for a sale and have left with a truck. */
export function demandNotSent(
  context: Context,
  { demands = [] }: ProductionOrderJson,
  allocations: readonly AllocationJson[],
): void {
  for (const { demandId, quantity = 0 } of allocations) {
    const { saleOrderId = "", saleOrderItemId } = demands.find(({ id }) => id === demandId) ?? {};
    const sale = context.records(PedidoSchema).find(saleOrderId);
    const item = sale && itemsOf(context, sale).find(({ id }) => id === saleOrderItemId);
    if (!item || !quantity) continue;
    if (goneOf(context, sale)(item) > exactQuantity(madeOf(context, sale, saleOrderItemId) - quantity))
      throw invalid(
        `${documentLabel(sale)} já levou no carregamento o que foi apontado. Acerte a diferença com um ajuste de estoque.`,
      );
  }
}

const changed = defineEvent({
  key: "producao.ordem.sem_pedido",
  name: "Pedidos em produção que mudaram",
  description: "Um pedido que espera por uma ordem de produção foi cancelado, diminuiu ou mudou de dia",
  group: "estoque",
  permission: "producao.ordem.altera",
  hasGroups: true,
});

const amountIn = ({ productUnit = "" }: ProductionOrderJson, amount: number | undefined) =>
  `${quantityText(amount)} ${productUnit}`.trim();

const tell = (context: Context, order: ProductionOrderJson, quantity: number, what: string, body: string) =>
  notify(context, {
    event: changed,
    title: `Ordem de produção ${order.number}: ${amountIn(order, quantity)} de ${order.productName} ${what}`,
    body,
    actionUrl: `/ordens-producao?id=${order.id}`,
    priority: "PRIORITY_HIGH",
  });

/** The order goes on as planned: whoever produces decides whether it is made for stock. */
function tellFreed(context: Context, order: ProductionOrderJson, sale: PedidoJson, quantity: number): void {
  const { plannedQuantity, status } = order;
  const body = `${documentLabel(sale)} ${isWaiting(sale) ? "diminuiu" : "foi cancelado"}. A ordem ${status === PENDING ? "ainda prevê" : "está em produção, com"} ${amountIn(order, plannedQuantity)}.`;
  tell(context, order, quantity, "sem pedido", body);
}

/** The first day for which something is wanted. */
const firstDay = (demands: readonly DemandJson[] = []): Day | undefined =>
  demands.flatMap(({ deliveryDate }) => (deliveryDate ? dayOf(deliveryDate) : [])).toSorted()[0];

/** An order that was planned for the first of its sales goes on being so, and none is planned for later than a sale that was moved. */
function expectedFor({ expectedDate, demands }: ProductionOrderJson, now: readonly DemandJson[]): string | undefined {
  const [planned, first] = [expectedDate && dayOf(expectedDate), firstDay(now)];
  return planned && first && (planned === firstDay(demands) || planned > first) ? startOf(first) : expectedDate;
}

/** Stores what sales want of an order now. What is wanted on another day is baked too early, or too late, by whoever goes by his order. */
function storeDemands(context: Context, order: ProductionOrderJson, sale: PedidoJson, demands: DemandJson[]): void {
  const expectedDate = isOpen(order) ? expectedFor(order, demands) : order.expectedDate;
  storeProductionOrder(context, { ...order, demands, expectedDate }, { version: false });
  if (!isOpen(order)) return;
  for (const demand of demands) {
    const former = order.demands?.find(({ id }) => id === demand.id);
    const [from, to] = [former?.deliveryDate, demand.deliveryDate].map((date) => date && dayOf(date));
    const open = openQuantity(demand);
    if (!former || open <= 0) continue;
    if (from && to && from !== to)
      tell(context, order, open, `para ${dayText(to)}`, `${documentLabel(sale)}: era para ${dayText(from)}.`);
    const [before, now] = [former, demand].map(({ details }) => details || "sem observação");
    if (before !== now) tell(context, order, open, "de outro jeito", `${documentLabel(sale)}: ${now}. Era: ${before}.`);
  }
}

/** What a demand of a sale comes to now; nothing if nobody wants it any more. `others`: what other orders cover of the item. */
function followed(
  order: ProductionOrderJson,
  demand: DemandJson,
  sale: PedidoJson,
  item: Item | undefined,
  others: number,
): DemandJson | undefined {
  const same = item?.productId === order.productId ? item : undefined;
  const details = same ? detailsOf(same) : demand.details;
  const wanted = same ? exactQuantity(same.quantity - others) : 0;
  // A sign of another size is another sign, and no larger part of the first one.
  const size = same && !others ? measuresText(same.line) : "";
  const isResized = size && demand.details && !demand.details.startsWith(size);
  const most = isResized ? wanted : Math.min(demand.quantity ?? 0, wanted);
  const quantity = Math.max(demand.fulfilledQuantity ?? 0, most);
  if (quantity <= 0) return undefined;
  const facts = { customerName: sale.pessoa?.nome, deliveryDate: wantedFor(sale), details };
  const isUnchanged =
    quantity === demand.quantity &&
    facts.customerName === demand.customerName &&
    facts.deliveryDate === demand.deliveryDate &&
    details === demand.details;
  return isUnchanged ? demand : { ...demand, ...facts, quantity };
}

/** Demands follow their sale when it is cancelled, reduced, changed or wanted for another day. */
export function followSale(context: Context, sale: PedidoJson): void {
  // The demands of a merged sale go on with the new one.
  if (sale.situacao === "USADO EM MESCLAGEM") return;
  const working = ordersForSale(context, sale.id);
  const items = working.length && isWaiting(sale) ? itemsOf(context, sale) : [];
  for (const order of working.filter(isOpen)) {
    const otherOrders = working.filter((other) => other !== order);
    const demands = (order.demands ?? []).flatMap((demand) => {
      if (demand.saleOrderId !== sale.id) return demand;
      const item = items.find(({ id }) => id === demand.saleOrderItemId);
      return followed(order, demand, sale, item, servedOf(otherOrders, demand.saleOrderItemId)) ?? [];
    });
    const isChanged =
      demands.length !== order.demands?.length || demands.some((demand, index) => demand !== order.demands![index]);
    if (!isChanged) continue;
    const wanted = (list: readonly DemandJson[] = []) =>
      list.reduce((sum, { saleOrderId, quantity = 0 }) => sum + (saleOrderId === sale.id ? quantity : 0), 0);
    const less = exactQuantity(wanted(order.demands) - wanted(demands));
    storeDemands(context, order, sale, demands);
    if (less > 0) tellFreed(context, order, sale, less);
  }
}

/** Gives demands another sale, as `next` says, and the orders that were made for one of these sales. */
function passDemands(
  context: Context,
  from: readonly PedidoJson[],
  next: (demand: DemandJson) => DemandJson,
  heir: PedidoJson,
): void {
  const ids = new Set(from.map(({ id }) => id));
  const linked = linkedOrderIds(
    context,
    from.map(({ id }) => saleKey(id)),
  );
  const { saleOrderId, saleOrderNumber } = factsOf(heir);
  for (const order of linked.length ? productionOrders(context).list({ ids: linked }) : []) {
    const demands = order.demands?.map((demand) => (ids.has(demand.saleOrderId) ? next(demand) : demand)) ?? [];
    const own = ids.has(order.saleOrderId) && { saleOrderId, saleOrderNumber };
    storeDemands(context, { ...order, ...own }, heir, demands);
  }
}

/** Moves the demands of merged sales to the new one, so that nothing is made twice. */
export function followMerge(
  context: Context,
  sources: readonly PedidoJson[],
  merged: PedidoJson,
  { idOf }: JoinedLines,
): void {
  const next = (demand: DemandJson) => {
    const { saleOrderId, saleOrderItemId = "" } = demand;
    const before = lineOf(saleOrderItemId);
    const line = idOf(saleOrderId, before);
    return { ...demand, ...factsOf(merged), saleOrderItemId: line + saleOrderItemId.slice(before.length) };
  };
  passDemands(context, sources, next, merged);
}

/** The way back: the parts of a merged sale still wait for what is being made. */
export function followSeparation(context: Context, merged: PedidoJson, parts: readonly PedidoJson[]): void {
  const next = (demand: DemandJson) => {
    const part = parts.find(({ produtos }) => produtos?.some(({ id }) => id === lineOf(demand.saleOrderItemId)));
    return part ? { ...demand, ...factsOf(part) } : demand;
  };
  passDemands(context, [merged], next, parts[0]!);
}

/** Whether everything to be made for the sale is available: assigned to its lines, or in stock. An order may cover only a part of a line. */
function isMade(context: Context, sale: PedidoJson): boolean {
  const demands = ordersForSale(context, sale.id)
    .filter(({ status }) => status !== CANCELLED)
    .flatMap((order) => order.demands?.filter(({ saleOrderId }) => saleOrderId === sale.id) ?? []);
  return itemsOf(context, sale).every(({ id, line, productId, quantity }) => {
    const own = demands.filter(({ saleOrderItemId }) => saleOrderItemId === id);
    const made = own.reduce((total, { fulfilledQuantity = 0 }) => total + fulfilledQuantity, 0);
    if (exactQuantity(quantity - made) <= 0) return true;
    if (own.some((demand) => openQuantity(demand) > 0)) return false;
    const product = context.records(ProdutoSchema).find(productId);
    if (!product || (!own.length && !(product.composto && product.composicaoFixa))) return true;
    return usableStock(context, product) + (line.stockDecreaseApplied ? quantity : 0) >= quantity;
  });
}

/** Moves the order's sales to the stage "in production" or "made"; only forwards, and if their pipeline has the stage. */
export function moveSales(context: Context, order: ProductionOrderJson): void {
  for (const id of new Set(order.demands?.map(({ saleOrderId }) => saleOrderId!))) {
    const sale = context.records(PedidoSchema).find(id);
    if (!sale || !isWaiting(sale)) continue;
    const code = isMade(context, sale) ? "PRODUZIDO" : "EM_PRODUCAO";
    changeOrder(context, id, (stored) => movedOn(context, stored, code), { right: null });
  }
}
