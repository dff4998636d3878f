import { onlyNumber } from "./text.ts";

/**
 * The chat with a number, with a text ready to be sent. Brazilian numbers of 10 or 11 digits get their country code; longer
 * ones, and what was typed with a +, have their own.
 */
export function chatAddress(number: string, text = ""): string {
  const digits = onlyNumber(number);
  // Without a number, the user chooses the contact there.
  if (!digits) return `https://wa.me/?text=${encodeURIComponent(text)}`;
  const bare = digits.replace(/^0+/, "");
  const hasCountry = number.trim().startsWith("+") || bare.length >= 12;
  return `https://wa.me/${hasCountry ? bare : `55${bare}`}${text && `?text=${encodeURIComponent(text)}`}`;
}
