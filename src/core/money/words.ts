import { convertCurrencyToWords } from "@brazilian-utils/brazilian-utils/convert-currency-to-words";
import { type Cents, fromCents } from "./money.ts";

const units: Record<string, [one: string, many: string] | undefined> = {
  USD: ["dólar", "dólares"],
  EUR: ["euro", "euros"],
};

/** "vinte e duas" parcelas, "doze" meses. */
export function numberInWords(whole: number, isFeminine = false): string {
  if (!whole) return "zero";
  const words = convertCurrencyToWords(whole).replace(/( de)? rea(l|is)$/, "");
  return isFeminine
    ? words
        .replace(/entos\b/g, "entas")
        .replace(/\bdois$/, "duas")
        .replace(/\bum$/, "uma")
    : words;
}

/** "mil duzentos e trinta e quatro reais e cinquenta centavos", as receipts and promissory notes want it. */
export function amountInWords(amount: Cents, currency = ""): string {
  const words = convertCurrencyToWords(fromCents(amount));
  const [one, many] = units[currency] ?? ["real", "reais"];
  return words.replace(/\breal\b/, one).replace(/\breais\b/, many);
}
