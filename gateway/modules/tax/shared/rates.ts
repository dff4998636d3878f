/** IBS and CBS rates of a day, with what the operator has set for a year whose rate came out after this version. */
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { reformRates, type FuelReform, type ReformRates } from "../../../../src/modules/tax/shared/reform.ts";

/** The first year whose rate came out after this version: that of a rate which names none. */
const FIRST_YEAR = "2027";

/** "2027=8,8 2028=9,1" by year; nothing where any part is no rate. */
export function readCbs(text = process.env.ORBIVA_CBS ?? ""): Map<string, number> | undefined {
  const rates = new Map<string, number>();
  for (const part of text.trim().split(/\s+/)) {
    const [, year = FIRST_YEAR, written = ""] = /^(?:(20\d\d)=)?(.+)$/.exec(part) ?? [];
    const rate = Number(written.replace(",", "."));
    if (!(rate > 0 && rate < 100) || rates.has(year)) return undefined;
    rates.set(year, rate);
  }
  return rates;
}

export function ratesOn(day: Day): ReformRates | undefined {
  const rates = reformRates(day);
  if (!rates || rates.cbs !== undefined) return rates;
  const cbs = readCbs()?.get(day.slice(0, 4));
  return cbs ? { ...rates, cbs } : rates;
}

/** From which day companies of the normal regime cannot issue notes, because the year's CBS is unknown; looks a month ahead. */
export const firstDayWithoutCbs = (today: Day): Day | undefined =>
  [today, addDays(today, 30)]
    .map((day) => `${day.slice(0, 4)}-01-01`)
    .find((day) => {
      const rates = ratesOn(day);
      return rates && rates.cbs === undefined;
    });

/** "2027:3201=0.05/0.45" for each unit of the fuels whose code begins so, IBS first; nothing where any part is no rate. */
export function readFuelRates(
  text = process.env.ORBIVA_COMBUSTIVEIS ?? "",
): (FuelReform & { year: string; code: string })[] | undefined {
  const rates = text
    .trim()
    .split(/\s+/)
    .filter(Boolean)
    .map((part) => {
      const [, year = "", code = "", ibs, cbs] =
        /^(20\d\d):(\d{1,9})=(\d+(?:[.,]\d+)?)\/(\d+(?:[.,]\d+)?)$/.exec(part) ?? [];
      const rate = (written = "") => Number(written.replace(",", "."));
      return { year, code, ibs: rate(ibs), cbs: rate(cbs) };
    });
  return rates.every(({ year }) => year) ? rates : undefined;
}

/** IBS and CBS of a fuel on a day: what was said of the longest beginning of its code. */
export const fuelReformOn = (day: Day): ((codigo: string) => FuelReform | undefined) => {
  const ofYear = (readFuelRates() ?? [])
    .filter(({ year }) => year === day.slice(0, 4))
    .toSorted((a, b) => b.code.length - a.code.length);
  return (codigo) => (codigo ? ofYear.find(({ code }) => codigo.startsWith(code)) : undefined);
};
