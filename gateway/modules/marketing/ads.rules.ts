/** Ad campaigns: daily costs, and the sales that they brought. */
import {
  AdsCampaignSchema,
  AdsService,
  type AdsCampaignJson,
  type AdsDayJson,
  type AdsFiguresJson,
} from "#schema/marketing/ads/ads_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { fromCents, sum, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { callRule, rule } from "../../core/rules.ts";
import "./adNetworks.ts";
import { roi } from "./posts.ts";

const service = AdsService.method;
/**
 * Dates of this fixed width sort as text in calendar order, which the comparisons below rely on.
 */
const DAY = /^\d{4}-\d{2}-\d{2}$/;

/**
 * A missing date becomes an empty string and fails the pattern, so both are required. A period of
 * a single day, with equal dates, passes.
 */
const demandPeriod = (from = "", to = "") => {
  if (!DAY.test(from) || !DAY.test(to) || from > to)
    throw invalid("Informe o período com as datas de início e fim.", "dateFrom");
};

/**
 * Both ends count as part of the period. A day without a date falls out, as an empty string sorts
 * before every valid start.
 */
const within = ({ days = [] }: AdsCampaignJson, from: string, to: string): AdsDayJson[] =>
  days.filter(({ date = "" }) => date >= from && date <= to);

/**
 * Adds up days of one or of several campaigns alike. Missing counts are taken as 0, so an empty
 * list gives 0 impressions, clicks and conversions.
 */
const total = (days: readonly AdsFiguresJson[]): AdsFiguresJson => ({
  spend: sum(days.map(({ spend }) => spend)),
  impressions: days.reduce((sum, { impressions = 0 }) => sum + impressions, 0),
  clicks: days.reduce((sum, { clicks = 0 }) => sum + clicks, 0),
  conversions: days.reduce((sum, { conversions = 0 }) => sum + conversions, 0),
});

const campaignsOf = (context: Context) => context.records(AdsCampaignSchema).list();

rule(service.getDashboard, ({ dateFrom = "", dateTo = "" }, context) => {
  demandPeriod(dateFrom, dateTo);
  const all = campaignsOf(context).map((campaign) => ({ campaign, days: within(campaign, dateFrom, dateTo) }));
  // Campaigns without costs in the period are not listed, but `all` still feeds the platforms, the
  // accounts and the time of the last update.
  const shown = all.filter(({ days }) => days.length);
  // Two campaigns with 10 and 5 clicks on the same date end up in one row with 15.
  const byDay = Map.groupBy(
    shown.flatMap(({ days }) => days),
    ({ date = "" }) => date,
  );
  // Grouped from `all`, so a platform with no days in the period still appears, with its number of
  // active campaigns.
  const byPlatform = Map.groupBy(all, ({ campaign }) => campaign.platform!);
  return {
    totals: total(shown.flatMap(({ days }) => days)),
    byPlatform: [...byPlatform].map(([platform, entries]) => ({
      platform,
      figures: total(entries.flatMap(({ days }) => days)),
      activeCampaigns: entries.filter(({ campaign }) => campaign.status === "ADS_STATUS_ACTIVE").length,
    })),
    campaigns: shown
      .map(({ campaign: { id, name, platform, status, accountId, accountName }, days }) => ({
        id,
        name,
        platform,
        status,
        accountId,
        accountName,
        figures: total(days),
      }))
      .toSorted((a, b) => Number(b.figures.spend) - Number(a.figures.spend)),
    byDay: [...byDay].toSorted(([a], [b]) => a.localeCompare(b)).map(([date, days]) => ({ date, ...total(days) })),
    accounts: [
      ...new Map(
        all.map(({ campaign: { accountId: id, accountName: name, platform } }) => [id, { id, name, platform }]),
      ).values(),
    ],
    updatedAt:
      all
        .map(({ campaign }) => campaign.updatedAt ?? "")
        .toSorted()
        .at(-1) || undefined,
  };
});

/** The return on investment: compares costs with sales by their UTM source. */
rule(service.getROI, async ({ dateFrom = "", dateTo = "", platform, accountId, utmSource = "" }, context) => {
  demandPeriod(dateFrom, dateTo);
  // The unspecified platform is a non-empty string, so it must be ruled out by name or it would
  // filter everything away.
  const isNamed = platform && platform !== "ADS_PLATFORM_UNSPECIFIED";
  const source = fold(utmSource.trim());
  const sourceOf = (ad: AdsCampaignJson) => fold(ad.utmSource ?? "");
  const all = campaignsOf(context);
  // An empty filter lets each ad through. `all` is kept beside it, since the ads outside the
  // filter decide below whose sales can be told apart.
  const ads = all.filter(
    (ad) =>
      (!isNamed || ad.platform === platform) &&
      (!accountId || ad.accountId === accountId) &&
      (!source || sourceOf(ad) === source),
  );
  const { spend = 0 } = total(ads.flatMap((ad) => within(ad, dateFrom, dateTo)));
  // A set, so that a source shared by several ads is asked about once; otherwise its sales would
  // be added once per ad.
  const sources = new Set(source ? [source] : ads.map(sourceOf).filter(Boolean));
  const byType = new Map<string, { orders: number; cents: number }>();
  // Revenue is summed in whole cents and converted back at the end, which avoids the rounding
  // errors of decimal fractions.
  let [revenue, orders, isKnown] = [0, 0, true];
  for (const name of sources) {
    // Membership is tested by object identity, which works because `ads` was filtered from the
    // same array.
    const campaigns = (isOwn: boolean) =>
      all
        .filter((ad) => sourceOf(ad) === name && ads.includes(ad) === isOwn)
        .map(({ utmCampaign = "" }) => fold(utmCampaign));
    const [own, others] = [campaigns(true), campaigns(false)];
    // If other accounts use the same source, only campaigns that they do not have tell whose buyers they are.
    const utmCampaigns = others.length ? own.filter((campaign) => campaign && !others.includes(campaign)) : [];
    // If the chosen ads have the campaigns "a" and "b" and the others have "b", only "a" is asked
    // about. Sales by "b" stay uncertain, so no return is given.
    if (others.length && utmCampaigns.length < own.length) isKnown = false;
    // An empty list of campaigns stands for the whole source, so asking with it here would count
    // the buyers of other accounts too.
    if (others.length && !utmCampaigns.length) continue;
    const { byPaymentType = [], byDay = [] } = await callRule(
      PedidoToolsService.method.salesAttribution,
      { dateFrom, dateTo, utmSource: name, utmCampaigns },
      context,
    );
    for (const { paymentType = "", orders: count = 0, value } of byPaymentType) {
      // The same payment type may come from several sources, so its figures are added to those
      // already found.
      const known = byType.get(paymentType) ?? { orders: 0, cents: 0 };
      byType.set(paymentType, { orders: known.orders + count, cents: known.cents + toCents(value) });
    }
    revenue += byDay.reduce((sum, day) => sum + toCents(day.revenue), 0);
    orders += byDay.reduce((sum, day) => sum + (day.orders ?? 0), 0);
  }
  // Without costs, or when some sales cannot be assigned, the return is left out rather than shown
  // as 0; spreading a falsy value adds no member.
  return {
    spend,
    orders,
    revenue: fromCents(revenue),
    ...(Number(spend) && isKnown && { roi: roi(fromCents(revenue), Number(spend)) }),
    byPaymentType: [...byType]
      .map(([paymentType, { orders: count, cents }]) => ({ paymentType, orders: count, value: fromCents(cents) }))
      .toSorted((a, b) => b.value - a.value),
  };
});
