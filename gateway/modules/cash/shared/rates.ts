/** The day's rates, wherever amounts of two currencies meet. Without one, nothing is exchanged. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { today } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { currencyName, rateOn } from "../../../../src/core/money/currencies.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

/** 0 where nobody has typed one. */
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

/** What has to follow a new rate. It runs within the transaction that stores the rate. */
export const followRates = (work: Work): void => void works.push(work);
export const tellRates = (context: Context): void => works.forEach((work) => work(context));
