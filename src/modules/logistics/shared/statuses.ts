/** The states of shipments and deliveries, for client and gateway. */
import type { DispatchStatusJson, OrderDeliveryStatusJson } from "#schema/shipment/shipment_pb.js";

/**
 * Shared by the status tables below; dispatchBadge passes the tone on as the kind of its badge.
 */
export type Tone = "default" | "warning" | "success" | "danger" | "info";

/**
 * Partial, so a lookup can find nothing; dispatchText and dispatchBadge each bring a fallback for
 * that.
 */
export const dispatchStatuses: Partial<Record<DispatchStatusJson, { text: string; kind: Tone }>> = {
  CHECKED: { text: "Conferido", kind: "info" },
  IN_TRANSIT: { text: "Em trânsito", kind: "warning" },
  COMPLETED: { text: "Concluído", kind: "success" },
  CANCELLED: { text: "Cancelado", kind: "danger" },
};
/**
 * An empty, missing or unlisted status reads "Rascunho", while "CHECKED" reads "Conferido".
 */
export const dispatchText = (status?: DispatchStatusJson | ""): string =>
  (status && dispatchStatuses[status]?.text) || "Rascunho";

/**
 * Not partial, unlike dispatchStatuses: a state added to the schema type does not compile until it
 * has a text, a tone and an icon here.
 */
export const deliveryStatuses: Record<OrderDeliveryStatusJson, { text: string; kind: Tone; icon: string }> = {
  PENDING: { text: "Pendente", kind: "default", icon: "ri-time-line" },
  OUT_FOR_DELIVERY: { text: "Saiu para entrega", kind: "warning", icon: "ri-truck-line" },
  DELIVERED: { text: "Entregue", kind: "success", icon: "ri-check-line" },
  DELIVERY_FAILED: { text: "Não entregue", kind: "danger", icon: "ri-close-line" },
  RETURNED: { text: "Devolvido", kind: "info", icon: "ri-arrow-go-back-line" },
};

/**
 * Keyed by plain strings, so the compiler notices neither a misspelt key nor a missing one, and a
 * lookup may give undefined. Text and key are the same except for "USADO EM MESCLAGEM", which is
 * shown as "MESCLADO".
 */
export const orderStatuses: Record<string, { text: string; kind: Tone; icon: string }> = {
  PENDENTE: { text: "PENDENTE", kind: "warning", icon: "ri-time-line" },
  FECHADO: { text: "FECHADO", kind: "success", icon: "ri-checkbox-circle-line" },
  CANCELADO: { text: "CANCELADO", kind: "danger", icon: "ri-close-circle-line" },
  "USADO EM MESCLAGEM": { text: "MESCLADO", kind: "info", icon: "ri-stack-line" },
};

/** Not delivered yet, and still on the road. */
export const isOpenDelivery = (status?: OrderDeliveryStatusJson): boolean =>
  !status || status === "PENDING" || status === "OUT_FOR_DELIVERY" || status === "DELIVERY_FAILED";
