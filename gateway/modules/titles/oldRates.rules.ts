/**
 * Debts in dollars go by the last rate that somebody has typed. Whoever sells before the season and is paid after the harvest
 * types one when he sells: customers would be asked months later for what a dollar was worth then, and pay it.
 */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { formataDinheiro, formataNumero } from "../../../src/core/format/numbers.ts";
import { dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { dayOfRate, rateOn } from "../../../src/core/money/currencies.ts";
import { sum } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { titles } from "./shared/titles.ts";

const event = defineEvent({
  key: "financeiro.cotacao.antiga",
  name: "Cotação antiga",
  description: "Contas em dólar vencem, e a última cotação informada tem mais de uma semana",
  group: "financeiro",
  permission: ["financeiro.contas_receber.altera", "financeiro.contas_pagar.altera"],
});

const OLD_DAYS = 7;
/** Reminders leave some days before the debt is due, and payments come some weeks after. */
const [AHEAD, BEHIND] = [15, 60];
const TOLD = "gateway.OldRates";

export function tellOldRates(context: Context): void {
  const { store, orgId } = context;
  const old = addDays(today(), -OLD_DAYS);
  const rates = context.records(ConfigSchema).find(orgId)?.geral?.cotacoes;
  const day = dayOfRate(rates, "USD");
  if (!day || day >= old || String(store.get(TOLD, orgId, "last")?.data.day ?? "") > old) return;
  const due = titles(context).list({
    match: { situacao: "PENDENTE", tipo: ["pag", "rec"], tipoMoeda: "USD" },
    conditions: [
      { fieldName: "vencimento", operator: "GTE", value: startOf(addDays(today(), -BEHIND)) },
      { fieldName: "vencimento", operator: "LT", value: startOf(addDays(today(), AHEAD + 1)) },
    ],
  });
  if (!due.length) return;
  store.put(TOLD, orgId, { id: "last", data: { day: today() } });
  const money = formataDinheiro(sum(due.map(({ divida }) => divida)), "USD");
  notify(context, {
    event,
    title: `A cotação do dólar é de ${dayText(day)}`,
    body:
      `${money} vencem nestes dias, e são cobrados e pagos a R$ ${formataNumero(rateOn(rates, "USD"), 4)} por dólar.` +
      " Informe a cotação de hoje em Configurações, Financeiro.",
    actionUrl: "/configuracoes?aba=financeiro",
  });
}
everyDay(tellOldRates);
