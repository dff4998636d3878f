/** Exports for modules that show a title's payment page. */
export { withCheckout } from "../checkout.ts";
