/** IBS and CBS rates by day, with those that the installation's operator sets for years whose rate was published after this version. */
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import {
  PIS_COFINS_END,
  reformRates,
  type FuelReform,
  type ReformRates,
} from "../../../../src/modules/tax/shared/reform.ts";

import { hasFuelIcms } from "./fuels.ts";

/** The first year without a rate in this version, and the default for a rate without a year. */
const FIRST_YEAR = "2027";

/** Reads "2027=8,8 2028=9,1" into rates by year; undefined if any part is invalid. */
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

/** Whether IBS and CBS are charged on this day, but nobody knows the CBS rate. */
export function lacksCbs(day: Day): boolean {
  const rates = ratesOn(day);
  return rates !== undefined && rates.cbs === undefined;
}

/** The beginning of this year, or of the one that begins within a month. */
const firstYear = (today: Day, isMeant: (first: Day) => boolean): Day | undefined =>
  [today, addDays(today, 30)].map((day) => `${day.slice(0, 4)}-01-01`).find(isMeant);

/** The first day on which companies of the normal regime cannot issue notes because the year's CBS rate is unknown; looks a month ahead. */
export const firstDayWithoutCbs = (today: Day): Day | undefined => firstYear(today, lacksCbs);

/** The same for fuels that are taxed by the unit: the first day of a year for which no fuel has its rates. */
export const firstDayWithoutFuel = (today: Day): Day | undefined =>
  firstYear(
    today,
    (day) => day >= PIS_COFINS_END && !(readFuelRates() ?? []).some(({ year }) => year === day.slice(0, 4)),
  );

/** The first day of a year for which the fixed ICMS of fuels is still that of the year before. */
export const firstDayWithoutFuelIcms = (today: Day): Day | undefined => firstYear(today, (day) => !hasFuelIcms(day));

/** Reads "2027:3201=0.05/0.45": IBS and CBS for each unit of fuels whose code begins like this; undefined if any part is invalid. */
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

/** IBS and CBS of a fuel on a day; the longest matching prefix of its code applies. */
export const fuelReformOn = (day: Day): ((codigo: string) => FuelReform | undefined) => {
  const ofYear = (readFuelRates() ?? [])
    .filter(({ year }) => year === day.slice(0, 4))
    .toSorted((a, b) => b.code.length - a.code.length);
  return (codigo) => (codigo ? ofYear.find(({ code }) => codigo.startsWith(code)) : undefined);
};
