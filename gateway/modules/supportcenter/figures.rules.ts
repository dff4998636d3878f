/** Key figures of the support center, within a period and in its own time zone. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { CaseDashboardService, type CaseDashboardResponseJson } from "#schema/supportcenter/case/dashboard_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { firstAnswerOf } from "./caseFigures.ts";
import { casesOf, channelOf, isOpen, OPEN } from "./cases.ts";
import { configOf } from "./config.ts";

const MINUTE = 60_000;
const ROWS = 10;

/** Read for each case: of sixty thousand nobody wants more. */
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

/** Adds up values, and finds their mean. */
class Mean {
  sum = 0;
  count = 0;

  add(from: number, to: string | undefined): void {
    const minutes = to ? (Date.parse(to) - from) / MINUTE : -1;
    if (!(minutes >= 0)) return;
    this.sum += minutes;
    this.count++;
  }

  get value(): number {
    return this.count ? this.sum / this.count : 0;
  }
}

class Counts<More extends object> {
  private readonly found = new Map<string, More & { count: number }>();

  add(key: string, more: () => More): void {
    const known = this.found.get(key);
    if (known) known.count++;
    else this.found.set(key, { ...more(), count: 1 });
  }

  get all(): (More & { count: number })[] {
    return [...this.found.values()];
  }

  /** The most frequent ones. */
  get top(): (More & { count: number })[] {
    return this.all.sort((a, b) => b.count - a.count).slice(0, ROWS);
  }
}

/** Day, weekday and hour there. Within an hour they are the same, so each is worked out once. */
function clockIn(timeZone: string): (time: string) => { day: string; weekday: number; hour: number } {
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
    const key = time.slice(0, 13);
    let found = known.get(key);
    if (!found) {
      const part = Object.fromEntries(
        format.formatToParts(new Date(`${key}:00:00Z`)).map(({ type, value }) => [type, value]),
      );
      const day = `${part.year}-${part.month}-${part.day}`;
      found = { day, weekday: new Date(`${day}T12:00:00Z`).getUTCDay(), hour: Number(part.hour) };
      known.set(key, found);
    }
    return found;
  };
}

const ages: [minutes: number, text: string][] = [
  [60, "até 1 hora"],
  [240, "1 a 4 horas"],
  [1440, "4 a 24 horas"],
  [4320, "1 a 3 dias"],
  [Infinity, "mais de 3 dias"],
];

/** What is open now, whenever it began: those who wait longest are the reason to look. */
function backlog(context: Context, match: object): Pick<CaseDashboardResponseJson, "oldestOpen" | "backlog"> {
  const open = [
    ...casesOf(context).iterate({ match: { ...match, status: OPEN }, orderBy: [{ fieldName: "createdAt" }] }),
  ];
  const ageOf = ({ createdAt }: CaseJson) => (Date.now() - Date.parse(createdAt ?? "")) / MINUTE;
  const counts = new Map<string, number>();
  for (const item of open) {
    const bucket = ages.find(([minutes]) => ageOf(item) < minutes)![1];
    counts.set(bucket, (counts.get(bucket) ?? 0) + 1);
  }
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

rule(CaseDashboardService.method.figures, ({ from = "", to = "", departmentId = "", operatorId = "" }, context) => {
  if (!(Date.parse(from) <= Date.parse(to))) throw invalid("O fim do período vem antes do começo.", "to");
  const { timeZone = "America/Sao_Paulo" } = configOf(context).businessHours ?? {};
  const clock = clockIn(timeZone);
  const match = {
    mergedIntoCaseId: "",
    spam: false,
    ...(departmentId && { departmentId }),
    ...(operatorId && { operatorId }),
  };
  const within = (["GTE", "LTE"] as const).map(
    (operator, end) => ({ fieldName: "createdAt", fieldType: "DATE_TIME", operator, value: end ? to : from }) as const,
  );

  const totals = { totalCases: 0, openCases: 0, resolvedCases: 0, ratingCount: 0 };
  const bot = { botMessages: 0, botTokens: 0, casesWithBot: 0, resolvedWithoutOperator: 0, handoffs: 0 };
  const [resolution, firstResponse, handoff] = [new Mean(), new Mean(), new Mean()];
  let stars = 0;
  const days = new Counts<{ day: string }>();
  const departments = new Counts<{ day: string; key: string; label: string }>();
  const hours = new Counts<{ weekday: number; hour: number }>();
  const topics = new Counts<{ tag: string; departmentName: string }>();
  const channels = new Counts<{ channel: CaseJson["channelOrigin"] }>();
  const connections = new Counts<{ channel: CaseJson["channelOrigin"]; connectionId: string; channelId: string }>();
  const visitors = new Counts<{ visitorId: string; visitorName: string; personId: string }>();
  const ratings = new Counts<{ rating: number }>();

  for (const item of casesOf(context).parts(members, { match, conditions: within })) {
    const {
      createdAt = "",
      departmentId: department = "",
      departmentName = "",
      channelOrigin: channel,
      channelId = "",
      visitorId = "",
      botMessageCount = 0,
      csatRating = 0,
    } = item;
    const { day, weekday, hour } = clock(createdAt);
    const begin = Date.parse(createdAt);
    const isOver = !isOpen(item);
    totals.totalCases++;
    if (!isOver) totals.openCases++;
    // One that ended without having been resolved is neither.
    else if (item.resolvedAt) totals.resolvedCases++;
    resolution.add(begin, item.resolvedAt);
    firstResponse.add(begin, firstAnswerOf(item));
    days.add(day, () => ({ day }));
    departments.add(`${day} ${department}`, () => ({
      day,
      key: department,
      label: departmentName || "Sem departamento",
    }));
    hours.add(`${weekday} ${hour}`, () => ({ weekday, hour }));
    for (const tag of item.tags ?? []) topics.add(`${tag} ${department}`, () => ({ tag, departmentName }));
    channels.add(channel ?? "", () => ({ channel }));
    const connectionId = item.integrationId || channelId;
    if (connectionId) connections.add(connectionId, () => ({ channel, connectionId, channelId }));
    if (visitorId)
      visitors.add(visitorId, () => ({
        visitorId,
        visitorName: item.visitorName ?? "",
        personId: item.personId ?? "",
      }));
    if (csatRating) {
      totals.ratingCount++;
      stars += csatRating;
      ratings.add(String(csatRating), () => ({ rating: csatRating }));
    }
    bot.botMessages += botMessageCount;
    bot.botTokens += item.botTokensUsed ?? 0;
    if (botMessageCount) bot.casesWithBot++;
    if (isOver && botMessageCount && !item.operatorId && !item.firstResponseAt) bot.resolvedWithoutOperator++;
    if (item.handedOverAt) bot.handoffs++;
    handoff.add(begin, item.handedOverAt);
  }

  return {
    totals: {
      ...totals,
      avgResolutionMinutes: resolution.value,
      avgFirstResponseMinutes: firstResponse.value,
      avgRating: totals.ratingCount ? stars / totals.ratingCount : 0,
    },
    perDay: days.all.sort((a, b) => a.day.localeCompare(b.day)),
    perDepartment: departments.all.sort((a, b) => a.day.localeCompare(b.day)),
    perHour: hours.all,
    topics: topics.top,
    channels: channels.top,
    connections: connections.top.map(({ channelId, ...one }) => ({
      ...one,
      name:
        context.records(IntegrationSchema).find(one.connectionId)?.name ??
        channelOf(context, channelId)?.name ??
        "Conexão excluída",
    })),
    topVisitors: visitors.top.map(({ count, ...one }) => ({ ...one, cases: count })),
    ratings: ratings.all.sort((a, b) => b.rating - a.rating),
    bot: { ...bot, avgHandoffMinutes: handoff.value },
    ...backlog(context, match),
  };
});
