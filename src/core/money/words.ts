import { convertCurrencyToWords } from "@brazilian-utils/brazilian-utils/convert-currency-to-words";
import { type Cents, fromCents } from "./money.ts";

const units: Record<string, [one: string, many: string] | undefined> = {
  USD: ["dólar", "dólares"],
  EUR: ["euro", "euros"],
};

/** "mil duzentos e trinta e quatro reais e cinquenta centavos", as receipts and promissory notes want it. */
export function amountInWords(amount: Cents, currency = ""): string {
  const words = convertCurrencyToWords(fromCents(amount));
  const [one, many] = units[currency] ?? ["real", "reais"];
  return words.replace(/\breal\b/, one).replace(/\breais\b/, many);
}
