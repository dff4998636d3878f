/** Key figures of the support center for a period, in the company's time zone. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { CaseDashboardService, type CaseDashboardResponseJson } from "#schema/supportcenter/case/dashboard_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { firstAnswerOf } from "./caseFigures.ts";
import { casesOf, channelOf, isOpen, OPEN } from "./cases.ts";
import { configOf } from "./config.ts";

/**
 * Milliseconds in a minute: differences of `Date` values are divided by it, as all durations here
 * are given in minutes.
 */
const MINUTE = 60_000;
/**
 * Limits both the lists of most frequent values and the list of oldest open cases.
 */
const ROWS = 10;

/** Read only these members of each case: there may be tens of thousands. */
const members = [
  "createdAt",
  "resolvedAt",
  "firstResponseAt",
  "handedOverAt",
  "status",
  "operatorId",
  "departmentId",
  "departmentName",
  "channelOrigin",
  "channelId",
  "integrationId",
  "visitorId",
  "visitorName",
  "personId",
  "csatRating",
  "botMessageCount",
  "botTokensUsed",
  "tags",
] as const satisfies (keyof CaseJson)[];
/**
 * Derived from the list, so that code which uses a member not read from the store fails to
 * compile. Extend `members` first when a figure needs more.
 */
type Item = Pick<CaseJson, (typeof members)[number]>;

/** The average of durations. */
class Mean {
  sum = 0;
  count = 0;

  /**
   * Takes the start in milliseconds and the end as text. A missing end becomes -1 and is skipped,
   * as is an end before the start. The negated comparison also catches NaN from an unreadable
   * time, which `minutes < 0` would let through and which would spoil the whole sum. A duration of
   * 0 counts.
   */
  add(from: number, to: string | undefined): void {
    const minutes = to ? (Date.parse(to) - from) / MINUTE : -1;
    if (!(minutes >= 0)) return;
    this.sum += minutes;
    this.count++;
  }

  /**
   * Without any duration the result is 0 and not NaN, so 0 can also mean that nothing was
   * measured.
   */
  get value(): number {
    return this.count ? this.sum / this.count : 0;
  }
}

/**
 * Counts items by key and keeps the describing members beside the count. The key must contain
 * everything that tells two rows apart.
 */
class Counts<More extends object> {
  private readonly found = new Map<string, More & { count: number }>();

  /**
   * `more` is called only for the first item of a key. Its labels stay, even if later items with
   * the same key carry another name.
   */
  add(key: string, more: () => More): void {
    const known = this.found.get(key);
    if (known) known.count++;
    else this.found.set(key, { ...more(), count: 1 });
  }

  /**
   * A new array each time, so callers may sort it in place; the rows inside are still the counted
   * objects themselves.
   */
  get all(): (More & { count: number })[] {
    return [...this.found.values()];
  }

  /** The most frequent values. */
  get top(): (More & { count: number })[] {
    // The sort is stable: values with equal counts stay in the order in which they were first
    // seen.
    return this.all.sort((a, b) => b.count - a.count).slice(0, ROWS);
  }
}

/** Day, weekday and hour of a time in the time zone. They are cached by hour, since working them out is slow. */
function clockIn(timeZone: string): (time: string) => { day: string; weekday: number; hour: number } {
  // The formatter is built once and shared by all calls. `h23` makes midnight hour 0 and not 24.
  const format = new Intl.DateTimeFormat("en-CA", {
    timeZone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    hourCycle: "h23",
  });
  const known = new Map<string, { day: string; weekday: number; hour: number }>();
  return (time) => {
    // The first 13 characters reach up to the hour, and the "Z" added below reads them as UTC, so
    // times must come as ISO text in UTC. For São Paulo, three hours behind, 01:40 UTC is looked
    // up as 01:00 and gives hour 22 of the day before.
    const key = time.slice(0, 13);
    let found = known.get(key);
    if (!found) {
      const part = Object.fromEntries(
        format.formatToParts(new Date(`${key}:00:00Z`)).map(({ type, value }) => [type, value]),
      );
      const day = `${part.year}-${part.month}-${part.day}`;
      // The weekday is that of the local day, 0 for Sunday. Noon in UTC together with `getUTCDay`
      // keeps the server's own time zone from shifting it.
      found = { day, weekday: new Date(`${day}T12:00:00Z`).getUTCDay(), hour: Number(part.hour) };
      known.set(key, found);
    }
    return found;
  };
}

/**
 * The bounds are exclusive and must ascend, since the first one above the age wins: 59 minutes is
 * "até 1 hora", exactly 60 is already "1 a 4 horas". Infinity takes the rest.
 */
const ages: [minutes: number, text: string][] = [
  [60, "até 1 hora"],
  [240, "1 a 4 horas"],
  [1440, "4 a 24 horas"],
  [4320, "1 a 3 dias"],
  [Infinity, "mais de 3 dias"],
];

/** The cases that are open now, whenever they began, with the oldest ones and their ages. */
function backlog(context: Context, match: object): Pick<CaseDashboardResponseJson, "oldestOpen" | "backlog"> {
  // Held as an array because it is walked twice. The order by creation matters: the oldest cases
  // are simply taken from the front.
  const open = [
    ...casesOf(context).iterate({ match: { ...match, status: OPEN }, orderBy: [{ fieldName: "createdAt" }] }),
  ];
  const ageOf = ({ createdAt }: CaseJson) => (Date.now() - Date.parse(createdAt ?? "")) / MINUTE;
  const counts = new Map<string, number>();
  for (const item of open) {
    // Relies on a valid `createdAt`: an age of NaN lies below no bound, not even Infinity.
    const bucket = ages.find(([minutes]) => ageOf(item) < minutes)![1];
    counts.set(bucket, (counts.get(bucket) ?? 0) + 1);
  }
  // Age groups appear in the order of `ages`, and those without cases are left out.
  return {
    oldestOpen: open.slice(0, ROWS).map((item) => ({
      caseId: item.id,
      number: item.number,
      ageMinutes: ageOf(item),
      departmentName: item.departmentName,
    })),
    backlog: ages.flatMap(([, bucket]) => (counts.has(bucket) ? [{ bucket, count: counts.get(bucket) }] : [])),
  };
}

/** Counts cases, and averages their times and ratings. */
class Course {
  private readonly counts = { totalCases: 0, openCases: 0, resolvedCases: 0, ratingCount: 0 };
  private readonly resolution = new Mean();
  private readonly firstResponse = new Mean();
  private readonly stars = new Counts<{ rating: number }>();

  add(item: Item): void {
    // An unreadable creation time gives NaN, which `Mean` skips: the case is still counted but
    // does not affect the averages.
    const begin = Date.parse(item.createdAt ?? "");
    this.counts.totalCases++;
    if (isOpen(item)) this.counts.openCases++;
    // A case that was closed without being resolved counts as neither open nor resolved.
    else if (item.resolvedAt) this.counts.resolvedCases++;
    this.resolution.add(begin, item.resolvedAt);
    this.firstResponse.add(begin, firstAnswerOf(item));
    const { csatRating: rating } = item;
    // A missing rating and 0 both mean not rated. This early return has to stay behind the other
    // counts, which apply to unrated cases too.
    if (!rating) return;
    this.counts.ratingCount++;
    this.stars.add(String(rating), () => ({ rating }));
  }

  get figures() {
    const ratings = this.stars.all.sort((a, b) => b.rating - a.rating);
    // Weighs each rating by its count: three ratings of 5 and one of 2 give 17, and divided by 4
    // an average of 4.25.
    const stars = ratings.reduce((sum, { rating, count }) => sum + rating * count, 0);
    return {
      totals: {
        ...this.counts,
        avgResolutionMinutes: this.resolution.value,
        avgFirstResponseMinutes: this.firstResponse.value,
        avgRating: this.counts.ratingCount ? stars / this.counts.ratingCount : 0,
      },
      ratings,
    };
  }
}

/** Counts cases by time, subject, channel and customer. */
class Spread {
  private readonly days = new Counts<{ day: string }>();
  /**
   * One row for each pair of day and department; cases without a department share one row per day.
   */
  private readonly departments = new Counts<{ day: string; key: string; label: string }>();
  private readonly hours = new Counts<{ weekday: number; hour: number }>();
  private readonly topics = new Counts<{ tag: string; departmentName: string }>();
  private readonly channels = new Counts<{ channel: CaseJson["channelOrigin"] }>();
  private readonly connections = new Counts<{
    channel: CaseJson["channelOrigin"];
    connectionId: string;
    channelId: string;
  }>();
  private readonly visitors = new Counts<{ visitorId: string; visitorName: string; personId: string }>();
  private readonly clock: ReturnType<typeof clockIn>;

  constructor(timeZone: string) {
    this.clock = clockIn(timeZone);
  }

  add(item: Item): void {
    const { createdAt = "", departmentId: key = "", departmentName = "", channelOrigin: channel } = item;
    const { day, weekday, hour } = this.clock(createdAt);
    this.days.add(day, () => ({ day }));
    this.departments.add(`${day} ${key}`, () => ({ day, key, label: departmentName || "Sem departamento" }));
    this.hours.add(`${weekday} ${hour}`, () => ({ weekday, hour }));
    // A case counts once for each of its tags, so the topics can add up to more than the number of
    // cases. The same tag in two departments gives two rows.
    for (const tag of item.tags ?? []) this.topics.add(`${tag} ${key}`, () => ({ tag, departmentName }));
    this.channels.add(channel ?? "", () => ({ channel }));
    const { channelId = "", visitorId = "", visitorName = "", personId = "" } = item;
    // The integration identifies the connection, with the channel as fallback. A case with neither
    // is missing from the connections but is still counted under its channel.
    const connectionId = item.integrationId || channelId;
    if (connectionId) this.connections.add(connectionId, () => ({ channel, connectionId, channelId }));
    if (visitorId) this.visitors.add(visitorId, () => ({ visitorId, visitorName, personId }));
  }

  /**
   * Names of connections are looked up only now, for the ten rows at most that remain, and not for
   * each case. Days are ISO text, so comparing them as text sorts by time; days without cases have
   * no row.
   */
  figures(context: Context) {
    const nameOf = (connectionId: string, channelId: string) =>
      context.records(IntegrationSchema).find(connectionId)?.name ??
      channelOf(context, channelId)?.name ??
      "Conexão excluída";
    return {
      perDay: this.days.all.sort((a, b) => a.day.localeCompare(b.day)),
      perDepartment: this.departments.all.sort((a, b) => a.day.localeCompare(b.day)),
      perHour: this.hours.all,
      topics: this.topics.top,
      channels: this.channels.top,
      connections: this.connections.top.map(({ channelId, ...one }) => ({
        ...one,
        name: nameOf(one.connectionId, channelId),
      })),
      topVisitors: this.visitors.top.map(({ count, ...one }) => ({ ...one, cases: count })),
    };
  }
}

/** Counts what the assistants have done. */
class Bot {
  private readonly counts = {
    botMessages: 0,
    botTokens: 0,
    casesWithBot: 0,
    resolvedWithoutOperator: 0,
    handoffs: 0,
  };
  private readonly handoff = new Mean();

  add(item: Item): void {
    const { botMessageCount = 0, botTokensUsed = 0 } = item;
    this.counts.botMessages += botMessageCount;
    this.counts.botTokens += botTokensUsed;
    if (botMessageCount) this.counts.casesWithBot++;
    // All four conditions are needed: an assistant wrote, the case is closed, no operator is
    // assigned, and no first response is recorded. The last one excludes cases that were answered
    // but carry no operator now.
    if (botMessageCount && !isOpen(item) && !item.operatorId && !item.firstResponseAt)
      this.counts.resolvedWithoutOperator++;
    if (item.handedOverAt) this.counts.handoffs++;
    // Without a handover the end is undefined and `Mean` leaves the case out, so the average
    // covers only cases that were handed over.
    this.handoff.add(Date.parse(item.createdAt ?? ""), item.handedOverAt);
  }

  get figures() {
    return { bot: { ...this.counts, avgHandoffMinutes: this.handoff.value } };
  }
}

rule(CaseDashboardService.method.figures, ({ from = "", to = "", departmentId = "", operatorId = "" }, context) => {
  // The negated comparison also rejects missing or unreadable dates, whose NaN makes every
  // comparison false. Equal ends are allowed.
  if (!(Date.parse(from) <= Date.parse(to))) throw invalid("O fim do período vem antes do começo.", "to");
  const { timeZone = "America/Sao_Paulo" } = configOf(context).businessHours ?? {};
  // Leaves out spam and cases merged into another one. An empty department or operator adds no
  // member, and thus no restriction.
  const match = {
    mergedIntoCaseId: "",
    spam: false,
    ...(departmentId && { departmentId }),
    ...(operatorId && { operatorId }),
  };
  // Index 0 pairs "GTE" with the start and index 1 "LTE" with the end, so both ends belong to the
  // period.
  const within = (["GTE", "LTE"] as const).map(
    (operator, end) => ({ fieldName: "createdAt", fieldType: "DATE_TIME", operator, value: end ? to : from }) as const,
  );
  const [course, spread, bot] = [new Course(), new Spread(timeZone), new Bot()];
  // A single pass feeds all three counters, so the cases need not be collected in memory first.
  for (const item of casesOf(context).parts(members, { match, conditions: within }))
    for (const part of [course, spread, bot]) part.add(item);
  // The backlog gets the department and operator filters but not the period. The parts are merged
  // flat, so their member names must not overlap: a later one would replace an earlier one.
  return { ...course.figures, ...spread.figures(context), ...bot.figures, ...backlog(context, match) };
});
