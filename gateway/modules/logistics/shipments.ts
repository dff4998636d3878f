/** Storing shipments, and the data of orders in them. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  ShipmentConfigSchema,
  ShipmentLinkSchema,
  ShipmentSchema,
  type PublicTrackingEventJson,
  type ShipmentConfigJson,
  type ShipmentJson,
  type ShipmentOrderJson,
} from "#schema/shipment/shipment_pb.js";
import { fromCents, proportion, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { instructionsOf } from "../../../src/modules/orders/shared/deliveryRows.ts";
import { hasLeft, saleOnTruck } from "../../../src/modules/stock/shared/whereabouts.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { unlessRefused } from "../../core/errors.ts";
import { customerNow } from "../orders/shared/customerNow.ts";
import { withOwnPlace } from "../orders/shared/ownPlace.ts";
import { orders } from "../orders/shared/orders.ts";
import { inStage, movedOn } from "../orders/shared/stages.ts";
import { trucksOf } from "../stock/shared/whereabouts.ts";

export const shipments = (context: Context) => context.records(ShipmentSchema);
const links = (context: Context) => context.records(ShipmentLinkSchema);

export const CONFIG = "config";
export const configOf = (context: Context): ShipmentConfigJson =>
  context.records(ShipmentConfigSchema).find(CONFIG) ?? {};

/** Stores a shipment, and derives its totals and status from its orders. */
export function storeShipment(context: Context, shipment: ShipmentJson, { version = true } = {}): ShipmentJson {
  const { id = "", orders = [] } = shipment;
  const wanted = new Set(orders.flatMap((order) => [order.orderId!, saleOnTruck(order)]));
  for (const link of links(context).list({ match: { shipmentId: id } }))
    if (!wanted.delete(link.orderId!)) links(context).remove(link.id!);
  for (const orderId of wanted) links(context).create({ orderId, shipmentId: id });
  return shipments(context).update(id, { ...shipment, orderCount: orders.length }, { version });
}

/** What the driver has to collect: payments that were only entered are still to come, but for those on credit. */
export function toCollect({ divida, pagamentos = [] }: PedidoJson): number {
  const later = pagamentos.filter((payment) => payment.situacao === "LANCADO" && isOnCredit(payment.tipoPagamento));
  return fromCents(Math.max(0, toCents(divida) - toCents(sum(later.map(({ valorPago }) => valorPago)))));
}

export const isBack = ({ deliveryStatus }: ShipmentOrderJson) =>
  deliveryStatus === "RETURNED" || deliveryStatus === "DELIVERY_FAILED";

/**
 * What this driver asks for at the door, of each of his orders. Where several trucks bring an order, each asks for the goods that it
 * has, or the customer would be asked for all of it each time; what is paid already covers those that came first.
 */
export function askedBy(
  context: Context,
  { id, orders: own = [] }: ShipmentJson,
): (one: ShipmentOrderJson) => number | undefined {
  const ids = own.flatMap(({ orderId, mergedInto }) => (orderId && !mergedInto ? orderId : []));
  const trucks = trucksOf(context, ids)
    .filter(hasLeft)
    .toSorted(
      (a, b) => (a.dispatchedAt ?? "").localeCompare(b.dispatchedAt ?? "") || Number(a.number) - Number(b.number),
    );
  return (one) => {
    const order = one.toCollect && !one.mergedInto ? orders(context).find(one.orderId!) : undefined;
    return order ? shareOf(order, toCents(one.toCollect), trucks, id) : one.toCollect;
  };
}

/** What the goods on one of its trucks cost, of what is to be collected for the order. */
function shareOf(order: PedidoJson, toCollect: Cents, trucks: readonly ShipmentJson[], id?: string): number {
  const isOwn = (one: ShipmentOrderJson) => one.orderId === order.id;
  const { produtos = [], valorTotal } = order;
  // A note may have added taxes to the price.
  const whole = Math.max(toCents(valorTotal), toCollect);
  const trips = trucks.filter(({ orders: loaded = [] }) => loaded.some((one) => isOwn(one) && !isBack(one)));
  const worthUntil = (count: number): Cents => {
    const items = trips
      .slice(0, count)
      .flatMap(({ orders: loaded = [] }) => loaded.filter(isOwn))
      .flatMap((one) => one.items ?? []);
    const brought = produtos.map((line) => {
      const own = items.filter(({ orderItemId }) => orderItemId === line.id);
      return { line, quantity: own.reduce((sum, { quantity = 0 }) => sum + quantity, 0) };
    });
    // With the last goods comes all else, such as freight.
    if (brought.every(({ line, quantity }) => quantity >= Number(line.quantidade))) return whole;
    return brought.reduce(
      (cents, { line, quantity }) => cents + proportion(toCents(line.valorTotal), quantity, Number(line.quantidade)),
      0,
    );
  };
  const paid = whole - toCollect;
  const place = trips.findIndex((one) => one.id === id);
  if (place < 0) return fromCents(toCollect);
  return fromCents(Math.max(0, worthUntil(place + 1) - paid) - Math.max(0, worthUntil(place) - paid));
}

/** The order's data as stored in a shipment. */
export function factsOf(order: PedidoJson): ShipmentOrderJson {
  const { id, numero, situacao, pessoa = {}, valorTotal, delivery } = order;
  const other = delivery?.address?.address ? delivery.address : undefined;
  const [street, number, complement, neighborhood, city, state] = other
    ? [other.address, other.number, other.complement, other.neighborhood, other.city, other.state]
    : [pessoa.endEndereco, pessoa.endNumero, pessoa.endComplemento, pessoa.endBairro, pessoa.endCidade, pessoa.endUf];
  return {
    orderId: id,
    orderNumber: numero,
    orderStatus: situacao,
    customerName: pessoa.nome,
    phone: pessoa.telefone,
    total: valorTotal,
    toCollect: toCollect(order),
    instructions: instructionsOf(delivery),
    address: [[street, number].filter(Boolean).join(", "), complement, neighborhood].filter(Boolean).join(" - "),
    city,
    state,
  };
}

/** Whether the customer comes for the goods, as for glasses and repaired things that no address was written for. */
export function isFetched({ tipo, otica, consumptionControl, delivery = {} }: PedidoJson): boolean {
  if (delivery.pickupLocationName || delivery.deliveryMethod === "DELIVERY_METHOD_PICKUP") return true;
  return !delivery.address?.address && Boolean(tipo !== "ped" || otica || consumptionControl?.number);
}

/** Details of the event by which a sale at the counter got its customer afterwards. */
export const soldUnnamed = { vendidoSemNome: true };

/** Whether nobody had a name to whom a truck could bring it, nor has asked for that since. */
export const isWithoutAddressee = ({ events = [], delivery, previsaoEntrega }: PedidoJson): boolean =>
  !delivery?.address?.address &&
  !previsaoEntrega &&
  events.some(({ details }) => details === JSON.stringify(soldUnnamed));

/** The same for a truck that is yet to go there: the customer may have moved since he ordered. */
export const factsNow = (context: Context, order: PedidoJson): ShipmentOrderJson =>
  factsOf(withOwnPlace({ ...order, pessoa: customerNow(context, order.pessoa) }, order));

const words: Record<NonNullable<ShipmentOrderJson["deliveryStatus"]>, string> = {
  PENDING: "O pedido está sendo preparado.",
  OUT_FOR_DELIVERY: "O pedido está a caminho do endereço.",
  DELIVERED: "O pedido chegou.",
  DELIVERY_FAILED: "A entrega não foi possível desta vez.",
  RETURNED: "O pedido voltou para a loja.",
};
export const trackingEvent = (
  status: NonNullable<ShipmentOrderJson["deliveryStatus"]>,
  eventAt = new Date().toISOString(),
): PublicTrackingEventJson => ({ eventAt, status, description: words[status] });

/** Copies a delivery step to the order, for users who cannot see shipments. */
export const withDeliveryStep = (
  order: PedidoJson,
  { number }: ShipmentJson,
  status: NonNullable<ShipmentOrderJson["deliveryStatus"]>,
  timestamp: string,
): PedidoJson => ({
  ...order,
  delivery: {
    ...order.delivery,
    statusHistory: [
      ...(order.delivery?.statusHistory ?? []),
      { status, description: `Carregamento nº ${number}`, timestamp },
    ],
  },
});

/** Sales whose delivery is just being recorded with its trip, which tells the customer. */
export const beingRecorded = new Set<string>();

/** The order as delivered: with the time, and in the stage for that if the company has one. */
export function asDelivered(context: Context, order: PedidoJson, at: string): PedidoJson {
  // Set the time first: if recorded offline, the delivery was before the change of stage.
  const delivered = { ...order, dataHoraEntrega: order.dataHoraEntrega ?? at };
  return unlessRefused(() => inStage(context, delivered, { code: "ENTREGUE" })) ?? delivered;
}

const ON_ROAD = "EM_ROTA";
export const intoRoad = (context: Context, order: PedidoJson): PedidoJson => movedOn(context, order, ON_ROAD);

/** An order's data in all of its shipments, the last one first, which knows the stage before it. */
export const tripsOf = (context: Context, orderId: string): ShipmentOrderJson[] =>
  trucksOf(context, [orderId])
    .toSorted((a, b) => Number(b.number) - Number(a.number))
    .flatMap(({ orders = [] }) => orders.filter((one) => saleOnTruck(one) === orderId));

/** Moves an undelivered order back to its former stage, unless somebody has moved it since or another shipment has the rest. */
export function backFromRoad(context: Context, order: PedidoJson, { id }: ShipmentJson, ownStage = ""): PedidoJson {
  const isOnOther = () =>
    trucksOf(context, [order.id!]).some(
      (other) =>
        other.id !== id &&
        other.dispatchStatus === "IN_TRANSIT" &&
        other.orders?.some((one) => saleOnTruck(one) === order.id && one.deliveryStatus === "OUT_FOR_DELIVERY"),
    );
  if (order.acompanhamento?.code !== ON_ROAD || isOnOther()) return order;
  const stage =
    ownStage ||
    tripsOf(context, order.id!).find(({ stageBeforeDeparture }) => stageBeforeDeparture)?.stageBeforeDeparture;
  // The former stage may be deleted by now.
  return (stage && unlessRefused(() => inStage(context, order, { id: stage }))) || order;
}
