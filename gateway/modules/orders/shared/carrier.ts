/** Who brings the goods of a sales document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** Another carrier comes with a vehicle of his own, so that of the one before is forgotten. */
export function withCarrier(order: PedidoJson, carrierPersonId: string, carrierName: string): PedidoJson {
  const { vehiclePlate, vehicleUf, vehicleRntc, ...rest } = order.delivery ?? {};
  const vehicle = rest.carrierPersonId === carrierPersonId ? { vehiclePlate, vehicleUf, vehicleRntc } : {};
  return { ...order, delivery: { ...rest, ...vehicle, carrierPersonId, carrierName } };
}
