/** Today's exchange rates. Without one, no amounts are converted. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { today } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { currencyName, rateOn } from "../../../../src/core/money/currencies.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

/** The exchange rate of a currency; 0 if none was typed. */
export const rateNow = (context: Context, currency?: string, day: Day = today()): number =>
  rateOn(context.records(ConfigSchema).find(context.orgId)?.geral?.cotacoes, currency, day);

export const noRate = (currency?: string): Error =>
  invalid(`Falta a cotação do ${currencyName(currency)}. Informe-a em Configurações, Financeiro.`, "cotacaoMoeda");

export function demandRate(context: Context, currency?: string, day: Day = today()): number {
  const rate = rateNow(context, currency, day);
  if (!rate) throw noRate(currency);
  return rate;
}

type Work = (context: Context) => void;
const works: Work[] = [];

/** Registers work that runs after a new rate, in the same transaction. */
export const followRates = (work: Work): void => void works.push(work);
export const tellRates = (context: Context): void => works.forEach((work) => work(context));
