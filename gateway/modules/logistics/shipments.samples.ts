/** Shipments in every state, with orders that were sold before. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { ShipmentJson, ShipmentOrderJson } from "#schema/shipment/shipment_pb.js";
import { makeLink } from "../../core/access/links.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { DRIVER } from "../identity/shared/sampleUsers.ts";
import { factsOf, shipments, storeShipment, trackingEvent } from "./shipments.ts";

export const demoOnly = true;
export const after = ["person", "soldDocuments"];

const HOUR = 3_600_000;
const trips: {
  count: number;
  hours: number;
  state: ShipmentJson;
  step: (place: number) => ShipmentOrderJson["deliveryStatus"];
}[] = [
  {
    count: 4,
    hours: 52,
    state: { dispatchStatus: "COMPLETED" },
    step: (place) => (place === 3 ? "RETURNED" : "DELIVERED"),
  },
  {
    count: 5,
    hours: 3,
    state: { dispatchStatus: "IN_TRANSIT" },
    step: (place) => (place ? "OUT_FOR_DELIVERY" : "DELIVERED"),
  },
  { count: 3, hours: 0, state: { dispatchStatus: "CHECKED" }, step: () => undefined },
  { count: 2, hours: 0, state: {}, step: () => undefined },
  {
    count: 2,
    hours: 30,
    state: { status: "CANCELLED", dispatchStatus: "CANCELLED", cancelReason: "O caminhão quebrou antes da saída" },
    step: () => undefined,
  },
];

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const people = context.records(PersonSchema).list();
  const withRole = (role: string) =>
    people.filter(
      ({ status, tags = [] }) => status === "PERSON_STATUS_ACTIVE" && tags.some(({ value }) => value === role),
    );
  const [drivers, carriers] = [withRole("driver"), withRole("transporter")];
  // The one whose truck is on the road signs in on his phone.
  const account = context.users.list().find(({ name }) => name === DRIVER);
  const ON_ROAD = 1 % Math.max(1, drivers.length);
  if (account && drivers[ON_ROAD]) {
    drivers[ON_ROAD] = context
      .records(PersonSchema)
      .update(
        drivers[ON_ROAD].id!,
        { ...drivers[ON_ROAD], name: account.name, usuarioId: account.id, usuarioNome: account.name },
        { version: false },
      );
  }
  const open = context
    .records(PedidoSchema)
    .list({
      match: { tipo: "ped", situacao: "PENDENTE" },
      orderBy: [{ fieldName: "numero", direction: "DESC" }],
      limit: 60,
    })
    .filter(
      ({ produtos = [], dataHoraEntrega, liberacaoNecessaria, liberacaoPendente }) =>
        produtos.length && !dataHoraEntrega && !liberacaoNecessaria && !liberacaoPendente,
    );
  trips.forEach(({ count, hours, state, step }, index) => {
    const chosen = open.splice(0, count);
    if (!chosen.length) return;
    const left = new Date(Date.now() - hours * HOUR).toISOString();
    const hasLeft = state.dispatchStatus === "IN_TRANSIT" || state.dispatchStatus === "COMPLETED";
    const [driver, carrier] = [
      drivers[index % Math.max(1, drivers.length)],
      carriers[index % Math.max(1, carriers.length)],
    ];
    const shipment = shipments(context).create({
      number: shipments(context).nextNumber("number", {}),
      driverPersonId: driver?.id,
      driverName: driver?.name,
      carrierPersonId: carrier?.id,
      carrierName: carrier?.name,
      vehiclePlate: `FRT${index}B4${index}`,
    });
    const orders = chosen.map((order, place): ShipmentOrderJson => {
      const deliveryStatus = step(place);
      const steps = [
        trackingEvent("PENDING", new Date(Date.parse(left) - HOUR).toISOString()),
        ...(hasLeft ? [trackingEvent("OUT_FOR_DELIVERY", left)] : []),
        ...(deliveryStatus && deliveryStatus !== "OUT_FOR_DELIVERY"
          ? [trackingEvent(deliveryStatus, new Date(Date.parse(left) + 2 * HOUR).toISOString())]
          : []),
      ];
      return {
        ...factsOf(order),
        deliveryStatus,
        events: steps,
        trackingCode: makeLink(context, "tracking", { orderId: order.id! }, { days: Infinity, same: order.id! }),
        recipientName: deliveryStatus === "DELIVERED" ? order.pessoa?.nome : "",
        attempts: deliveryStatus === "RETURNED" ? [{ attemptedAt: left, failureReason: "Ninguém no endereço" }] : [],
        items: order.produtos!.map(({ id, quantidade, produtoId, variationProductId, nome, un }) => ({
          orderItemId: id,
          quantity: Number(quantidade),
          productId: variationProductId || produtoId,
          name: nome,
          unit: un,
        })),
      };
    });
    storeShipment(context, {
      ...shipment,
      ...state,
      orders,
      ...(hasLeft && { dispatchedAt: left }),
      ...(state.dispatchStatus === "COMPLETED" && { completedAt: new Date(Date.parse(left) + 6 * HOUR).toISOString() }),
    });
  });
};
export default sample;
