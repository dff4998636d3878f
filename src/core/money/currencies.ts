/**
 * Amounts in other currencies, for client and gateway. The company types what one unit is worth in reais; that holds
 * until the next rate is typed.
 */
import { today } from "./days.ts";
import type { Day } from "./dueDates.ts";
import { type Cents, proportion } from "./money.ts";

/** The local currency, which is meant where a record names none. */
export const LOCAL = "BRL";

interface DayRate {
  moeda?: string;
  dia?: string;
  /** Value of one unit in reais. */
  valor?: number;
}

const names: Record<string, string> = { BRL: "real", USD: "dólar", EUR: "euro" };
export const currencyName = (currency = ""): string => names[currency || LOCAL] ?? currency;

export const isForeign = (currency = ""): boolean => Boolean(currency) && currency !== LOCAL;

/** Whether amounts in both can be compared and added. */
export const isSameCurrency = (one?: string, other?: string): boolean => (one || LOCAL) === (other || LOCAL);

/** How records store the currency: the local one may also be left out. */
export const storedAs = (currency = ""): string[] => (isForeign(currency) ? [currency] : [LOCAL, ""]);

function lastRate(rates: readonly DayRate[], currency: string, day: Day): DayRate | undefined {
  const known = rates
    .filter(({ moeda, valor }) => moeda === currency && Number(valor) > 0)
    .sort((a, b) => (a.dia ?? "").localeCompare(b.dia ?? ""));
  return known.findLast(({ dia = "" }) => dia <= day) ?? known[0];
}

/** Exchange rate on a day; 0 if there is none. Days before the first rate use that one. */
export const rateOn = (rates: readonly DayRate[] = [], currency = "", day: Day = today()): number =>
  isForeign(currency) ? Number(lastRate(rates, currency, day)?.valor ?? 0) : 1;

/** The day for which the rate was typed that holds on this day. */
export const dayOfRate = (rates: readonly DayRate[] = [], currency = "", day: Day = today()): Day =>
  lastRate(rates, currency, day)?.dia ?? "";

/** Converts an amount between currencies by their rates in reais; that of reais is 1. */
export const exchange = (amount: Cents, rate: number, into: number): Cents => proportion(amount, rate, into);

/** Number of days after which old rates are dropped: no calculation uses them any more. */
const MOST = 800;

/** The stored rates with the typed ones; a rate of 0 deletes the entry. */
export function withRates(stored: readonly DayRate[] = [], typed: readonly DayRate[] = []): DayRate[] {
  const byDay = new Map([...stored, ...typed].map((rate) => [`${rate.dia} ${rate.moeda}`, rate]));
  return [...byDay.values()]
    .filter(({ moeda, dia, valor }) => moeda && dia && Number(valor) > 0)
    .sort((a, b) => a.dia!.localeCompare(b.dia!))
    .slice(-MOST);
}
