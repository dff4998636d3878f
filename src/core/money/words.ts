import { convertCurrencyToWords } from "@brazilian-utils/brazilian-utils/convert-currency-to-words";
import { type Cents, fromCents } from "./money.ts";

/** "mil duzentos e trinta e quatro reais e cinquenta centavos", as receipts and promissory notes want it. */
export const amountInWords = (amount: Cents): string => convertCurrencyToWords(fromCents(amount));
