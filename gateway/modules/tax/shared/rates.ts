/** IBS and CBS rates of a day, with what the operator has set for a year whose rate came out after this version. */
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { reformRates, type ReformRates } from "../../../../src/modules/tax/shared/reform.ts";

/** "8,8" or "8.8" as a rate; nothing for what is none. */
export function readCbs(text = process.env.ORBIVA_CBS ?? ""): number | undefined {
  const rate = Number(text.replace(",", "."));
  return rate > 0 && rate < 100 ? rate : undefined;
}

export function ratesOn(day: Day): ReformRates | undefined {
  const rates = reformRates(day);
  if (!rates || rates.cbs !== undefined) return rates;
  const cbs = readCbs();
  return cbs ? { ...rates, cbs } : rates;
}

/** From which day companies of the normal regime cannot issue notes, because the year's CBS is unknown; looks a month ahead. */
export const firstDayWithoutCbs = (today: Day): Day | undefined =>
  [today, addDays(today, 30)].map((day) => `${day.slice(0, 4)}-01-01`).find((day) => {
    const rates = ratesOn(day);
    return rates && rates.cbs === undefined;
  });
