/** Where a customer pays a title from afar. */
export { withCheckout } from "../checkout.ts";
