/** Exports for modules that read payment links. */
export { findCharge, keyIn } from "../checkout.ts";
