import { toNumber } from "@/core/format/numbers";

/** A quantity as people read it. */
export const amount = (quantity: unknown, digits = 4): string => toNumber(quantity).toLocaleString("pt-BR", { maximumFractionDigits: digits });
