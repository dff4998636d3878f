import type { ShippingOptionJson } from "#schema/ecommerce/store_pb.js";

/** What came of a change, for the page that asked for it. */
export type Result<More = object> =
  ({ success: true; error?: undefined } & More) | ({ success: false; error: string } & Partial<More>);
export const fail = (error: string) => ({ success: false as const, error });

/** What the delivery form needs of a cart store. */
export interface FreightCart {
  shippingOptions?: readonly ShippingOptionJson[];
  calculateShipping?: (cep: string) => Promise<Result<{ options: ShippingOptionJson[]; message?: string }>>;
}
