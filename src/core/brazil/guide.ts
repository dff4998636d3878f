/** Guides for taxes and fees: what their bars hold, and the line that people type. */
import type { Cents } from "../money/money.ts";
import { modulo10 } from "./boleto.ts";

/** A check digit of 0 is written as 1 in boletos, but stays 0 in guides. */
function modulo11(digits: string): string {
  const sum = [...digits].reverse().reduce((total, digit, index) => total + Number(digit) * (2 + (index % 8)), 0);
  const rest = sum % 11;
  return String(rest < 2 ? 0 : 11 - rest);
}

/** The third digit says by which method the check digits are made. */
const checkDigitOf = (barcode: string) => (["6", "7"].includes(barcode[2]!) ? modulo10 : modulo11);

/** `owner` is the 4-digit number of the authority that collects; the free field has 25 digits. */
export function makeGuideBarcode(owner: string, amount: Cents, freeField: string): string {
  if (!/^\d{4}$/.test(owner) || !/^\d{25}$/.test(freeField) || !(amount >= 0 && amount <= 99_999_999_999)) {
    throw new Error("A guide takes an owner of 4 digits, a free field of 25, and up to R$ 999.999.999,99.");
  }
  const start = "858";
  const rest = String(amount).padStart(11, "0") + owner + freeField;
  return start + modulo11(start + rest) + rest;
}

/** The 44 digits of the bars in four groups of eleven, each with its check digit. */
export function guideLine(barcode: string): string {
  if (!/^\d{44}$/.test(barcode)) return "";
  const digit = checkDigitOf(barcode);
  return [0, 11, 22, 33]
    .map((start) => barcode.slice(start, start + 11))
    .map((group) => `${group}-${digit(group)}`)
    .join(" ");
}
