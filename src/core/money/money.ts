/**
 * Money is counted in whole cents, so that sums and differences are exact: records hold amounts in reais (10.5), so
 * `toCents` what comes out of a record, and `fromCents` what goes into it. Halves round away from zero, as on paper.
 */
export type Cents = number;

/** An amount, price, quantity or percentage as records and fields hold it; nothing counts as 0. */
export type Decimal = number | string | null | undefined;

/** The exact value digits ÷ 10^scale. */
interface Exact {
  digits: bigint;
  scale: number;
}

const power = (exponent: number) => 10n ** BigInt(exponent);
const magnitude = (value: bigint) => (value < 0n ? -value : value);

// Remove the noise after the 15 decimal digits that a binary number holds, such as the 4 of 0.30000000000000004.
const written = (value: number) => (Number.isInteger(value) ? String(value) : value.toPrecision(15));

function exact(value: Decimal): Exact {
  const text = typeof value === "number" ? written(value) : (value ?? "").trim();
  const match = /^([+-]?)(\d*)\.?(\d*)(?:e([+-]?\d+))?$/i.exec(text);
  // As in `toNumber`: what is no number counts as 0.
  if (!match) return { digits: 0n, scale: 0 };
  const [, sign, whole, fraction, exponent = "0"] = match;
  const digits = BigInt(`${whole}${fraction}` || "0") * (sign === "-" ? -1n : 1n);
  const scale = fraction.length - Number(exponent);
  return scale < 0 ? { digits: digits * power(-scale), scale: 0 } : { digits, scale };
}

function divideRounded(dividend: bigint, divisor: bigint): bigint {
  const [top, bottom] = [magnitude(dividend), magnitude(divisor)];
  const size = (top * 2n + bottom) / (bottom * 2n);
  return dividend < 0n === divisor < 0n ? size : -size;
}

/** The value in units of 10^-decimals, as a whole number. */
const rescale = ({ digits, scale }: Exact, decimals: number): bigint =>
  scale <= decimals ? digits * power(decimals - scale) : divideRounded(digits, power(scale - decimals));

const toDecimal = (units: bigint, decimals: number) => Number(`${units}e-${decimals}`);

/** 1.005 is 101 cents, and so is "1.005". */
export function toCents(amount: Decimal): Cents {
  if (typeof amount === "number") {
    const cents = Math.round(amount * 100);
    // Fast path for usual amounts that are not near half a cent.
    if (Math.abs(amount * 100 - cents) < 0.49 && Math.abs(cents) < 1e13) return cents || 0;
  }
  return Number(rescale(exact(amount), 2));
}

export const fromCents = (cents: Cents): number => cents / 100 || 0;

/** Rounds the written decimal: 1.005 to 1.01, -2.5 with 0 decimals to -3. */
export const round = (value: Decimal, decimals = 2): number => toDecimal(rescale(exact(value), decimals), decimals);

/** Price × quantity, rounded once, at the end; both may have as many decimals as they like. */
export function multiply(price: Decimal, quantity: Decimal, decimals = 2): number {
  const [a, b] = [exact(price), exact(quantity)];
  return toDecimal(rescale({ digits: a.digits * b.digits, scale: a.scale + b.scale }, decimals), decimals);
}

/** How many decimals go with a price of one unit: cents, unless it has fractions of one, as that of a screw does: 0.0349. */
export const priceDecimals = (price: Decimal): number => (round(price) === round(price, 4) ? 2 : 4);

/** A price of one unit that follows from another one, with the decimals of `like`. */
export const scalePrice = (price: Decimal, factor: number, like: Decimal = price): number =>
  round(Number(price ?? 0) * factor, priceDecimals(like));

/** What a line of an order or document costs. */
export const lineTotal = (price: Decimal, quantity: Decimal): Cents => toCents(multiply(price, quantity));

export const addCents = (amounts: Iterable<Cents>): Cents => {
  let cents = 0;
  for (const amount of amounts) cents += amount;
  return cents;
};

/** Adds amounts in whole cents, so that 0.1 and 0.2 are exactly 0.3. */
export const sum = (amounts: Iterable<Decimal>): number => fromCents(addCents(Array.from(amounts, toCents)));

/** amount × part ÷ whole; 0 where the whole is 0. */
export function proportion(amount: Cents, part: Decimal, whole: Decimal): Cents {
  const [a, b] = [exact(part), exact(whole)];
  if (b.digits === 0n) return 0;
  return Number(divideRounded(BigInt(Math.round(amount)) * a.digits * power(b.scale), b.digits * power(a.scale)));
}

/** What a discount, surcharge or fee of so many percent is worth. */
export const percentOf = (amount: Cents, percent: Decimal): Cents => proportion(amount, percent, 100);

/** How many percent of the whole a part is; 0 where the whole is 0. */
export function asPercent(part: Cents, whole: Cents, decimals = 2): number {
  if (!whole) return 0;
  return toDecimal(divideRounded(BigInt(part) * 100n * power(decimals), BigInt(whole)), decimals);
}

/**
 * Distributes an amount, such as freight or a discount, over lines by weight. The shares always add up to the amount: left-over cents go to the
 * largest remainders, and among equals to the first lines. Without any weight, all lines get the same. A discount up to the sum of the lines
 * never makes one negative.
 */
export function share(amount: Cents, weights: readonly Decimal[]): Cents[] {
  const values = weights.map(exact);
  const scale = Math.max(0, ...values.map((value) => value.scale));
  let units = values.map((value) => magnitude(rescale(value, scale)));
  if (units.every((unit) => unit === 0n)) units = units.map(() => 1n);
  const whole = units.reduce((total, unit) => total + unit, 0n);
  const sign = amount < 0 ? -1 : 1;
  const total = BigInt(Math.abs(amount));

  const parts = units.map((unit) => ({ cents: Number((total * unit) / whole), rest: (total * unit) % whole }));
  const left = Math.abs(amount) - parts.reduce((given, part) => given + part.cents, 0);
  const byRest = parts.toSorted((a, b) => (a.rest === b.rest ? 0 : a.rest > b.rest ? -1 : 1));
  for (const part of byRest.slice(0, left)) part.cents += 1;
  return parts.map(({ cents }) => sign * cents || 0);
}

/** Splits an amount into equal parts; the last or first one takes the remaining cents: 100,00 in 3 is 33,33, 33,33 and 33,34. */
export function split(amount: Cents, count: number, restTo: "last" | "first" = "last"): Cents[] {
  const parts = Math.max(1, Math.trunc(count) || 1);
  const part = Math.trunc(amount / parts) || 0;
  const result = Array.from({ length: parts }, () => part);
  result[restTo === "last" ? parts - 1 : 0] = amount - part * (parts - 1);
  return result;
}
