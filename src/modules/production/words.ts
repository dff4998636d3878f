import { type DateValue, formatDatetime, toDayDate } from "@/core/format/dates";
import { toNumber } from "@/core/format/numbers";

/** A quantity as people read it. */
export const amount = (quantity: unknown, digits = 4): string =>
  toNumber(quantity).toLocaleString("pt-BR", { maximumFractionDigits: digits });

/** When a sale is to be delivered, with the hour where one was promised. */
export const deliveryText = (moment: DateValue): string =>
  formatDatetime(toDayDate(moment), "DD/MM/YYYY HH:mm").replace(" 00:00", "");
