/**
 * Goods that open orders have taken from the balance although they still lay in the location when it was counted. Nobody but the one who counts
 * knows it: many shops hand goods over without a word to the system.
 */
import type {
  AjusteEstoqueJson,
  PedidoEmAbertoJson,
  ProdutoJson as LineJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ShipmentSchema } from "#schema/shipment/shipment_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { saleOnTruck } from "../../../src/modules/stock/shared/whereabouts.ts";
import type { Context } from "../../core/context.ts";
import { handedOverAt } from "../orders/shared/stages.ts";
import { isCounted } from "./countLines.ts";
import { bookedOf } from "./shared/openCounts.ts";
import { onTrucks, trucksOf, usesTrucks } from "./shared/whereabouts.ts";

const RECENTLY = 90 * 86_400_000;
/** So long, goods of a closed sale may wait for their truck, though nobody has said when they leave. */
const UNTIL_LOADED = 7 * 86_400_000;
/** Stages of glasses that lie in the shop, often paid long before. */
const IN_THE_SHOP = ["MONTAGEM", "PRONTO_RETIRADA"];

const momentOf = ({ contadoEm }: LineJson) => contadoEm ?? new Date().toISOString();

const isPromised = ({ previsaoEntrega, delivery }: PedidoJson) => Boolean(previsaoEntrega || delivery?.deliveryMethod);

/** Somebody's goods that were not taken along from the till, where they get the note of consumers. */
const isSentLater = ({ pessoa, nfceId }: PedidoJson) => Boolean(pessoa?.id && !nfceId);

/** Whether it is a contract's month that runs, and for whose visit something was taken: it may be paid long before. */
const isForVisit = ({ contract, servicos = [] }: PedidoJson) =>
  (contract?.recurrenceDueDate ?? "") > new Date().toISOString() &&
  servicos.some(({ composicao }) => composicao?.length);

/** When the goods of a sale were handed over, unless it is a contract's cycle that was paid before it begins. */
function leftOn(order: PedidoJson): string | undefined {
  const { contract: { previousDueDate, startDate = "" } = {}, dataHoraEntrega } = order;
  const [at, begins] = [handedOverAt(order), previousDueDate ?? startDate];
  return at && !dataHoraEntrega && begins > at ? begins : at;
}

/**
 * When the goods of a sale went to the customer. Who delivers by truck says so of each delivery: what was promised may be late, and wait until then.
 */
function handedOver(context: Context): (order: PedidoJson) => string | undefined {
  const byTruck = usesTrucks(context);
  const waits = (order: PedidoJson) =>
    !order.dataHoraEntrega && (isForVisit(order) || (byTruck && (isPromised(order) || isSentLater(order))));
  return (order) => (waits(order) ? undefined : leftOn(order));
}

/** What the order had taken from the location by then, as its movements say. */
const movementsOf = (context: Context, estoqueId: string | undefined, { id }: PedidoJson): MovimentoEstoqueJson[] =>
  context
    .records(MovimentoEstoqueSchema)
    .list({ match: { origem: "VENDA", origemId: id, ...(estoqueId && { estoqueId }) }, limit: 0 });

/** The part of an order's goods that trucks had taken away by then. */
function shareGone(context: Context, order: PedidoJson, productId: string, moment: string): number {
  const trucks = trucksOf(context, [order.id!]).filter(
    ({ dispatchedAt = "" }) => dispatchedAt && dispatchedAt <= moment,
  );
  if (!trucks.length) return 0;
  const of = onTrucks(context, order, trucks);
  const lines = order.produtos ?? [];
  const own = lines.filter((line) => productIdOf(line) === productId);
  const sum = (amount: (line: (typeof lines)[number]) => number) =>
    (own.length ? own : lines).reduce((total, line) => total + amount(line), 0);
  return sum(({ id }) => of(id).least) / (sum(({ quantidade }) => Number(quantidade ?? 0)) || 1);
}

/** How much of a line's goods the order had taken, and nobody had fetched, when they were counted. */
function heldFor(
  context: Context,
  order: PedidoJson,
  line: LineJson,
  movements: readonly MovimentoEstoqueJson[],
): number {
  const [id, moment] = [productIdOf(line), momentOf(line)];
  const taken = movements.filter(({ produtoId, createdAt = "" }) => produtoId === id && createdAt <= moment);
  if (!taken.length || (handedOver(context)(order) ?? moment) < moment) return 0;
  if (order.produtos?.some((sold) => productIdOf(sold) === id && isPumped(sold))) return 0;
  const units = taken.reduce(
    (sum, { tipo, serial }) => sum + (tipo === "SAIDA" ? 1 : -1) * (serial?.ids?.length ?? 0),
    0,
  );
  const quantity = units - bookedOf(context, line, taken);
  return round(Math.max(0, quantity * (1 - shareGone(context, order, id, moment))), 6);
}

/** Products of which these orders have taken something from the location. */
export const takenBy = (context: Context, estoqueId: string, orderIds: readonly string[]): Set<string> =>
  new Set(orderIds.flatMap((id) => movementsOf(context, estoqueId, { id }).map(({ produtoId = "" }) => produtoId)));

/** Nothing lay there, and more was sold than had come: nobody has to say whose goods were counted along. */
function isStillToCome(context: Context, line: LineJson, balance: number): boolean {
  if (line.quantidade !== 0 || balance >= 0) return false;
  const { hasBatchControl, hasSerialControl } = context.records(ProdutoSchema).find(productIdOf(line)) ?? {};
  return !hasBatchControl && !hasSerialControl;
}

/** Goods that are ordered for somebody are seldom sold: further back, nobody waits for them. */
const MOST_SALES = 100;

/** The sales that have taken the product from the location last. */
function latestSales(context: Context, estoqueId: string, line: LineJson): string[] {
  const movements = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId: productIdOf(line), tipo: "SAIDA", origem: "VENDA", estoqueId },
    conditions: [{ fieldName: "createdAt", operator: "LTE", value: momentOf(line) }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: MOST_SALES,
  });
  return [...new Set(movements.map(({ origemId = "" }) => origemId))];
}

/**
 * Goods of open orders that belong to what is expected beside the balance: those that were counted along, as marked orders say, or those
 * that have not come yet, such as a part that is ordered for one car.
 */
export function heldForOrders(
  context: Context,
  { estoqueId = "", pedidosNoLocal = [] }: AjusteEstoqueJson,
  line: LineJson,
  balance: number,
): number {
  const isToCome = isStillToCome(context, line, balance);
  const moment = momentOf(line);
  const held = isToCome
    ? [...mayBeThere(context, moment, moment, { ids: latestSales(context, estoqueId, line) })]
    : pedidosNoLocal.flatMap((id) => context.records(PedidoSchema).find(id) ?? []);
  const sum = held.reduce(
    (total, order) => round(total + heldFor(context, order, line, movementsOf(context, estoqueId, order)), 6),
    0,
  );
  return isToCome ? Math.min(sum, -balance) : sum;
}

/** Whether a note had sold the goods by then: wherever they lay, they were the customer's. */
const wasNoted = (context: Context, { nfeId, nfceId }: PedidoJson, moment: string): boolean =>
  [nfeId, nfceId].some((id) => {
    const { situacao, dataHoraEmissao = "" } = (id && context.records(NfeSchema).find(id)) || {};
    return situacao === "AUTORIZADA" && dataHoraEmissao <= moment;
  });

/** What open orders had taken of each product at that time though nobody had fetched it, and how many orders. */
export function heldAt(
  context: Context,
  moment: string,
  estoqueId?: string,
): { of: Map<string, number>; count: number } {
  const of = new Map<string, number>();
  let count = 0;
  for (const order of mayBeThere(context, moment, moment)) {
    // Nobody is asked here: what was promised for an earlier day counts as gone.
    if ((leftOn(order) ?? moment) < moment || wasNoted(context, order, moment)) continue;
    const taken = movementsOf(context, estoqueId, order).filter(({ createdAt = "" }) => createdAt <= moment);
    const products = Map.groupBy(taken, ({ produtoId = "" }) => produtoId);
    let isThere = false;
    for (const [id, moves] of products) {
      if (order.produtos?.some((line) => productIdOf(line) === id && isPumped(line))) continue;
      const booked = moves.reduce((sum, { tipo, quantidade = 0 }) => sum + (tipo === "SAIDA" ? 1 : -1) * quantidade, 0);
      const held = round(Math.max(0, booked * (1 - shareGone(context, order, id, moment))), 6);
      if (held) of.set(id, round((of.get(id) ?? 0) + held, 6));
      isThere ||= held > 0;
    }
    count += Number(isThere);
  }
  return { of, count };
}

/** Units that marked orders have taken: finding them does not bring them back. */
export const unitsOfMarked = (
  context: Context,
  { estoqueId = "", pedidosNoLocal = [] }: AjusteEstoqueJson,
): Set<string> =>
  new Set(
    pedidosNoLocal.flatMap((id) =>
      movementsOf(context, estoqueId, { id }).flatMap(({ serial }) =>
        (serial?.serialNumbers ?? []).map((number) => number.toLowerCase()),
      ),
    ),
  );

/** Sales on recent shipments: whatever these have not delivered may still lie there. */
function shippedSince(context: Context, moment: string): string[] {
  const made = { fieldName: "fields.createdAt", operator: "GTE" as const, value: moment };
  const trucks = context.records(ShipmentSchema).list({ conditions: [made], limit: 0 });
  return [...new Set(trucks.flatMap(({ orders = [] }) => orders.map(saleOnTruck)))];
}

/**
 * Open sales, and those that were closed, paid in advance or shipped while goods may still have lain there. `promisedBy`: what a sale has that was
 * paid before it was handed over. `ids`: only these are looked at.
 */
function* mayBeThere(
  context: Context,
  since: string,
  until: string,
  {
    promisedBy = ["previsaoEntrega", "contract.startDate"],
    ids,
  }: { promisedBy?: readonly string[]; ids?: string[] } = {},
): Generator<PedidoJson> {
  if (ids && !ids.length) return;
  const orders = context.records(PedidoSchema);
  const closed = (from: string) => ({ fieldName: "dataHoraFechamento", operator: "GTE" as const, value: from });
  const written = { fieldName: "createdAt", operator: "LTE" as const, value: until };
  const recently = new Date(Date.parse(until) - RECENTLY).toISOString();
  const seen = new Set<string>();
  const leftAt = handedOver(context);
  const shipped = shippedSince(context, recently).filter((id) => !ids || ids.includes(id));
  for (const query of [
    { match: { situacao: "PENDENTE" }, conditions: [written] },
    { match: { situacao: "FECHADO" }, conditions: [written, closed(since)] },
    { match: { situacao: "FECHADO", "acompanhamento.code": IN_THE_SHOP }, conditions: [written, closed(recently)] },
    ...promisedBy.map((fieldName) => ({
      match: { situacao: "FECHADO" },
      conditions: [written, closed(recently), { fieldName, operator: "NOT_NULL" as const }],
    })),
    ...(shipped.length ? [{ ids: shipped, match: { situacao: "FECHADO" }, conditions: [written] }] : []),
  ])
    for (const order of orders.iterate({ ids, ...query })) {
      if (seen.has(order.id!) || documentType(order.tipo).isOffer) continue;
      // What guests have at their table is eaten, though they pay later.
      if (order.consumptionControl?.number) continue;
      if ((leftAt(order) ?? until) < since) continue;
      seen.add(order.id!);
      const usesParts = order.servicos?.some(({ composicao }) => composicao?.length);
      if (usesParts || order.produtos?.some(({ stockDecreaseApplied }) => stockDecreaseApplied)) yield order;
    }
}

/**
 * Closed sales that a truck may still have to fetch: who sells on credit closes them with their boletos, and loads them on another
 * day. Most are gone, so only those count that explain what was found too much.
 */
function* mayWaitForTruck(context: Context, since: string, found: ReadonlySet<string>): Generator<PedidoJson> {
  if (!found.size || !usesTrucks(context)) return;
  const from = new Date(Date.parse(since) - UNTIL_LOADED).toISOString();
  const closed = [
    { fieldName: "dataHoraFechamento", operator: "GTE" as const, value: from },
    { fieldName: "dataHoraFechamento", operator: "LT" as const, value: since },
  ];
  for (const order of context.records(PedidoSchema).iterate({ match: { situacao: "FECHADO" }, conditions: closed }))
    if (isSentLater(order) && order.produtos?.some((line) => found.has(productIdOf(line)))) yield order;
}

/** The orders whose goods may have been counted, those first that explain what was found too much. */
export function openOrdersOf(
  context: Context,
  { estoqueId = "", pedidosNoLocal = [] }: AjusteEstoqueJson,
  lines: readonly LineJson[],
): PedidoEmAbertoJson[] {
  const since = lines.map(momentOf).toSorted()[0];
  if (!since) return [];
  const balanceOf = ({ saldo = 0, emPedidos = 0 }: LineJson) => round(saldo - emPedidos, 6);
  const lineOf = Map.groupBy(
    lines.filter((line) => !isStillToCome(context, line, balanceOf(line))),
    productIdOf,
  );
  const surplus = new Map(
    lines.map((line) => [line, isCounted(line) ? Number(line.diferenca ?? 0) + Number(line.emPedidos ?? 0) : 0]),
  );
  const found: PedidoEmAbertoJson[] = [];
  // What the store has sold may wait for its buyer, or be with the post: whoever counts sees which.
  const promisedBy = ["previsaoEntrega", "contract.startDate", "delivery.deliveryMethod"];
  const told = [...mayBeThere(context, since, new Date().toISOString(), { promisedBy })];
  const known = new Set(told.map(({ id }) => id));
  const tooMany = new Set([...surplus].flatMap(([line, more]) => (more > 0 ? productIdOf(line) : [])));
  const others = [...mayWaitForTruck(context, since, tooMany)].filter(({ id }) => !known.has(id));
  for (const order of [...told, ...others]) {
    const movements = movementsOf(context, estoqueId, order);
    const own = new Set(movements.map(({ produtoId = "" }) => produtoId));
    const goods = [...own].flatMap((id) =>
      (lineOf.get(id) ?? []).flatMap((line) => {
        const quantidade = heldFor(context, order, line, movements);
        return quantidade ? [{ line, quantidade }] : [];
      }),
    );
    if (!goods.length) continue;
    const isFound = goods.every(({ line, quantidade }) => surplus.get(line)! >= quantidade / 2);
    // Many a promised sale was fetched long ago without a word.
    if (!isFound && (!known.has(order.id) || (leftOn(order) ?? since) < since)) continue;
    if (isFound) for (const { line, quantidade } of goods) surplus.set(line, surplus.get(line)! - quantidade);
    found.push({
      id: order.id,
      documento: documentLabel(order),
      cliente: order.pessoa?.nome,
      itens: goods.map(({ line, quantidade }) => ({
        produtoId: productIdOf(line),
        produtoNome: line.produtoNome,
        un: line.un,
        quantidade,
      })),
      noLocal: isFound || pedidosNoLocal.includes(order.id!),
    });
  }
  return found.toSorted((a, b) => Number(b.noLocal) - Number(a.noLocal));
}
