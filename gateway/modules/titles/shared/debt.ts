/** Pages reckon a debt in the same way, for a payment of another day. */
export * from "../../../../src/modules/titles/shared/debt.ts";
