/** The carrier of a sales document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** Changes the carrier, and clears the vehicle if it belongs to another one. */
export function withCarrier(order: PedidoJson, carrierPersonId: string, carrierName: string): PedidoJson {
  const { vehiclePlate, vehicleUf, vehicleRntc, ...rest } = order.delivery ?? {};
  const vehicle = rest.carrierPersonId === carrierPersonId ? { vehiclePlate, vehicleUf, vehicleRntc } : {};
  return { ...order, delivery: { ...rest, ...vehicle, carrierPersonId, carrierName } };
}
