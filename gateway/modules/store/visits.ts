/** What is stored about the visit of a checkout, beside its document. */
import type { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";

const VISIT = "gateway.CheckoutVisit";

/** Data of a checkout that are stored beside the document. */
export interface Visit {
  /** Id of the browser in which the customer typed his data, and which alone can read them in full. */
  deviceId?: string;
  /** Id of another browser that has set the delivery address, if the customer had not. */
  deliveryDeviceId?: string;
  /** Message to a buyer who pays at the pickup or on delivery. */
  offline?: string;
  /** E-mail address to which the confirmation link was sent; until it is opened, the cart is no order. */
  waitsFor?: string;
  /** End of the confirmation link. Until then the cart keeps what the buyer agreed to. */
  waitsUntil?: string;
  /** Lines of the cart for which the link was sent. */
  asked?: string;
  /** Address of another system to notify of the payment. */
  callbackUrl?: string;
  /** Ids of carts that were split off for separate payment. */
  parts?: string[];
  /** Id of the chosen payment method. */
  paymentId?: string;
}

export const visitOf = ({ store, orgId }: Context, id = ""): Visit =>
  (store.get(VISIT, orgId, id)?.data ?? {}) as Visit;
export const keepVisit = (context: Context, id: string, visit: Visit): void =>
  context.store.put(VISIT, context.orgId, { id, data: { ...visitOf(context, id), ...visit } as JsonObject });

/** Whether the buyer has ordered, and may still open the link that confirms it. */
export function isAsked(context: Context, id = ""): boolean {
  const { waitsFor, waitsUntil = "" } = visitOf(context, id);
  return Boolean(waitsFor) && waitsUntil > new Date().toISOString();
}
