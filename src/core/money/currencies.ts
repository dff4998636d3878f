/**
 * Amounts in other currencies, for client and gateway. The company types what one unit is worth in reais; that holds
 * until the next rate is typed.
 */
import { today } from "./days.ts";
import type { Day } from "./dueDates.ts";
import { type Cents, proportion } from "./money.ts";

/** What most amounts are in; a record without a currency means this one. */
export const LOCAL = "BRL";

interface DayRate {
  moeda?: string;
  dia?: string;
  /** Of one unit, in reais. */
  valor?: number;
}

const names: Record<string, string> = { BRL: "real", USD: "dólar", EUR: "euro" };
export const currencyName = (currency = ""): string => names[currency || LOCAL] ?? currency;

export const isForeign = (currency = ""): boolean => Boolean(currency) && currency !== LOCAL;

/** Whether amounts in both can be compared and added. */
export const isSameCurrency = (one?: string, other?: string): boolean => (one || LOCAL) === (other || LOCAL);

/** As records say it: the local currency also by saying nothing. */
export const storedAs = (currency = ""): string[] => (isForeign(currency) ? [currency] : [LOCAL, ""]);

/** What one unit was worth on a day; 0 where nobody has said. For days before the first rate, that one counts. */
export function rateOn(rates: readonly DayRate[] = [], currency = "", day: Day = today()): number {
  if (!isForeign(currency)) return 1;
  const known = rates
    .filter(({ moeda, valor }) => moeda === currency && Number(valor) > 0)
    .sort((a, b) => (a.dia ?? "").localeCompare(b.dia ?? ""));
  return Number((known.findLast(({ dia = "" }) => dia <= day) ?? known[0])?.valor ?? 0);
}

/** An amount in another currency: each side by the rate of its own, which is 1 for reais. */
export const exchange = (amount: Cents, rate: number, into: number): Cents => proportion(amount, rate, into);

/** Rates that many days old change nothing any more that is still counted. */
const MOST = 800;

/** The stored rates with those that somebody has typed; one of 0 goes. */
export function withRates(stored: readonly DayRate[] = [], typed: readonly DayRate[] = []): DayRate[] {
  const byDay = new Map([...stored, ...typed].map((rate) => [`${rate.dia} ${rate.moeda}`, rate]));
  return [...byDay.values()]
    .filter(({ moeda, dia, valor }) => moeda && dia && Number(valor) > 0)
    .sort((a, b) => a.dia!.localeCompare(b.dia!))
    .slice(-MOST);
}
