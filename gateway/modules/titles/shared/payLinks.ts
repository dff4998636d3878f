/** For others who meet the address under which a customer pays. */
export { findCharge, keyIn } from "../checkout.ts";
