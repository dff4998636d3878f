/** Reports about deals: by month, forecast, alerts and age. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { DealService } from "#schema/crm_deal/crm_deal_pb.js";
import { exchange, isForeign, LOCAL } from "../../../src/core/money/currencies.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { rateNow } from "../cash/shared/rates.ts";
import { agesOf, alertsOf, forecastOf, lastMonths, monthlyTotals } from "./figures.ts";
import { activities } from "./shared/activities.ts";
import { DEAL, messages } from "./shared/deals.ts";
import { pipelines } from "./shared/pipelines.ts";

const { method } = DealService;

/** Converts the deals' amounts to reais by today's rate; without a rate they count 0. */
function* inReais(context: Context, deals: Iterable<MessageJson>): Generator<MessageJson> {
  for (const deal of deals) {
    const { currency, amount } = deal.dealData ?? {};
    if (!isForeign(currency)) yield deal;
    else {
      const cents = exchange(toCents(amount), rateNow(context, currency), 1);
      yield { ...deal, dealData: { ...deal.dealData, amount: fromCents(cents), currency: LOCAL } };
    }
  }
}

const openDeals = (context: Context): MessageJson[] => [
  ...inReais(context, messages(context).list({ match: { type: DEAL, status: "STATUS_OPEN" } })),
];

rule(method.dashboard, ({ campaignId }, context) => {
  const first = `${lastMonths(new Date())[0]}-01`;
  const match = { type: DEAL, ...(campaignId && { "dealData.campaignId": campaignId }) } as const;
  // Search by the date of closing too, since such deals may be much older.
  const orConditions = [
    { fieldName: "createdAt", operator: "GTE" as const, value: first },
    { fieldName: "resolvedAt", operator: "GTE" as const, value: first },
  ];
  return { meses: monthlyTotals(inReais(context, messages(context).iterate({ match, orConditions }))) };
});

rule(method.forecast, (_request, context) => forecastOf(openDeals(context)));

const MOST_ALERTS = 200;

rule(method.alerts, (_request, context) => {
  const pending = Map.groupBy(
    activities(context).list({ conditions: [{ fieldName: "completedAt", operator: "NULL" }] }),
    ({ dealId = "" }) => dealId,
  );
  const alerts = alertsOf(openDeals(context), pending, pipelines(context).list());
  return { alertas: alerts.slice(0, MOST_ALERTS), totalAlertas: alerts.length };
});

rule(method.pipelineHealth, (_request, context) => ({ faixas: agesOf(openDeals(context)) }));
