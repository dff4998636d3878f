import { dayOfRate, rateOn } from "@/core/money/currencies";
import type { Day } from "@/core/money/dueDates";
import { useConfigStore } from "@/core/stores/config";

/** What one unit of the currency is worth in reais, as the company's settings say; 0 where they say nothing. */
export const dayRate = (currency?: string, day?: Day): number =>
  rateOn(useConfigStore().config.geral?.cotacoes, currency, day);

/** For which day that rate was typed. */
export const dayOfDayRate = (currency?: string, day?: Day): Day =>
  dayOfRate(useConfigStore().config.geral?.cotacoes, currency, day);
