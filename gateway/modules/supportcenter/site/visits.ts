/** Visits of the sites: where visitors come from, which pages they open, and the statistics of them. */
import { SiteVisitSchema, type TrackVisitorRequestJson } from "#schema/supportcenter/visitor/site_pb.js";
import type {
  TrafficSourceJson,
  VisitorJson,
  VisitorStatsGroupJson,
  VisitorStatsResponseJson,
} from "#schema/supportcenter/visitor/visitor_pb.js";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { dayText } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { guestsOn } from "../../../core/realtime.ts";
import { browserAndSystem } from "../../../core/access/devices.ts";
import { configOf } from "../config.ts";
import { visitorsOf } from "../contacts.ts";
import { widgetsOf } from "../shared/widgets.ts";

/**
 * A session ends after more than 30 minutes without a sign; at exactly 30 minutes it still goes
 * on.
 */
const SESSION = 30 * 60_000;
const MOST_PAGES = 50;

/**
 * The name must start the host or follow a dot: "google.com.br" and "br.search.yahoo.com" match,
 * "mygoogle.com" does not.
 */
const engines = /(^|\.)(google|bing|duckduckgo|yahoo|ecosia|yandex|baidu|busca)\.[a-z.]+$/;

/**
 * Gives undefined for text that is no URL and for schemes other than http and https, so callers
 * need a fallback.
 */
const addressOf = (text = ""): URL | undefined => {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return url && /^https?:$/.test(url.protocol) ? url : undefined;
};

interface Arrival {
  trafficSource: TrafficSourceJson;
  trafficSourceName: string;
  utmSource: string;
  utmMedium: string;
  utmCampaign: string;
}

/** How a visitor reached the site, by his first page and the page he came from. */
export function arrivalOf(landing: string, referrer: string): Arrival {
  const query = addressOf(landing)?.searchParams;
  const [utmSource, utmMedium, utmCampaign] = ["source", "medium", "campaign"].map((name) =>
    (query?.get(`utm_${name}`) ?? "").slice(0, 100),
  );
  const from = addressOf(referrer)?.hostname.replace(/^www\./, "") ?? "";
  const isOwn = from === addressOf(landing)?.hostname.replace(/^www\./, "");
  // A click id in the query is enough, even without utm_medium.
  const isPaid =
    /^(cpc|ppc|cpm|paid.*|display|ads?)$/i.test(utmMedium) ||
    ["gclid", "fbclid", "msclkid"].some((name) => query?.has(name));
  // The first match wins, so the order matters: a visit from google.com with a gclid is an
  // advertisement, not a search. An own page as referrer counts as direct unless utm_source is
  // set.
  const kind: [TrafficSourceJson, string] = isPaid
    ? ["TRAFFIC_SOURCE_ADVERTISEMENT", utmSource || from]
    : /^e?-?mail$|^newsletter$/i.test(utmMedium)
      ? ["TRAFFIC_SOURCE_EMAIL", utmSource]
      : engines.test(from)
        ? ["TRAFFIC_SOURCE_SEARCH", from]
        : (from && !isOwn) || utmSource
          ? ["TRAFFIC_SOURCE_REFERRAL", from || utmSource]
          : ["TRAFFIC_SOURCE_DIRECT", ""];
  return { trafficSource: kind[0], trafficSourceName: kind[1], utmSource, utmMedium, utmCampaign };
}

export function deviceOf(agent = ""): Pick<VisitorJson, "browser" | "os" | "device" | "userAgent"> {
  const [browser = "", os = ""] = browserAndSystem(agent);
  // Tablets are tested first because the agent of an iPad can also contain "Mobile".
  const device = /iPad|Tablet/.test(agent) ? "Tablet" : /Mobi|Android|iPhone/.test(agent) ? "Celular" : "Computador";
  return { userAgent: agent.slice(0, 300), browser, os, device };
}

/** Updates the visitor after a heartbeat or page view of his browser. */
export function noteVisit(
  context: Context,
  visitor: VisitorJson,
  sign: TrackVisitorRequestJson,
  widgetId: string,
  isNew: boolean,
): VisitorJson {
  const {
    url = "",
    title = "",
    referrer = "",
    hidden = false,
    idleSeconds = 0,
    language,
    timezone,
    inviteShown,
    isNewPage,
  } = sign;
  const time = Date.now();
  const at = new Date(time).toISOString();
  // Without a stored session start this is the first visit. Otherwise the gap since the last sign
  // decides.
  const isBack = !visitor.sessionStartedAt || time - Date.parse(visitor.lastActivity ?? "") > SESSION;
  const before = isBack ? [] : (visitor.sessionPages ?? []);
  // An unusable address keeps the page that was stored last.
  const page = addressOf(url)?.href ?? visitor.currentPage ?? "";
  // Also true when no page is listed yet, as undefined differs from any text. The title update
  // below relies on this, since with(-1) throws on an empty array.
  const hasMoved = isBack || isNewPage || before.at(-1)?.url !== page;
  // One record for each session, not for each page; visitorStats counts these.
  if (isBack)
    context.records(SiteVisitSchema).create({ visitorId: visitor.id, widgetConfigId: widgetId, startedAt: at, isNew });
  notePeak(context, time);
  // Later keys win: a new session clears inviteShownAt, but an invite shown with this same sign
  // sets it again. Language and time zone keep their stored values when the sign lacks them.
  const changes: VisitorJson = {
    ...(isBack && {
      ...arrivalOf(page, referrer),
      sessionStartedAt: at,
      landingPage: page,
      referrer: addressOf(referrer)?.href ?? "",
      visitCount: (visitor.visitCount ?? 0) + 1,
      inviteShownAt: undefined,
    }),
    currentPage: page,
    currentPageTitle: title.trim(),
    sessionPages: hasMoved
      ? [...before, { url: page, title: title.trim(), startedAt: at }].slice(-MOST_PAGES)
      : before.with(-1, { ...before.at(-1), title: title.trim() }),
    pageViews: (visitor.pageViews ?? 0) + (hasMoved ? 1 : 0),
    pageHidden: hidden,
    widgetConfigId: widgetId,
    lastActivity: at,
    lastInteractionAt: new Date(time - idleSeconds * 1000).toISOString(),
    ...(language && { language }),
    ...(timezone && { timezone }),
    ...(inviteShown && { inviteShownAt: at }),
  };
  return visitorsOf(context).update(visitor.id!, { ...visitor, ...changes }, { version: false });
}

// --- Statistics

const PEAK = "supportcenter.OnlinePeak";
const HOUR = 3_600_000;

/** Records the highest number of simultaneous visitors in each hour. */
function notePeak(context: Context, time: number): void {
  const { store, orgId } = context;
  // A visitor with several connections counts once. The one who sends this sign counts even if no
  // presence is found, hence at least 1.
  const online =
    new Set(guestsOn(channelAddress("supportcenter-visitors-presence", { org: orgId })).map(({ user }) => user)).size ||
    1;
  // The start of the hour in UTC is the id, so 14:37 and 14:59 share the record of 14:00.
  const id = new Date(Math.floor(time / HOUR) * HOUR).toISOString();
  // Only a higher number replaces the record, so its time is the moment when the peak was first
  // reached.
  if (Number(store.get(PEAK, orgId, id)?.data.count ?? 0) < online)
    store.put(PEAK, orgId, { id, data: { count: online, at: new Date(time).toISOString() } });
}

/**
 * 366 days, so that a full leap year fits.
 */
const LONGEST = 366 * 24 * HOUR;

interface Count {
  visits: number;
  visitors: Set<string>;
  newVisitors: number;
  peakOnline: number;
  peakOnlineAt?: string;
}

/**
 * A function, because each count is changed in place and needs a Set of its own.
 */
const empty = (): Count => ({ visits: 0, visitors: new Set(), newVisitors: 0, peakOnline: 0 });

/** Counts visits by a key, such as the day. */
class Groups {
  private readonly found = new Map<string, Count>();

  /**
   * Creates the count on first use, so merely asking for a key adds it to the result.
   */
  of(key: string): Count {
    return this.found.get(key) ?? this.found.set(key, empty()).get(key)!;
  }

  get busiest(): [key: string, count: Count] {
    // On equal visits the key that was added first stays. Without any groups the key is empty and
    // the counts are zero.
    return [...this.found].reduce((top, one) => (one[1].visits > top[1].visits ? one : top), ["", empty()]);
  }

  sorted(labelOf: (key: string) => string): VisitorStatsGroupJson[] {
    // Text order is also time order for days like "2026-12-22" and for two-digit hours.
    const keys = [...this.found.keys()].sort((a, b) => a.localeCompare(b));
    return keys.map((key) => groupOf(key, labelOf(key), this.of(key)));
  }
}
const groupOf = (key: string, label: string, { visitors, ...count }: Count): VisitorStatsGroupJson => ({
  key,
  label,
  ...count,
  visitors: visitors.size,
});

/** Day and hour of a time in the company's time zone: "2026-12-22" and "14". */
function clockOf(context: Context): (time: string) => { day: string; hour: string } {
  const { timeZone = "America/Sao_Paulo" } = configOf(context).businessHours ?? {};
  // The Swedish format gives "2026-12-22 14:05", which splits at the space into day and clock.
  const format = new Intl.DateTimeFormat("sv-SE", { timeZone, dateStyle: "short", timeStyle: "short" });
  return (time) => {
    const [day, clock] = format.format(new Date(time)).split(" ");
    return { day, hour: clock.slice(0, 2) };
  };
}

export function visitorStats(context: Context, from: string, to: string): VisitorStatsResponseJson {
  const [begin, end] = [Date.parse(from), Date.parse(to)];
  // Written as a negation so that unreadable dates are refused too: comparisons with NaN are
  // false.
  if (!(end > begin)) throw invalid("Escolha um período.", "from");
  if (end - begin > LONGEST) throw invalid("O período tem até um ano.", "to");
  const placeOf = clockOf(context);
  const totals = empty();
  // allDays takes in visits outside the period as well, for the records; the other groups hold
  // only the period asked for.
  const [days, hours, widgets, allDays] = [new Groups(), new Groups(), new Groups(), new Groups()];

  let since: string | undefined;
  for (const { startedAt = "", visitorId = "", isNew, widgetConfigId = "" } of context
    .records(SiteVisitSchema)
    .iterate({ orderBy: [{ fieldName: "startedAt" }] })) {
    const { day, hour } = placeOf(startedAt);
    // Visits come in order of their start, so the first one gives the earliest time.
    since ??= startedAt;
    const time = Date.parse(startedAt);
    // The end is exclusive, so adjoining periods do not count a visit twice.
    const isAsked = time >= begin && time < end;
    for (const count of [
      allDays.of(day),
      ...(isAsked ? [totals, days.of(day), hours.of(hour), widgets.of(widgetConfigId)] : []),
    ]) {
      count.visits++;
      // Three visits by one person on a day give 3 visits but 1 visitor. Visitors of single days
      // therefore must not be added up for the total.
      count.visitors.add(visitorId);
      if (isNew) count.newVisitors++;
    }
  }

  let peak = { count: 0, at: undefined as string | undefined };
  for (const { id, data } of context.store.list(PEAK, context.orgId)) {
    const [count, at] = [Number(data.count), String(data.at)];
    // Runs before the period is checked, as this record covers all stored hours.
    if (count > peak.count) peak = { count, at };
    // The moment of the peak decides, not the start of its hour: for a period from 14:30, a peak
    // at 14:37 counts and one at 14:10 does not.
    if (Date.parse(id) < begin - HOUR || Date.parse(at) >= end || Date.parse(at) < begin) continue;
    const { day, hour } = placeOf(at);
    // Peaks are compared, not added. A day or hour with a peak but no visit start still appears,
    // with zero visits.
    for (const group of [totals, days.of(day), hours.of(hour)])
      if (count > group.peakOnline) Object.assign(group, { peakOnline: count, peakOnlineAt: at });
  }

  // Visits outlive their widget, so an id without a name gets a substitute label below.
  const names = new Map(widgetsOf(context).map(({ id = "", name = "" }) => [id, name]));
  const [bestDay, best] = allDays.busiest;
  return {
    totals: groupOf("", "", totals),
    days: days.sorted(dayText),
    hours: hours.sorted((hour) => `${Number(hour)}h`),
    connections: widgets.sorted((id) => names.get(id) ?? "Chat excluído"),
    records: {
      bestDay,
      bestDayVisitors: best.visitors.size,
      bestDayVisits: best.visits,
      peakOnline: peak.count,
      peakOnlineAt: peak.at,
      since,
    },
  };
}
