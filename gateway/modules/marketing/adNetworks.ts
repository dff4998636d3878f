/**
 * Simulates ad networks: each connected account has campaigns with new figures every hour. Money spent on posts at /redes
 * counts in a campaign of its own.
 */
import {
  AdsCampaignSchema,
  type AdsCampaignJson,
  type AdsDayJson,
  type AdsPlatformJson,
} from "#schema/marketing/ads/ads_pb.js";
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { serviceKey } from "../../../src/modules/integrations/shared/catalog.ts";
import { isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { Context } from "../../core/context.ts";
import { followRecords } from "../../core/records.ts";
import { makeDice } from "../../core/samples/dice.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const DAY = 86_400_000;
/** Days for which a new connection has figures already. */
const DAYS_KNOWN = 30;

/**
 * By the key of the integration's service. Integrations with any other key have no entry, and are
 * passed over below.
 */
const platforms: Partial<Record<string, { platform: AdsPlatformJson; utmSource: string; campaigns: string[] }>> = {
  metaads: {
    platform: "ADS_PLATFORM_META",
    utmSource: "facebook",
    campaigns: ["Novidades da loja", "Quem já visitou"],
  },
  googleads: { platform: "ADS_PLATFORM_GOOGLE", utmSource: "google", campaigns: ["Busca pela marca", "Perto de mim"] },
};
const platformOf = ({ service }: IntegrationJson) => platforms[serviceKey(service)];

const adsOf = (context: Context) => context.records(AdsCampaignSchema);
/**
 * Splits accents from their letters to drop them: "Quem já visitou" becomes "quem-ja-visitou".
 */
const tagOf = (name: string) => name.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase().replaceAll(" ", "-");

/** Figures of a day, always the same for one seed; today's grow during the day. */
function figuresOf(seed: string, date: string, now: Date): AdsDayJson {
  // The seed is the campaign's id with the date, so asking again gives the same rolls. They depend
  // on the order of the calls to `dice` too: a new one between them changes all figures after it.
  const dice = makeDice(`${seed} ${date}`);
  // Counts the hour that has begun: from 11:00 it is 12/24, so 48 clicks rolled for the day show
  // as 24. From 23:00 it is 1, which agrees with the figures once the day is over.
  const share = date === dayOf(now) ? (now.getHours() + 1) / 24 : 1;
  const clicks = Math.round(dice.between(12, 60) * share);
  return {
    date,
    spend: fromCents(clicks * dice.between(60, 120)),
    impressions: clicks * dice.between(30, 60),
    clicks,
    conversions: Math.round(clicks / 20),
  };
}

function upToDate(campaign: AdsCampaignJson, now: Date): AdsCampaignJson {
  const { id = "", days = [], startedAt, status } = campaign;
  // Leaves paused campaigns alone, among them the one for promoted posts, whose figures come from
  // `boost` only.
  if (status !== "ADS_STATUS_ACTIVE") return campaign;
  // The newest day stored, or the day of the start for a campaign without figures.
  const last =
    days
      .map(({ date = "" }) => date)
      .toSorted()
      .at(-1) ?? dayOf(new Date(Date.parse(startedAt!)));
  // The newest stored day is dropped and made anew, as it may have been stored before it was over.
  const known = days.filter(({ date }) => date !== last);
  const fresh: AdsDayJson[] = [];
  // Goes back from today to that day, for 366 days at most. If the 10th was stored last and today
  // is the 12th, this makes the 12th, 11th and 10th, and `known` keeps the 9th and before.
  for (let time = now.getTime(); dayOf(new Date(time)) >= last && fresh.length < 366; time -= DAY)
    fresh.push(figuresOf(id, dayOf(new Date(time)), now));
  return { ...campaign, days: [...fresh, ...known] };
}

/** Loads the current figures of all connected accounts. */
export function askAdNetworks(context: Context, now = new Date()): void {
  const accounts = context
    .records(IntegrationSchema)
    .list()
    .filter((account) => platformOf(account) && isOperational(account));
  if (!accounts.length) return;
  const known = adsOf(context).list();
  context.transaction(() => {
    for (const account of accounts) {
      const { platform, utmSource, campaigns } = platformOf(account)!;
      const own = known.filter(({ accountId }) => accountId === account.id);
      for (const campaign of own)
        adsOf(context).update(
          campaign.id!,
          { ...upToDate(campaign, now), accountName: account.name },
          { version: false },
        );
      // Campaigns are made only for an account that has none yet. The one for promoted posts does
      // not count, as a post may have been promoted first.
      if (own.some(({ utmCampaign }) => utmCampaign !== BOOSTS)) continue;
      for (const name of campaigns) {
        const made = adsOf(context).create({
          name,
          platform,
          utmSource,
          utmCampaign: tagOf(name),
          status: "ADS_STATUS_ACTIVE",
          accountId: account.id,
          accountName: account.name,
          objective: "Vendas",
          dailyBudget: 50,
          startedAt: new Date(now.getTime() - (DAYS_KNOWN - 1) * DAY).toISOString(),
        });
        // Needs a second step because the figures are seeded with the id, which the record gets
        // when created. Starting 29 days ago makes 30 days with today.
        adsOf(context).update(made.id!, upToDate(made, now), { version: false });
      }
    }
  });
}

const BOOSTS = "publicacoes";
/**
 * What each promotion adds, both to the campaign's day and to the post's total.
 */
const BOOST = { spend: 50, impressions: 3200, clicks: 90, conversions: 4 };
/** Revenue from each buyer. */
const SALE = 45;

/**
 * Totals of one post over all its promotions, whereas the campaign's days add up those of all
 * posts.
 */
export interface Boost {
  paidSpend: number;
  paidImpressions: number;
  paidClicks: number;
  paidConversions: number;
  paidRevenue: number;
  adsCampaignId: string;
  adsCampaignName: string;
}

/** Promotes a post; answers the total result, or nothing without a working ad account. */
export function boost(context: Context, before?: Boost): Boost | undefined {
  const account = context
    .records(IntegrationSchema)
    .list()
    .find((one) => serviceKey(one.service) === "metaads" && isOperational(one));
  if (!account) return undefined;
  // One such campaign for each account: it is found again by this pair, and created at the first
  // promotion.
  const match = { accountId: account.id, utmCampaign: BOOSTS };
  const campaign =
    adsOf(context).first({ match }) ??
    adsOf(context).create({
      ...match,
      name: "Impulsionar publicações",
      platform: "ADS_PLATFORM_META",
      utmSource: "facebook",
      // The campaign itself is paused: only promoted posts spend money in it.
      status: "ADS_STATUS_PAUSED",
      accountName: account.name,
      objective: "Publicações",
      startedAt: new Date().toISOString(),
    });
  const date = dayOf(new Date());
  const {
    spend = 0,
    impressions = 0,
    clicks = 0,
    conversions = 0,
  } = campaign.days?.find((day) => day.date === date) ?? {};
  // Adds to what earlier promotions brought today. Money is added in cents, which avoids rounding
  // errors of fractions.
  const today = {
    date,
    spend: fromCents(toCents(spend) + toCents(BOOST.spend)),
    impressions: impressions + BOOST.impressions,
    clicks: clicks + BOOST.clicks,
    conversions: conversions + BOOST.conversions,
  };
  const days = [today, ...(campaign.days ?? []).filter((day) => day.date !== date)];
  adsOf(context).update(campaign.id!, { ...campaign, days }, { version: false });
  // Adds to the earlier result without changing it. A second promotion gives a spend of 100 and a
  // revenue of 2 × 4 × 45 = 360.
  return {
    paidSpend: (before?.paidSpend ?? 0) + BOOST.spend,
    paidImpressions: (before?.paidImpressions ?? 0) + BOOST.impressions,
    paidClicks: (before?.paidClicks ?? 0) + BOOST.clicks,
    paidConversions: (before?.paidConversions ?? 0) + BOOST.conversions,
    paidRevenue: (before?.paidRevenue ?? 0) + BOOST.conversions * SALE,
    adsCampaignId: campaign.id!,
    adsCampaignName: campaign.name!,
  };
}

// Gives a newly connected account its figures at once instead of at the next hour. Campaigns
// written meanwhile are of another type, so they end at the first check and cause no loop.
followRecords((store, { typeName }, { org, id }) => {
  if (typeName !== IntegrationSchema.typeName) return;
  const context = new Context(store, { orgId: org });
  const account = context.records(IntegrationSchema).find(id);
  if (account && platformOf(account)) askAdNetworks(context);
});

/**
 * The hour last handled for each store, held in memory only: after a restart the next minute asks
 * again.
 */
const asked = new WeakMap<Store, string>();
everyMinute((store) => {
  // Date and hour in UTC, without minutes, so the text changes once an hour.
  const hour = new Date().toISOString().slice(0, 13);
  if (asked.get(store) === hour) return;
  // Noted before the work is done, so a failure is not repeated every minute but waits for the
  // next hour.
  asked.set(store, hour);
  return forEachCompany(store, askAdNetworks);
});
