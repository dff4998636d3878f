/** Barcodes of goods. */

/** The last digit of an EAN-8, EAN-13 or GTIN-14, from the digits before it. */
export function eanDigit(digits: string): string {
  const sum = [...digits].reverse().reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 1 : 3), 0);
  return String((10 - (sum % 10)) % 10);
}

export const isEan13 = (code: string): boolean => /^\d{13}$/.test(code) && eanDigit(code.slice(0, -1)) === code.at(-1);

/** A code that a scanner of goods reads, of whatever length. */
export const isGtin = (code: string): boolean =>
  /^(\d{8}|\d{12,14})$/.test(code) && eanDigit(code.slice(0, -1)) === code.at(-1);
