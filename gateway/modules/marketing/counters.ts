/** Counters of a campaign's messages, updated as events arrive. */
import type { TrackingEventJson } from "#schema/apps/message/message_pb.js";
import {
  CampaignSchema,
  type CampaignJson,
  type ClickedLinkJson,
  type DispatchEventJson,
} from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import type { Context } from "../../core/context.ts";
import { publish } from "../../core/realtime.ts";
import { followMessages, followQueue, whyWaiting, type MessageNews } from "../messages/shared/sending.ts";
import { followRefusals } from "../privacy/shared/subscriptions.ts";
import { bare, writtenLink } from "./content.ts";
import { whileRunning } from "../../core/starting.ts";

/** Kind of record with the recipients of a campaign being sent; another record holds the progress. */
export const PLAN = "gateway.CampaignPlan";
/**
 * While a campaign has a record of this kind, `settled` does not end, pause or resume it, whatever
 * its counters say.
 */
export const PLACE = "gateway.CampaignPlace";

/** Most links that are listed; clicks on others are only counted. */
const MOST_LINKS = 100;
/**
 * Most entries kept in a campaign's log; the oldest are dropped first.
 */
const MOST_STEPS = 50;

/**
 * Stores the campaign, which must have an id. The other functions that change a campaign return a
 * copy, and it is lost unless it passes through here.
 */
export const keep = (context: Context, campaign: CampaignJson): CampaignJson =>
  context.records(CampaignSchema).update(campaign.id!, campaign, { version: false });

/** Adds an entry to the campaign's log. */
export function noted(context: Context, campaign: CampaignJson, stage: string, message = ""): CampaignJson {
  // The entry records the totals at this moment, so counters must be updated before the call.
  // Bounced messages count as failed here.
  const step: DispatchEventJson = {
    at: new Date().toISOString(),
    stage,
    message,
    userName: context.caller.user?.name,
    sent: campaign.totalSent,
    failed: (campaign.totalFailed ?? 0) + (campaign.totalBounced ?? 0),
  };
  return { ...campaign, sendHistory: [...(campaign.sendHistory ?? []), step].slice(-MOST_STEPS) };
}

/**
 * When and at which stage each campaign was last told, by its id. It is kept in memory and not in
 * the store.
 */
const lastTold = whileRunning(new Map<string, { at: number; stage: string }>());
const SECOND = 1000;

/**
 * Any status not listed here is told as "sending".
 */
const stages: Partial<Record<NonNullable<CampaignJson["status"]>, string>> = {
  CAMPAIGN_STATUS_COMPLETED: "completed",
  CAMPAIGN_STATUS_FAILED: "failed",
  CAMPAIGN_STATUS_PAUSED: "paused",
};

/** Tells open pages of the progress at most once a second, of the end at once, and of opened messages every few seconds (throttle). */
export function tellProgress(context: Context, campaign: CampaignJson, isNews = true): void {
  // Updates that come too soon are dropped, not queued. Nothing is lost for long, as each one
  // carries totals rather than differences, so the next one told makes up for it.
  const { id = "", status } = campaign;
  const stage = stages[status!] ?? "sending";
  const now = Date.now();
  const isSending = stage === "sending";
  const last = lastTold.get(id);
  // Tell at once when a campaign is paused or resumed.
  const isTurn = last !== undefined && last.stage !== stage;
  // While sending, an update 400 ms after the last is dropped, and one after 1000 ms passes. In
  // other stages, `isNews` passes at once, and the rest waits 5 seconds. A campaign not told
  // before passes, since its last time counts as 0.
  if ((isSending || !isNews) && !isTurn && now - (last?.at ?? 0) < (isSending ? SECOND : 5 * SECOND)) return;
  lastTold.set(id, { at: now, stage });
  const progress = {
    campaignId: id,
    executionId: campaign.dispatchExecutionId ?? "",
    stage,
    total: campaign.dispatchProgressTotal ?? 0,
    processed: campaign.dispatchProgressProcessed ?? 0,
    sent: campaign.dispatchProgressSent ?? 0,
    failed: campaign.dispatchProgressFailed ?? 0,
    message: campaign.errorMessage ?? "",
    timestamp: now,
  };
  context.afterwards(() => publish(channelAddress("campaign-dispatch", { org: context.orgId }), "progress", progress));
}

/** Updates a campaign's status after some of its messages were sent or given up. */
export function settled(context: Context, campaign: CampaignJson): CampaignJson {
  // Works out the status from the counters and the account's state. It stores nothing, and may be
  // called again with the same counters.
  const {
    id = "",
    status,
    dispatchProgressTotal: total = 0,
    dispatchProgressSent: sent = 0,
    dispatchProgressFailed: failed = 0,
    integrationId = "",
  } = campaign;
  // A campaign that has ended or not begun is returned as it is, so late events cannot end it
  // twice.
  if (status !== "CAMPAIGN_STATUS_SENDING" && status !== "CAMPAIGN_STATUS_PAUSED") return campaign;
  // Processed messages are derived from the two counters, so they cannot drift apart from them.
  const next = { ...campaign, dispatchProgressProcessed: sent + failed };
  if (context.store.get(PLACE, context.orgId, id)) return next;
  // One sent message is enough for completion: of 10, 7 sent and 3 failed is completed, while 0
  // sent and 10 failed is a failure.
  if (sent + failed >= total) {
    const now = new Date().toISOString();
    const isOut = sent > 0;
    const ended: CampaignJson = {
      ...next,
      status: isOut ? "CAMPAIGN_STATUS_COMPLETED" : "CAMPAIGN_STATUS_FAILED",
      dispatchFinishedAt: now,
      completedAt: isOut ? now : undefined,
      // Clear the reason of a pause that is over.
      errorMessage: campaign.dispatchLastError || (status === "CAMPAIGN_STATUS_PAUSED" ? "" : campaign.errorMessage),
    };
    return noted(context, ended, isOut ? "completed" : "failed", ended.errorMessage);
  }
  // The campaign is being stopped, and the rest is given up.
  if (campaign.dispatchLastError) return next;
  const why = whyWaiting(context, integrationId);
  const isPaused = status === "CAMPAIGN_STATUS_PAUSED";
  // Nothing holds the account back, so a paused campaign resumes and its reason is cleared.
  if (!why)
    return isPaused
      ? noted(context, { ...next, status: "CAMPAIGN_STATUS_SENDING", errorMessage: "" }, "sending")
      : next;
  // The same reason again adds no entry to the log; a new reason does.
  if (isPaused && campaign.errorMessage === why) return next;
  return noted(context, { ...next, status: "CAMPAIGN_STATUS_PAUSED", errorMessage: why }, "paused", why);
}

const plus = (value = 0, more = 1) => value + more;

/**
 * Adds a click to the list of links. Clicks count each time, recipients only when `isFirst` is
 * set. An empty address, or a new one when 100 are listed, leaves the list unchanged.
 */
function withClick(links: readonly ClickedLinkJson[] = [], url: string, isFirst: boolean): ClickedLinkJson[] {
  if (!url) return [...links];
  const known = links.find((link) => link.url === url);
  if (!known) return links.length < MOST_LINKS ? [...links, { url, recipients: 1, clicks: 1 }] : [...links];
  return links.map((link) =>
    link === known ? { ...link, clicks: plus(link.clicks), recipients: plus(link.recipients, isFirst ? 1 : 0) } : link,
  );
}

/**
 * Without `url` it counts events for any address. Otherwise UTM parameters are removed before
 * comparing, so `url` must come without them too.
 */
const countOf = (events: readonly TrackingEventJson[] = [], type: TrackingEventJson["type"], url?: string) =>
  events.filter((event) => event.type === type && (url === undefined || bare(event.url) === url)).length;

/**
 * Adds one message's news to the campaign's counters and returns a copy. The caller chains it over
 * several messages before storing once.
 */
function counted(context: Context, campaign: CampaignJson, { message, left, events = [] }: MessageNews): CampaignJson {
  if (left)
    return {
      ...campaign,
      totalSent: plus(campaign.totalSent),
      dispatchProgressSent: plus(campaign.dispatchProgressSent),
    };
  const next = { ...campaign };
  const all = message.trackingEvents ?? [];
  // True if the message has no earlier event of this type, which needs `trackingEvents` to include
  // the new ones already. With one new opening, 1 in all equals 1 new and is the first; 3 in all
  // does not.
  const isFirst = (type: TrackingEventJson["type"], url?: string) =>
    countOf(all, type, url) === countOf(events, type, url);
  for (const { type, source, url, occurredAt = "" } of events) {
    if (type === "TRACKING_EVENT_TYPE_DELIVERED") next.totalDelivered = plus(next.totalDelivered);
    if (type === "TRACKING_EVENT_TYPE_READ" && seesOpens(campaign)) {
      next.totalOpenEvents = plus(next.totalOpenEvents);
      if (isFirst(type)) {
        const opened = plus(next.totalOpened);
        const seconds = Math.max(0, (Date.parse(occurredAt) - Date.parse(message.createdAt ?? occurredAt)) / SECOND);
        // Updates the average without keeping the single times. With an average of 60 seconds over
        // 2 openings, a third after 120 seconds gives (60 × 2 + 120) / 3 = 80.
        next.avgTimeToFirstOpenSeconds =
          (Number(next.avgTimeToFirstOpenSeconds ?? 0) * (opened - 1) + seconds) / opened;
        next.totalOpened = opened;
      }
    }
    if (type === "TRACKING_EVENT_TYPE_CLICKED") {
      next.totalClickEvents = plus(next.totalClickEvents);
      if (isFirst(type)) next.totalClicked = plus(next.totalClicked);
      // The creative may no longer be found; with an empty one, the link is counted under the
      // address that was clicked.
      const creative = context.records(CreativeSchema).find(campaign.creativeId ?? "") ?? {};
      // Links with variables differ for each recipient, so the click is put under the link as
      // written in the creative.
      const link = writtenLink(campaign, creative, bare(url));
      next.clickedLinks = withClick(next.clickedLinks, link, isFirst(type, bare(url)));
    }
    if (type !== "TRACKING_EVENT_TYPE_FAILED") continue;
    // The message was given up in the queue, as when the sending is stopped.
    if (source === "queue") next.dispatchProgressFailed = plus(next.dispatchProgressFailed);
    // A failure after sending does not touch the progress, where the message already counts as
    // sent; counting it again would make processed exceed the total. For e-mails it is a bounce,
    // for other channels a failure.
    if (source !== "queue" && campaign.channel === "email") next.totalBounced = plus(next.totalBounced);
    else next.totalFailed = plus(next.totalFailed);
  }
  return next;
}

/** Whether opened messages are counted: for e-mails only if the campaign says so. */
export const seesOpens = ({ channel, trackOpens }: CampaignJson): boolean => channel !== "email" || Boolean(trackOpens);

followMessages((context, news) => {
  // Other messages pass through the same feed, so only those of a campaign are kept.
  const mine = news.filter(({ message }) => message.type === "MESSAGE_TYPE_CAMPAIGN" && message.documentId);
  // Grouping lets each campaign be read, settled and stored once, however many of its messages
  // have news.
  for (const [id, items] of Map.groupBy(mine, ({ message }) => message.documentId!)) {
    const campaign = context.records(CampaignSchema).find(id);
    if (!campaign) continue;
    const next = keep(
      context,
      settled(
        context,
        items.reduce((sum, item) => counted(context, sum, item), campaign),
      ),
    );
    // A changed status is told at once; otherwise the limits of `tellProgress` apply, as for
    // openings after the end.
    tellProgress(context, next, next.status !== campaign.status);
  }
});

// Show in campaigns that their account is offline, or works again.
followQueue((context, integrationId) => {
  const waiting = context
    .records(CampaignSchema)
    .list({ match: { integrationId, status: ["CAMPAIGN_STATUS_SENDING", "CAMPAIGN_STATUS_PAUSED"] } });
  // `settled` handles both directions, pausing when the account has a reason to wait and resuming
  // when it has none. Campaigns whose status and reason stay the same are not stored.
  for (const campaign of waiting) {
    const next = settled(context, campaign);
    if (next.status !== campaign.status || next.errorMessage !== campaign.errorMessage)
      tellProgress(context, keep(context, next));
  }
});

/** Count each recipient who unsubscribes by a campaign's link once; his reason may follow later. */
followRefusals((company, _email, { before, now }) => {
  const campaign = now?.campaignId ? company.records(CampaignSchema).find(now.campaignId) : undefined;
  if (!campaign) return;
  // The refusal was already counted for this campaign, as when the reason is given later, so the
  // total must not rise again.
  const isSame = before?.campaignId === now!.campaignId;
  const reasons = new Map(campaign.unsubscribeReasons?.map(({ reason = "", count = 0 }) => [reason, count]));
  const add = (reason: string, more: number) => reason && reasons.set(reason, (reasons.get(reason) ?? 0) + more);
  // The old reason is taken back before the new one is added. Changing from A to B turns A 1 into
  // A 0 and B 1, and A then leaves the list; an unchanged reason ends with the same count.
  if (isSame) add(before!.reason, -1);
  add(now!.reason, 1);
  const unsubscribeReasons = [...reasons]
    .filter(([, count]) => count > 0)
    .map(([reason, count]) => ({ reason, count }));
  keep(company, {
    ...campaign,
    totalUnsubscribed: plus(campaign.totalUnsubscribed, isSame ? 0 : 1),
    unsubscribeReasons,
  });
});
