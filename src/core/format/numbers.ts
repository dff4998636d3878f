import { onlyNumber } from "./text.ts";

// Each row is one family of units; a factor is the unit's size in the family's base.
const UNIT_FAMILIES: Record<string, number>[] = [
  { MG: 0.001, G: 1, GR: 1, KG: 1000, SC60: 60_000, TON: 1_000_000, T: 1_000_000 },
  { ML: 1, CL: 10, DL: 100, L: 1000, LT: 1000, M3: 1_000_000 },
  { MM: 1, CM: 10, DM: 100, M: 1000, MT: 1000, KM: 1_000_000 },
  { CM2: 1, M2: 10_000, HA: 100_000_000 },
  { UN: 1, UND: 1, UNID: 1, PC: 1, PAR: 2, DZ: 12, DUZIA: 12, CENTO: 100, CT: 100, MIL: 1000, MILHEIRO: 1000 },
];

/** The number that a value holds; 0 for anything that is no finite number. */
export function toNumber(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}

/** The leading decimal number of a text. */
export const parseFloat = (value: string | number): number => Number.parseFloat(String(value));

/** A quantity in another unit of the same family; null when the units have nothing in common. */
export function converteUnidade(quantity: unknown, from?: string | null, to?: string | null): number | null {
  const source = (from ?? "").trim().toUpperCase();
  const target = (to ?? "").trim().toUpperCase();
  if (!source || !target) return null;
  const amount = toNumber(quantity);
  if (source === target) return amount;
  const family = UNIT_FAMILIES.find((units) => Object.hasOwn(units, source) && Object.hasOwn(units, target));
  return family ? (amount * family[source]) / family[target] : null;
}

/** Cache of number formats: creating one takes longer than formatting a hundred numbers. */
const writers = new Map<string, Intl.NumberFormat>();

function write(value: unknown, minimumFractionDigits: number, maximumFractionDigits: number): string {
  const key = `${minimumFractionDigits} ${maximumFractionDigits}`;
  const writer =
    writers.get(key) ??
    new Intl.NumberFormat("pt-BR", { minimumFractionDigits, maximumFractionDigits, signDisplay: "negative" });
  writers.set(key, writer);
  return writer.format(toNumber(value));
}

/** "1.234.567,89": decimal comma, points between thousands. */
export const formataNumero = (value: unknown, decimals?: number): string => write(value, decimals || 2, decimals || 2);

/** A quantity with no more decimals than it has: "1.234,5". */
export const quantityText = (value: unknown, maxDecimals = 3): string => write(value, 0, maxDecimals);

/** The quantity of a line; weights show grams: "3", "0,350" */
export const amountText = (value: unknown, un = ""): string => write(value, /^kg$/i.test(un) ? 3 : 0, 4);

/** "1 produto", "1.200 produtos" */
export const countText = (count: number, one: string, many: string): string =>
  `${quantityText(count)} ${count === 1 ? one : many}`;

const symbols: Record<string, string | undefined> = { USD: "$", EUR: "€" };
export const getCurrencySymbol = (code = ""): string => symbols[code] ?? "R$";

/** Format of an input for amounts in the currency. */
export const moneyFormat = (currency?: string): string => `${getCurrencySymbol(currency)} #,##0.00`;

/** "R$ 1.234.567,89" */
export const formataDinheiro = (value: unknown, currency?: string): string =>
  `${getCurrencySymbol(currency)} ${formataNumero(value, 2)}`;

/** A price of one unit, which may have fractions of a cent: "R$ 12,50", "R$ 0,1275" */
export const unitPriceText = (value: unknown): string => `R$ ${write(value, 2, 4)}`;

// Currency signs, percent signs and blanks, which may surround the digits.
const SIGNS = String.raw`(?:US\$|R\$|[$€£%°º]|\s)*`;
/** Characters that programs print as a minus sign. */
const DASHES = String.raw`\-\u2010-\u2015\u2212`;
const WRITTEN = new RegExp(
  `^(\\()?${SIGNS}([${DASHES}+])?${SIGNS}(\\()?([\\d.,]*\\d[\\d.,]*)${SIGNS}([${DASHES}])?(\\))?${SIGNS}$`,
  "i",
);
/** Digits, or groups of three: "31.12.2024" is no number. */
const THOUSANDS = /^(?:\d*|\d{1,3}(?:([.,])\d{3}(?:\1\d{3})*))$/;
/** A longer number could not be stored exactly. */
const MOST_DIGITS = 15;

/**
 * The number that a person wrote: "1.234,56", "1234,56", "12.5", and "1,234.56" pasted from a foreign sheet. A single
 * point before exactly three digits parts thousands, as it does on paper here. A minus before or behind the digits and
 * brackets around them make it negative. Null for every other text, and for one of more than 15 digits.
 */
export function readNumber(text: string, maxDecimals = 10): number | null {
  const written = text.trim();
  const parts = written.length <= 60 && WRITTEN.exec(written);
  if (!parts) return null;
  const [, outer, sign, inner, body = "", behind, closing] = parts;
  const before = sign !== "+" && sign;
  const opening = outer ?? inner;
  if ((sign && behind) || (outer && inner) || Boolean(opening) !== Boolean(closing)) return null;
  const decimalAt = decimalPosition(body);
  if (!THOUSANDS.test(body.slice(0, decimalAt))) return null;
  const whole = onlyNumber(body.slice(0, decimalAt)).replace(/^0+/, "");
  const fraction = body.slice(decimalAt + 1).replace(/0+$/, "");
  if (whole.length + Math.min(fraction.length, maxDecimals) > MOST_DIGITS) return null;
  const decimal = `${whole || "0"}.${fraction || "0"}`;
  const amount = fraction.length > maxDecimals ? roundTo(decimal, maxDecimals) : Number(decimal);
  return (before || behind || opening) && amount !== 0 ? -amount : amount;
}

function decimalPosition(body: string): number {
  const comma = body.lastIndexOf(",");
  const point = body.lastIndexOf(".");
  const last = Math.max(comma, point);
  if (last < 0 || (comma >= 0 && point >= 0)) return last < 0 ? body.length : last;
  const isRepeated = body.indexOf(body[last]!) !== last;
  const isThousands = isRepeated || (point >= 0 && /^[1-9]\d{0,2}\.\d{3}$/.test(body));
  return isThousands ? body.length : last;
}

/** Rounds the decimal text instead of the binary number, so that 1,005 becomes 1,01. */
const roundTo = (decimal: string, decimals: number) =>
  Number(`${Math.round(Number(`${decimal}e${decimals}`))}e-${decimals}`);
