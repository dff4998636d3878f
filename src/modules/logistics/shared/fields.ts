/*
 * Holds captions, types and options of shipment fields, one set for each schema message, which is
 * named under OF. `satisfies` checks a set against its message and still keeps the exact type of
 * the set.
 */
import type {
  ShipmentJson,
  ShipmentConfigJson,
  UpdateOrderDeliveryStatusRequestJson,
} from "#schema/shipment/shipment_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * The option labels repeat the texts of dispatchStatuses, so a change to one has to be made in the
 * other too, or the same state is shown in different words.
 */
export const shipmentFields = {
  [OF]: "shipment.Shipment",
  number: { caption: "Número" },
  dispatchStatus: {
    caption: "Despacho",
    options: [
      { value: "CHECKED", label: "Conferido" },
      { value: "IN_TRANSIT", label: "Em trânsito" },
      { value: "COMPLETED", label: "Concluído" },
      { value: "CANCELLED", label: "Cancelado" },
    ],
  },
  carrierName: { caption: "Transportadora" },
  driverName: { caption: "Motorista" },
  vehiclePlate: { caption: "Placa" },
  orderCount: { caption: "Pedidos" },
  dispatchedAt: { caption: "Saiu em", type: "datetime" },
  completedAt: { caption: "Finalizado em", type: "datetime" },
  externalShipmentCode: { caption: "Código externo" },
  notes: { caption: "Observações" },
} satisfies Fields<ShipmentJson>;

export const shipmentConfigFields = {
  [OF]: "shipment.ShipmentConfig",
  publicTrackingUrl: { caption: "Página de rastreio própria" },
} satisfies Fields<ShipmentConfigJson>;

/**
 * The first two fields go with a successful delivery, the reason with a failed one; DriverService
 * sends one group or the other by status.
 */
export const deliveryFields = {
  [OF]: "shipment.UpdateOrderDeliveryStatusRequest",
  recipientName: { caption: "Quem recebeu?" },
  recipientDocument: { caption: "Documento de quem recebeu" },
  failureReason: { caption: "Por que não foi entregue?" },
} satisfies Fields<UpdateOrderDeliveryStatusRequestJson>;
