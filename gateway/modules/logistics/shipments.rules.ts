/** Loading, checking and departure of shipments. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  ShipmentService,
  type AddOrderItemInputJson,
  type ShipmentJson,
  type ShipmentOrderItemJson,
  type ShipmentOrderJson,
} from "#schema/shipment/shipment_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { isOpenDelivery } from "../../../src/modules/logistics/shared/statuses.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { goodsNoteOn, notesOn } from "../../../src/modules/orders/shared/notes.ts";
import { hasLeft, rounded, saleOnTruck } from "../../../src/modules/stock/shared/whereabouts.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { makeLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay, untell } from "../../core/dayNotices.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { between, fold } from "../../core/filter.ts";
import { everyDay, lastDayOfWork } from "../../core/starting.ts";
import { beforeCancellingNote } from "../nfe/shared/cancellation.ts";
import { labelOf } from "../nfe/shared/notes.ts";
import { ordersOf } from "../nfe/shared/noteSales.ts";
import { withCarrier } from "../orders/shared/carrier.ts";
import { changeOrder, orders, readOrder } from "../orders/shared/orders.ts";
import { whyBlocked } from "../orders/shared/stock.ts";
import { isOver } from "../orders/shared/stages.ts";
import { joinSales } from "../orders/shared/joining.ts";
import type { JoinedLines } from "../orders/shared/ownLines.ts";
import { productionFor } from "../production/shared/madeFor.ts";
import { isBrought, onTrucks, trucksOf, whereabouts, type Asked } from "../stock/shared/whereabouts.ts";
import { afterHandingOver, isToldByStage, tellCustomer, wordsFor, type Words } from "./notices.ts";
import {
  asDelivered,
  backFromRoad,
  beingRecorded,
  configOf,
  factsNow,
  factsOf,
  intoRoad,
  isFetched,
  isWithoutAddressee,
  shipments,
  storeShipment,
  trackingEvent,
  withDeliveryStep,
} from "./shipments.ts";

const method = ShipmentService.method;
const DAY = 86_400_000;

function demandOpen(shipment: ShipmentJson): void {
  if (shipment.status === "CANCELLED")
    throw new Refusal(409, "SHIPMENT_CANCELLED", `O carregamento nº ${shipment.number} foi cancelado.`);
}
function demandLoading(shipment: ShipmentJson): void {
  demandOpen(shipment);
  if (hasLeft(shipment))
    throw new Refusal(409, "SHIPMENT_LEFT", `O carregamento nº ${shipment.number} já saiu e não muda mais.`);
}

/** Why the order cannot be shipped; empty if it can. */
function obstacle(order: PedidoJson): string {
  if (order.tipo && order.tipo !== "ped") return `${documentLabel(order)} não é um pedido de venda.`;
  if (isOver(order))
    return `${documentLabel(order)} foi ${order.situacao === "CANCELADO" ? "cancelado" : "mesclado em outro"} e não pode sair.`;
  if (order.dataHoraEntrega) return `${documentLabel(order)} já foi entregue.`;
  if (isWithoutAddressee(order))
    return `${documentLabel(order)} foi vendido no balcão, sem nome. Se ainda falta entregar, informe no pedido para quando e onde.`;
  if (order.liberacaoNecessaria || order.liberacaoPendente)
    return `${documentLabel(order)} tem desconto ou preço que ainda precisa de liberação.`;
  return "";
}
function demandLoadable(order: PedidoJson): void {
  const reason = obstacle(order);
  if (reason) throw invalid(reason, "ordersIds");
}

// --- The register

/** Updates the names of driver and other people from their records. */
function withPeople(context: Context, shipment: ShipmentJson): ShipmentJson {
  const nameOf = (id: string | undefined, typed: string | undefined) =>
    id ? (context.records(PersonSchema).find(id)?.name ?? typed) : "";
  return {
    ...shipment,
    carrierName: nameOf(shipment.carrierPersonId, shipment.carrierName),
    driverName: nameOf(shipment.driverPersonId, shipment.driverName),
  };
}

/** Copies the shipment's carrier to its orders. */
function passCarrier(
  context: Context,
  { carrierPersonId = "", carrierName = "" }: ShipmentJson,
  ids: readonly string[],
): void {
  if (!carrierPersonId) return;
  for (const id of ids) {
    changeOrder(
      context,
      id,
      (order) =>
        isOver(order) || order.delivery?.carrierPersonId === carrierPersonId
          ? order
          : withCarrier(order, carrierPersonId, carrierName),
      { right: null },
    );
  }
}

export function create(
  context: Context,
  { carrierPersonId, carrierName, driverPersonId, driverName, vehiclePlate, notes, externalShipmentCode }: ShipmentJson,
): ShipmentJson {
  const given = {
    carrierPersonId: carrierPersonId || (driverPersonId ? "" : configOf(context).defaultCarrierPersonId),
    carrierName,
    driverPersonId,
    driverName,
    vehiclePlate,
    notes,
    externalShipmentCode,
  };
  return shipments(context).create({
    ...withPeople(context, given),
    number: shipments(context).nextNumber("number", {}),
  });
}

rule(method.create, ({ shipment = {} }, context) => ({
  shipment: context.transaction(() => create(context, shipment)),
}));

rule(method.update, (request, context, generic) =>
  context.transaction(() => {
    const before = shipments(context).get(request.id!);
    const { shipment = {} } = generic(request);
    const named = withPeople(context, shipment);
    const isSame = named.carrierName === shipment.carrierName && named.driverName === shipment.driverName;
    const stored = isSame ? shipment : shipments(context).update(shipment.id!, named, { version: false });
    if (stored.carrierPersonId !== before.carrierPersonId && !hasLeft(stored))
      passCarrier(
        context,
        stored,
        (stored.orders ?? []).map(({ orderId = "" }) => orderId),
      );
    return { shipment: shipments(context).get(stored.id!) };
  }),
);

rule(method.delete, (request, context, generic) => {
  const { status, orders: loaded = [], number } = shipments(context).get(request.id!);
  if (loaded.length && status !== "CANCELLED")
    throw invalid(`O carregamento nº ${number} tem pedidos. Retire os pedidos ou cancele o despacho antes de excluir.`);
  return generic(request);
});

rule(method.list, (request, context, generic) => {
  const { ordersIds = [], ids = [] } = request;
  if (!ordersIds.length) {
    const answer = generic(request);
    // Leave out the orders in long lists, which would be megabytes.
    return ids.length || request.filter?.ids?.length
      ? answer
      : {
          ...answer,
          shipmentList: answer.shipmentList?.map(({ orders: _orders, cuts: _cuts, ...shipment }) => shipment),
        };
  }
  const found = trucksOf(context, ordersIds).map(({ id = "" }) => id);
  const wanted = ids.length ? found.filter((id) => ids.includes(id)) : found;
  return wanted.length ? generic({ ...request, ordersIds: [], ids: wanted }) : { shipmentList: [] };
});

// --- Loading

const loadedItem = (line: NonNullable<PedidoJson["produtos"]>[number], quantity: number): ShipmentOrderItemJson => ({
  orderItemId: line.id,
  quantity,
  productId: productIdOf(line),
  name: line.nome,
  unit: line.un,
});

const loadedOrder = (
  context: Context,
  order: PedidoJson,
  items: ShipmentOrderItemJson[],
  before?: ShipmentOrderJson,
  at?: string,
): ShipmentOrderJson => ({
  trackingCode: makeLink(context, "tracking", { orderId: order.id! }, { days: Infinity, same: order.id! }),
  events: [trackingEvent("PENDING", at)],
  ...before,
  ...factsNow(context, order),
  items,
});

/** Loads orders with the given quantities; an order that is loaded already is replaced, not added. */
export function load(
  context: Context,
  id: string,
  ordersIds: readonly string[],
  items: readonly AddOrderItemInputJson[] = [],
  at?: string,
): ShipmentJson {
  return context.transaction(() => {
    const shipment = shipments(context).get(id);
    demandLoading(shipment);
    const ids = [...new Set([...ordersIds, ...items.map(({ orderId = "" }) => orderId)])].filter(Boolean);
    if (!ids.length) throw invalid("Escolha os pedidos do carregamento.", "ordersIds");
    const production = productionFor(context, ids);
    passCarrier(context, shipment, ids);
    const known = new Map((shipment.orders ?? []).map((one) => [one.orderId!, one]));
    for (const orderId of ids) {
      const order = readOrder(context, orderId);
      demandLoadable(order);
      const own = items.filter((item) => item.orderId === orderId);
      const before = known.get(orderId);
      const lines = order.produtos ?? [];
      if (own.some(({ orderItemId }) => !lines.some((line) => line.id === orderItemId)))
        throw invalid(
          `Um item do ${documentLabel(order).toLowerCase()} foi excluído. Escolha o pedido de novo.`,
          "items",
        );
      // Load at most what the page offers.
      const of = whereabouts(context, order, { exceptTruck: id, production });
      const loaded = lines.flatMap((line) => {
        const { toLoad: rest, made, returned } = of(line.id);
        const asked = own.length ? own.findLast(({ orderItemId }) => orderItemId === line.id)?.quantity : rest;
        if (asked === undefined) return before?.items?.filter(({ orderItemId }) => orderItemId === line.id) ?? [];
        const quantity = rounded(Number(asked));
        if (quantity < 0) throw invalid(`Informe quanto carregar de ${line.nome}.`, "items");
        if (quantity > rest) {
          throw new Refusal(
            409,
            "NOT_ENOUGH_LEFT",
            `${documentLabel(order)}: de ${line.nome} ${rest ? `só restam ${quantityText(rest)} para carregar` : "não resta nada para carregar"}. O resto ${made === undefined ? "" : "ainda não foi produzido, ou "}${returned ? "foi devolvido, ou " : ""}já está em outro carregamento.`,
          );
        }
        return quantity > 0 ? [loadedItem(line, quantity)] : [];
      });
      if (!loaded.length) {
        if (!own.length) throw invalid(`${documentLabel(order)} não tem mais nada para carregar.`, "ordersIds");
        known.delete(orderId);
        continue;
      }
      const blocked = whyBlocked(
        context,
        order,
        loaded.map(({ orderItemId = "" }) => orderItemId),
      );
      if (blocked) throw new Refusal(409, "LOTE_INDISPONIVEL", blocked);
      known.set(orderId, loadedOrder(context, order, loaded, before, at));
    }
    // Loading anything resets the check of the shipment.
    return storeShipment(context, { ...shipment, dispatchStatus: undefined, orders: [...known.values()] });
  });
}

rule(method.addOrders, ({ id = "", ordersIds = [], items = [] }, context) => ({
  shipment: load(context, id, ordersIds, items),
}));

rule(method.removeOrders, ({ id = "", ordersIds = [] }, context) => ({
  shipment: context.transaction(() => {
    const shipment = shipments(context).get(id);
    const gone = new Set(ordersIds);
    const kept = (shipment.orders ?? []).filter(({ orderId = "" }) => !gone.has(orderId));
    // The orders were removed already.
    if (kept.length === (shipment.orders ?? []).length) return shipment;
    demandLoading(shipment);
    return storeShipment(context, { ...shipment, dispatchStatus: undefined, orders: kept });
  }),
}));

/** Reduces a product in the shipment, beginning with the order loaded last. The sales orders keep their quantities. */
rule(method.cutProduct, ({ id = "", productId = "", quantity = 0 }, context) => ({
  shipment: context.transaction(() => {
    const shipment = shipments(context).get(id);
    demandLoading(shipment);
    const isOf = (item: ShipmentOrderItemJson) => (item.productId || item.orderItemId) === productId;
    const held = rounded(
      (shipment.orders ?? [])
        .flatMap(({ items = [] }) => items.filter(isOf))
        .reduce((sum, item) => sum + Number(item.quantity ?? 0), 0),
    );
    let missing = rounded(Number(quantity));
    if (!(missing > 0)) throw invalid("Informe a quantidade a ser cortada.", "quantity");
    if (missing > held) throw invalid(`O carregamento só tem ${quantityText(held)} deste produto.`, "quantity");
    const cuts = [...(shipment.cuts ?? [])];
    const next = (shipment.orders ?? []).toReversed().map((order) => ({
      ...order,
      items: (order.items ?? [])
        .toReversed()
        .map((item) => {
          const cut = isOf(item) ? Math.min(missing, Number(item.quantity ?? 0)) : 0;
          if (!cut) return item;
          missing = rounded(missing - cut);
          cuts.push({ shipmentId: id, productId, item: { ...item, quantity: cut } });
          return { ...item, quantity: rounded(Number(item.quantity) - cut) };
        })
        .filter((item) => Number(item.quantity) > 0)
        .toReversed(),
    }));
    return storeShipment(context, {
      ...shipment,
      dispatchStatus: undefined,
      cuts,
      orders: next.filter(({ items }) => items.length).toReversed(),
    });
  }),
}));

/** Imports shipments of another system; those with a known code are skipped. */
rule(method.import, ({ shipments: given = [] }, context) => ({
  imported: context.transaction(
    () =>
      given.filter((shipment) => {
        const { externalShipmentCode, orders: loaded = [] } = shipment;
        if (externalShipmentCode && shipments(context).exists({ match: { externalShipmentCode } })) return false;
        const { id = "" } = create(context, shipment);
        const items = loaded.flatMap(({ orderId, items: own = [] }) =>
          own.map(({ orderItemId, quantity }) => ({ orderId, orderItemId, quantity })),
        );
        if (loaded.length)
          load(
            context,
            id,
            loaded.map(({ orderId = "" }) => orderId),
            items,
          );
        return true;
      }).length,
  ),
}));

// --- On the road

/** Why the order's goods cannot leave as loaded; empty if they can. If two shipments have too much of them, the first one may leave. */
function excess(context: Context, order: PedidoJson, items: readonly ShipmentOrderItemJson[], asked: Asked): string {
  const of = whereabouts(context, order, asked);
  const item = items.find(({ orderItemId, quantity }) => rounded(Number(quantity)) > of(orderItemId).toLeave);
  if (!item) return "";
  const { ordered, toLeave, made = Infinity, returned } = of(item.orderItemId);
  const label = documentLabel(order);
  if (Number(item.quantity) > ordered) return `${label} tem menos itens do que foi carregado. Carregue-o de novo.`;
  if (made < ordered - returned)
    return `${label}: de ${item.name} só há ${quantityText(toLeave)} prontos para este carregamento.`;
  return `${label}: de ${item.name} só ${quantityText(toLeave)} ainda ${toLeave === 1 ? "pode" : "podem"} sair, pois o resto ${returned ? "foi devolvido, ou " : ""}saiu em outro carregamento. Carregue-o de novo.`;
}

const refused = new Set(["REJEITADA", "DENEGADA", "INCONSISTENTE"]);

/** Goods without a valid note are held on the road; orders for which nobody has issued one may go. */
function noteObstacle(order: PedidoJson): string {
  if (goodsNoteOn(order)?.situacao === "AUTORIZADA") return "";
  const note = notesOn(order).find(
    ({ kind, situacao }) => (kind === "nfe" && situacao === "PENDENTE") || (kind !== "nfse" && refused.has(situacao)),
  );
  if (!note) return "";
  const state = note.situacao === "PENDENTE" ? "ainda espera a resposta da SEFAZ" : "não foi autorizada";
  return `A nota do pedido nº ${order.numero} ${state}.`;
}

function demandReady(context: Context, shipment: ShipmentJson): void {
  demandOpen(shipment);
  const { orders: loaded = [], carrierPersonId, driverPersonId } = shipment;
  if (!loaded.length) throw invalid("O carregamento está vazio. Carregue os pedidos primeiro.");
  if (!carrierPersonId && !driverPersonId) throw invalid("Escolha a transportadora ou o motorista do carregamento.");
  const production = productionFor(
    context,
    loaded.map(({ orderId = "" }) => orderId),
  );
  const reasons = loaded
    .map(({ orderId = "", orderNumber, items = [] }) => {
      const order = orders(context).find(orderId);
      if (!order) return `O pedido nº ${orderNumber} foi excluído.`;
      return (
        obstacle(order) ||
        noteObstacle(order) ||
        excess(context, order, items, { exceptTruck: shipment.id, production }) ||
        whyBlocked(
          context,
          order,
          items.map(({ orderItemId = "" }) => orderItemId),
        )
      );
    })
    .filter(Boolean);
  if (reasons.length)
    throw invalid(`${reasons.slice(0, 5).join(" ")}${reasons.length > 5 ? ` E mais ${reasons.length - 5}.` : ""}`);
}

export const check = (context: Context, id: string): ShipmentJson =>
  context.transaction(() => {
    const shipment = shipments(context).get(id);
    if (shipment.dispatchStatus === "CHECKED") return shipment;
    demandLoading(shipment);
    demandReady(context, shipment);
    return storeShipment(context, withPresentFacts(context, { ...shipment, dispatchStatus: "CHECKED" }));
  });
rule(method.check, ({ id = "" }, context) => ({ shipment: check(context, id) }));

/** The expected time of arrival: minutes within the company's city, days elsewhere. */
function expectedFor(context: Context, { city = "" }: ShipmentOrderJson, from: number): string | undefined {
  const { slaDeliveryMinutes = 0, slaLongHaulDays = 0 } = configOf(context);
  const plain = (text = "") => fold(text.trim());
  const isNear = !city || plain(city) === plain(context.orgs.find(context.orgId)?.endCidade);
  const after = isNear ? slaDeliveryMinutes * 60_000 : slaLongHaulDays * DAY;
  return after ? new Date(from + after).toISOString() : undefined;
}

/**
 * Copies a step of the shipment to its orders and their stages, except cancelled ones. Answers the former stages of those
 * that were moved.
 */
function noteStep(
  context: Context,
  shipment: ShipmentJson,
  loaded: readonly ShipmentOrderJson[],
  status: "OUT_FOR_DELIVERY" | "RETURNED",
  at: string,
): Map<string, string> {
  const before = new Map<string, string>();
  for (const one of loaded) {
    const { orderId = "", stageBeforeDeparture } = one;
    const saleId = saleOnTruck(one);
    if (!orders(context).find(saleId)) continue;
    const step = (order: PedidoJson): PedidoJson => {
      if (isOver(order)) return order;
      const noted = withDeliveryStep(order, shipment, status, at);
      if (status === "RETURNED") return backFromRoad(context, noted, shipment, stageBeforeDeparture);
      const moved = intoRoad(context, noted);
      if (moved !== noted) before.set(orderId, order.acompanhamento?.id ?? "");
      return moved;
    };
    changeOrder(context, saleId, step, { right: null });
  }
  return before;
}

/** Sends a shipment off. Customers are notified if `words` are given. */
export const depart = (context: Context, id: string, words: readonly Words[], now = Date.now()): ShipmentJson =>
  context.transaction(() => {
    const shipment = shipments(context).get(id);
    // Departed already: a second click, or a retry after a lost answer.
    if (shipment.dispatchStatus === "IN_TRANSIT") return shipment;
    demandLoading(shipment);
    if (shipment.dispatchStatus !== "CHECKED") throw invalid("Confira o carregamento antes da saída.");
    demandReady(context, shipment);
    const dispatchedAt = new Date(now).toISOString();
    // Store the shipment before its orders, whose stock depends on it.
    const current = withPresentFacts(context, shipment);
    const leaving = storeShipment(
      context,
      {
        ...current,
        dispatchStatus: "IN_TRANSIT",
        dispatchedAt,
        orders: current.orders!.map((order) => ({ ...order, deliveryStatus: "OUT_FOR_DELIVERY" })),
      },
      { version: false },
    );
    const before = noteStep(context, leaving, leaving.orders!, "OUT_FOR_DELIVERY", dispatchedAt);
    const fresh = shipments(context).get(id);
    const loaded = fresh.orders!.map((order): ShipmentOrderJson => {
      const next: ShipmentOrderJson = {
        ...order,
        stageBeforeDeparture: before.get(order.orderId!),
        expectedDelivery: expectedFor(context, order, now),
        events: [...(order.events ?? []), trackingEvent("OUT_FOR_DELIVERY", dispatchedAt)],
      };
      const isTold = before.has(order.orderId!) && isToldByStage(context, saleOnTruck(order));
      return { ...next, noticeFailure: isTold ? "" : tellCustomer(context, next, words) };
    });
    return storeShipment(context, { ...fresh, orders: loaded });
  });
rule(method.startTransit, async ({ id = "" }, context) => {
  const words = await wordsFor(context, "DISPATCHED");
  return { shipment: depart(context, id, words) };
});

const billed = defineEvent({
  key: "logistica.carregamento.faturado_voltou",
  name: "Pedido faturado voltou com o carregamento",
  description: "A mercadoria não foi entregue, e a cobrança continua",
  group: "vendas",
  permission: "vendas.pedido.altera",
  hasGroups: true,
});

/** The bill of goods that came back goes on until somebody delivers them after all, or cancels the order. */
export function tellBilled(context: Context, { number }: ShipmentJson, order: PedidoJson | undefined): void {
  if (order?.situacao !== "FECHADO") return;
  notify(context, {
    event: billed,
    title: `${documentLabel(order)} voltou, e já está faturado`,
    body: `${[order.pessoa?.nome, formataDinheiro(order.valorTotal)].filter(Boolean).join(" · ")}. A mercadoria voltou com o carregamento nº ${number}. Entregue de novo, cancele o pedido ou gere a devolução.`,
    actionUrl: documentPath(order),
    priority: "PRIORITY_HIGH",
  });
}

/** Who was out gets his goods with one of the next trucks. */
const DAYS_TO_BRING = 3;

everyDay((context) => {
  const days = [lastDayOfWork(context) ?? addDays(today(), -1), today()];
  const [from = "", until = ""] = days.map((day) => startOf(addDays(day, -DAYS_TO_BRING)));
  const conditions = between("completedAt", from, until);
  for (const shipment of shipments(context).list({ match: { dispatchStatus: "COMPLETED" }, conditions }))
    for (const one of shipment.orders ?? []) {
      const order = one.deliveryStatus === "RETURNED" ? orders(context).find(saleOnTruck(one)) : undefined;
      if (!order || order.dataHoraEntrega) continue;
      const of = whereabouts(context, order);
      if (order.produtos?.some(({ id }) => of(id).toLoad > 0)) tellBilled(context, shipment, order);
    }
});

const failed = defineEvent({
  key: "logistica.entrega.nao_feita",
  name: "Entregas que não aconteceram",
  description: "Quanto voltou com cada entregador, porque o cliente não recebeu: só no resumo da semana",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

/** Nobody but the driver knows whether the customer was there, whoever records it, and what comes back is loaded once more. */
export function tellFailed(context: Context, shipment: ShipmentJson, one: ShipmentOrderJson, reason: string): void {
  const order = orders(context).find(saleOnTruck(one));
  if (!order) return;
  tellOfDay(context, failed, "em entregas que não aconteceram", {
    ...failureOf(order, shipment, reason),
    actionUrl: documentPath(order),
    callsNobody: true,
    by: driverOf(context, shipment),
  });
}

const UNRECORDED = "sem registro";

const failureOf = (order: PedidoJson, { number }: ShipmentJson, reason: string) => ({
  what: `${documentLabel(order)}, carregamento nº ${number}: ${reason}`,
  amount: toCents(order.valorTotal),
});

/** The customer has got his goods after all, and owes them: the word of the week no longer counts them against the driver. */
export function takeBackFailed(
  context: Context,
  shipment: ShipmentJson,
  { attempts = [], ...one }: ShipmentOrderJson,
): void {
  const order = orders(context).find(saleOnTruck(one));
  const { id: userId = "" } = driverOf(context, shipment) ?? {};
  if (!order) return;
  const atEnd = { failureReason: UNRECORDED, attemptedAt: shipment.completedAt };
  for (const { failureReason, attemptedAt: at } of [...attempts, atEnd])
    if (failureReason && at) untell(context, { ...failureOf(order, shipment, failureReason), userId, at });
}

/** Who answers for what was on the road: the driver, or else the carrier; as a user if he is one. */
function driverOf(context: Context, { driverPersonId, carrierPersonId }: ShipmentJson): UserJson | undefined {
  const {
    id,
    name,
    usuarioId = "",
  } = context.records(PersonSchema).find(driverPersonId || carrierPersonId || "") ?? {};
  return context.users.find(usuarioId) ?? (id ? { id, name } : undefined);
}

/** Returns undelivered goods to the company. Customers without any attempt are told now that their goods will come later. */
function bringBack(context: Context, ended: ShipmentJson, at: string, words: readonly Words[]): ShipmentJson {
  const loaded = ended.orders ?? [];
  const back = loaded.filter(({ deliveryStatus }) => deliveryStatus !== "DELIVERED" && deliveryStatus !== "RETURNED");
  const isWaiting = (one: ShipmentOrderJson) => {
    const sale = orders(context).find(saleOnTruck(one));
    return one.deliveryStatus === "OUT_FOR_DELIVERY" && sale && !isOver(sale);
  };
  const next = loaded.map((order): ShipmentOrderJson =>
    back.includes(order)
      ? {
          ...order,
          deliveryStatus: "RETURNED",
          events: [...(order.events ?? []), trackingEvent("RETURNED", at)],
          ...(isWaiting(order) && { noticeFailure: tellCustomer(context, order, words) }),
        }
      : order,
  );
  const stored = storeShipment(context, { ...ended, orders: next });
  noteStep(context, stored, back, "RETURNED", at);
  // Who records nothing may have been paid as well.
  for (const one of back) if (one.deliveryStatus === "OUT_FOR_DELIVERY") tellFailed(context, stored, one, UNRECORDED);
  return shipments(context).get(stored.id!);
}

/** Ends a trip; undelivered goods can leave with another shipment. */
export const complete = (
  context: Context,
  id: string,
  words: readonly Words[],
  completedAt = new Date().toISOString(),
): ShipmentJson =>
  context.transaction(() => {
    const shipment = shipments(context).get(id);
    if (shipment.dispatchStatus === "COMPLETED") return shipment;
    demandOpen(shipment);
    if (shipment.dispatchStatus !== "IN_TRANSIT") throw invalid("Só um carregamento que saiu pode ser concluído.");
    return bringBack(context, { ...shipment, dispatchStatus: "COMPLETED", completedAt }, completedAt, words);
  });
rule(method.complete, async ({ id = "" }, context) => {
  const words = await wordsFor(context, "FAILED");
  return { shipment: complete(context, id, words) };
});

export const cancelDispatch = (context: Context, id: string, reason: string, words: readonly Words[]): ShipmentJson =>
  context.transaction(() => {
    const shipment = shipments(context).get(id);
    if (shipment.status === "CANCELLED") return shipment;
    if (!reason.trim()) throw invalid("Informe o motivo do cancelamento.", "reason");
    if (shipment.dispatchStatus === "COMPLETED") throw invalid("O carregamento já foi concluído.");
    if (shipment.orders?.some(({ deliveryStatus }) => deliveryStatus === "DELIVERED"))
      throw invalid("Parte do carregamento já foi entregue. Conclua o carregamento: o que não foi entregue volta.");
    const cancelled: ShipmentJson = {
      ...shipment,
      status: "CANCELLED",
      dispatchStatus: "CANCELLED",
      cancelReason: reason.trim(),
    };
    return hasLeft(shipment)
      ? bringBack(context, cancelled, new Date().toISOString(), words)
      : storeShipment(context, cancelled);
  });
rule(method.cancelDispatch, async ({ id = "", reason = "" }, context) => {
  const words = await wordsFor(context, "FAILED");
  return { shipment: cancelDispatch(context, id, reason, words) };
});

// --- What becomes of the orders meanwhile

const changedFacts = (order: PedidoJson, before: PedidoJson) =>
  JSON.stringify(factsOf(order)) !== JSON.stringify(factsOf(before));

/** What is open of a merged order is asked for once, at the first of its stops. */
const collectedAt = (first: ShipmentOrderJson | undefined, stop: ShipmentOrderJson, merged: PedidoJson): number =>
  stop === first ? Number(factsOf(merged).toCollect) : 0;

/** Updates shipments after orders were merged: those that have left keep the number on their papers, the others are checked again. */
function followMerge(
  context: Context,
  sources: readonly PedidoJson[],
  merged: PedidoJson,
  { idOf }: JoinedLines,
): void {
  const ids = new Set(sources.map(({ id }) => id));
  const isMoved = (one: ShipmentOrderJson) => ids.has(saleOnTruck(one));
  const itemsOf = (one: ShipmentOrderJson) =>
    (one.items ?? []).map((item) => ({ ...item, orderItemId: idOf(saleOnTruck(one), item.orderItemId) }));
  for (const truck of trucksOf(
    context,
    [...ids].flatMap((id) => id ?? []),
  )) {
    const { status, orders: loaded = [] } = truck;
    if (status === "CANCELLED") continue;
    if (hasLeft(truck)) {
      const next = loaded.map((one) =>
        isMoved(one)
          ? {
              ...one,
              items: itemsOf(one),
              mergedInto: merged.id,
              toCollect: collectedAt(loaded.find(isMoved), one, merged),
            }
          : one,
      );
      storeShipment(context, { ...truck, orders: next }, { version: false });
      continue;
    }
    const own = loaded.filter((one) => isMoved(one) || one.orderId === merged.id);
    const one = loadedOrder(
      context,
      merged,
      own.flatMap(itemsOf),
      own.find(({ orderId }) => orderId === merged.id),
    );
    const next = loaded.flatMap((other) => (other === own[0] ? one : own.includes(other) ? [] : other));
    storeShipment(context, { ...truck, dispatchStatus: undefined, orders: next }, { version: false });
  }
}

/** The way back: trucks that wait take the parts of a merged order again, and are checked anew. */
function followSeparation(context: Context, merged: PedidoJson, parts: readonly PedidoJson[]): void {
  for (const truck of trucksOf(context, [merged.id!])) {
    const { status, orders: loaded = [] } = truck;
    if (status === "CANCELLED" || hasLeft(truck)) continue;
    const next = loaded.flatMap((one) =>
      one.orderId !== merged.id
        ? one
        : parts.flatMap((part) => {
            const items = one.items?.filter((item) => part.produtos?.some(({ id }) => id === item.orderItemId));
            return items?.length ? loadedOrder(context, part, items) : [];
          }),
    );
    storeShipment(context, { ...truck, dispatchStatus: undefined, orders: next }, { version: false });
  }
}

/** Whether somebody has just said that the customer has the goods. He may have confirmed an earlier part already. */
const isHandedOver = (order: PedidoJson, before: PedidoJson): boolean =>
  Boolean(
    (order.dataHoraEntrega && !before.dataHoraEntrega) ||
    (order.confirmationReceipt?.dateTime && !before.confirmationReceipt?.dateTime),
  );

/**
 * Marks goods as delivered in their shipments if a user says that the customer has them, so that the end of the trip does
 * not return them.
 */
function deliverByWord(context: Context, order: PedidoJson, before: PedidoJson): PedidoJson {
  if (!isHandedOver(order, before)) return order;
  const at = new Date().toISOString();
  const isOpen = (one: ShipmentOrderJson) => saleOnTruck(one) === order.id && isOpenDelivery(one.deliveryStatus);
  const trucks = trucksOf(context, [order.id!]).filter(
    ({ dispatchStatus, orders: loaded = [] }) => dispatchStatus === "IN_TRANSIT" && loaded.some(isOpen),
  );
  for (const truck of trucks) {
    const loaded = truck.orders!.map((one): ShipmentOrderJson =>
      isOpen(one)
        ? {
            ...one,
            deliveryStatus: "DELIVERED",
            deliveredAt: at,
            recipientName: order.confirmationReceipt?.userName ?? "",
            stageBefore: before.acompanhamento?.id,
            attempts: [...(one.attempts ?? []), { attemptedAt: at }],
            events: [...(one.events ?? []), trackingEvent("DELIVERED", at)],
          }
        : one,
    );
    storeShipment(context, { ...truck, orders: loaded });
  }
  return trucks.reduce((told, truck) => withDeliveryStep(told, truck, "DELIVERED", at), order);
}

const DAY_OF_DELIVERY = 24 * 3_600_000;
/**
 * Whether somebody of the company has just marked the delivery in the order itself. What a trip has recorded is told with it, who comes to fetch
 * his goods knows it, and so does a customer who says himself that he has them.
 */
const isNewsToCustomer = (order: PedidoJson, before: PedidoJson): boolean =>
  Boolean(order.dataHoraEntrega && !before.dataHoraEntrega && before.pessoa?.nome) &&
  Date.now() - Date.parse(order.dataHoraEntrega!) < DAY_OF_DELIVERY &&
  order.confirmationReceipt?.dateTime === before.confirmationReceipt?.dateTime &&
  keptOf(order) === keptOf(before) &&
  !beingRecorded.has(order.id!);

/** Whether the goods go to an address: one of the order, or the customer's own. */
const isBroughtHome = (order: PedidoJson): boolean => !isFetched(order) && Boolean(factsOf(order).address);

const keptOf = ({ produtos = [], valorDevolvido }: PedidoJson) =>
  JSON.stringify([produtos.map(({ id, quantidade }) => [id, quantidade]), valorDevolvido]);

joinSales("shipments", {
  merged: followMerge,
  separated: followSeparation,
  complete(context, order, before) {
    if (!before || isOver(order)) return order;
    const told = deliverByWord(context, order, before);
    // The order is delivered if its remaining goods were cancelled or returned.
    const isDone =
      !told.dataHoraEntrega && (told !== order || keptOf(order) !== keptOf(before)) && isBrought(context, told);
    return isDone ? asDelivered(context, told, new Date().toISOString()) : told;
  },
  // Copy changes of address or customer to the shipment, by which the driver goes.
  stored: (context, order, before) => {
    if (before && isNewsToCustomer(order, before) && (isBroughtHome(order) || trucksOf(context, [order.id!]).length))
      afterHandingOver(context, order.id!);
    if (!before || !changedFacts(order, before)) return;
    for (const shipment of trucksOf(context, [order.id!]))
      shipments(context).update(shipment.id!, withFacts(context, shipment, [order]), { version: false });
  },
});

/** Updates the orders' data in a shipment; after the trip their addresses stay. */
function withFacts(context: Context, shipment: ShipmentJson, changed: readonly PedidoJson[]): ShipmentJson {
  const byId = new Map(changed.map((order) => [order.id, order]));
  const isOver = shipment.dispatchStatus === "COMPLETED" || shipment.status === "CANCELLED";
  const loaded = shipment.orders?.map((one) => {
    const order = byId.get(one.orderId);
    const goesOn = isOver || order ? undefined : byId.get(one.mergedInto);
    if (goesOn) {
      const { customerName, phone, address, city, state, instructions } = factsNow(context, goesOn);
      const first = shipment.orders!.find(({ mergedInto }) => mergedInto === goesOn.id);
      const place = { customerName, phone, address, city, state, instructions };
      return { ...one, ...place, toCollect: collectedAt(first, one, goesOn) };
    }
    if (!order) return one;
    if (isOver) return { ...one, orderStatus: order.situacao, total: order.valorTotal };
    const { mergedInto, toCollect } = one;
    return { ...one, ...factsNow(context, order), ...(mergedInto && { toCollect }) };
  });
  return { ...shipment, orders: loaded };
}

export function withPresentFacts(context: Context, shipment: ShipmentJson): ShipmentJson {
  const own = (shipment.orders ?? []).flatMap(({ orderId = "" }) => orders(context).find(orderId) ?? []);
  return withFacts(context, shipment, own);
}

rule(method.synchronizeOrder, ({ id = "" }, context) => ({
  shipment: context.transaction(() =>
    shipments(context).update(id, withPresentFacts(context, shipments(context).get(id)), { version: false }),
  ),
}));

/** Refuses to cancel a fiscal note whose goods have left: a return is needed instead. */
beforeCancellingNote((context, note) => {
  for (const id of ordersOf(note)) {
    const order = orders(context).find(id);
    const of = order && onTrucks(context, order);
    const line = order?.produtos?.find((one) => of!(one.id).least > 0);
    if (!line) continue;
    const { onRoad } = of!(line.id);
    throw invalid(
      onRoad
        ? `As mercadorias da ${labelOf(note)} (${documentLabel(order!)}) estão na rua. Conclua o carregamento, e cancele a nota se elas voltarem.`
        : `As mercadorias da ${labelOf(note)} (${documentLabel(order!)}) foram entregues. Gere a nota de devolução, ou registre no carregamento que elas voltaram.`,
    );
  }
});
