/** Shares this with the samples of all areas. */
export { bookPastPayments } from "../pastPayments.ts";
