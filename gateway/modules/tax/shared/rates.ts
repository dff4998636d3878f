/** IBS and CBS rates of a day, with what the operator has set for a year whose rate came out after this version. */
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { reformRates, type ReformRates } from "../../../../src/modules/tax/shared/reform.ts";

export function ratesOn(day: Day): ReformRates | undefined {
  const rates = reformRates(day);
  if (!rates || rates.cbs !== undefined) return rates;
  const set = Number((process.env.ORBIVA_CBS ?? "").replace(",", "."));
  return set > 0 && set < 100 ? { ...rates, cbs: set } : rates;
}
