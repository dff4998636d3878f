import { onlyNumber } from "../format/text.ts";
import { addDays, type Day, daysBetween } from "../money/dueDates.ts";
import type { Cents } from "../money/money.ts";

export interface Boleto {
  /** The digits behind the bars: 44. */
  barcode: string;
  /** The typeable line: 47 digits in groups. */
  line: string;
}

const FIRST_DAY = "1997-10-07";

/** Days since the first day, in four digits: after 9999, on 21 February 2025, they began again at 1000. */
function dueFactor(dueDate: Day): string {
  const days = daysBetween(FIRST_DAY, dueDate);
  if (days < 1000) throw new Error(`A boleto cannot fall due before ${addDays(FIRST_DAY, 1000)}.`);
  return String(((days - 1000) % 9000) + 1000);
}

export function modulo10(digits: string): string {
  const sum = [...digits].reverse().reduce((total, digit, index) => {
    const product = Number(digit) * (index % 2 ? 1 : 2);
    return total + (product > 9 ? product - 9 : product);
  }, 0);
  return String((10 - (sum % 10)) % 10);
}

function modulo11(digits: string): string {
  const sum = [...digits].reverse().reduce((total, digit, index) => total + Number(digit) * (2 + (index % 8)), 0);
  const rest = 11 - (sum % 11);
  return String(rest > 9 ? 1 : rest);
}

/** The free field of Banco do Brasil: agreement, number of the title, wallet. */
export function freeFieldOf(agreement: string, number: string, wallet: string): string {
  const digits = (text: string, length: number) => onlyNumber(text).slice(-length).padStart(length, "0");
  return `${digits(agreement, 7)}${digits(number, 16)}${digits(wallet || "17", 2)}`;
}

/** A boleto of a bank; the free field of 25 digits names account and title in the bank's own way. */
export function makeBoleto(bankCode: string, dueDate: Day, amount: Cents, freeField: string): Boleto {
  if (!/^\d{3}$/.test(bankCode) || !/^\d{25}$/.test(freeField) || amount < 0 || amount > 9_999_999_999) {
    throw new Error("A boleto takes a bank of 3 digits, a free field of 25, and up to R$ 99.999.999,99.");
  }
  const bank = `${bankCode}9`;
  const value = dueFactor(dueDate) + String(amount).padStart(10, "0");
  const digit = modulo11(bank + value + freeField);
  const fields = [bank + freeField.slice(0, 5), freeField.slice(5, 15), freeField.slice(15)].map((field) => {
    const digits = field + modulo10(field);
    return `${digits.slice(0, 5)}.${digits.slice(5)}`;
  });
  return { barcode: bank + digit + value + freeField, line: [...fields, digit, value].join(" ") };
}

/** Converts the typeable line back to the digits of the bars. */
export function barcodeOfLine(line: string): string {
  const digits = onlyNumber(line);
  return (
    digits.slice(0, 4) +
    digits[32] +
    digits.slice(33) +
    digits.slice(4, 9) +
    digits.slice(10, 20) +
    digits.slice(21, 31)
  );
}
