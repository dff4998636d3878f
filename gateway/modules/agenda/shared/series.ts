/** Repeated events: one record holds the rule, and each day of it has an id of its own. */
import { RRuleTemporal } from "rrule-temporal";
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { addDay, DAY, momentOf, wallOf } from "../../../../src/modules/agenda/shared/zones.ts";
import { invalid } from "../../../core/errors.ts";

const FREQUENCIES = /(^|;)FREQ=(DAILY|WEEKLY|MONTHLY|YEARLY)(;|$)/;
/** Most days of a series: those of a daily one in ten years. */
const MOST_DAYS = 3660;

const time = (stamp: string | undefined): number => Date.parse(stamp ?? "");
export const lengthOf = ({ startTime, endTime }: EventJson): number => time(endTime) - time(startTime);
export const isSeries = ({ recurrenceRule }: EventJson): boolean => Boolean(recurrenceRule);

const known = new Map<string, RRuleTemporal>();

/** The part of a rule that picks the last day in shorter months, for a series that begins on the 29th or later. */
const MONTH_END = /;(?:BYMONTH=2;)?BYMONTHDAY=28,29[\d,]*;BYSETPOS=-1/;

function monthEnd(rule: string, day: string): string {
  const number = Number(day.slice(8));
  if (number < 29 || /;BY/.test(rule)) return "";
  const days = [28, 29, 30, 31].slice(0, number - 27).join();
  if (/FREQ=MONTHLY/.test(rule)) return `;BYMONTHDAY=${days};BYSETPOS=-1`;
  return /FREQ=YEARLY/.test(rule) && day.slice(5) === "02-29" ? `;BYMONTH=2;BYMONTHDAY=${days};BYSETPOS=-1` : "";
}

/** Extends the UNTIL day of a rule to its midnight in the schedule's time zone. */
const withWholeDay = (rule: string, zone: string): string =>
  rule.replace(/UNTIL=(\d{4})(\d\d)(\d\d)(T235959Z)?(?=;|$)/, (_, year, month, day) => {
    const end = momentOf(addDay(`${year}-${month}-${day}`), "00:00", zone) - 1000;
    return `UNTIL=${stampOf(end)}`;
  });

function ruleOf({ recurrenceRule = "", startTime }: EventJson, zone: string): RRuleTemporal {
  const { day, time: clock } = wallOf(startTime!, zone);
  const rrule = withWholeDay(recurrenceRule, zone) + monthEnd(recurrenceRule, day);
  const text = `DTSTART;TZID=${zone}:${day.replaceAll("-", "")}T${clock.replace(":", "")}00\nRRULE:${rrule}`;
  const found = known.get(text);
  if (found) return found;
  const rule = new RRuleTemporal({ rruleString: text, includeDtstart: true });
  if (known.size > 2000) known.clear();
  known.set(text, rule);
  return rule;
}

/** Reads a recurrence rule, with or without "RRULE:" before it; only daily to yearly ones are accepted. */
export function readRule(text = ""): string {
  const rule = text
    .trim()
    .replace(/^RRULE:/i, "")
    .toUpperCase();
  if (!rule) return "";
  if (!FREQUENCIES.test(rule) || /BYHOUR|BYMINUTE|BYSECOND|\s/.test(rule))
    throw invalid("A repetição deste compromisso não foi entendida.", "recurrenceRule");
  const count = Number(/COUNT=(\d+)/.exec(rule)?.[1] ?? 1);
  if (!(count >= 1 && count <= MOST_DAYS))
    throw invalid(`Um compromisso se repete de 1 a ${MOST_DAYS} vezes.`, "recurrenceRule");
  return rule;
}

/** What is left of a series after a moment; nothing if no day is. */
export function restOfSeries(
  series: EventJson,
  moment: number,
  zone: string,
): Pick<EventJson, "startTime" | "endTime" | "recurrenceRule" | "changedDays"> | undefined {
  const begin = time(series.startTime);
  if (begin > moment) return series;
  const next = ruleOf(series, zone).next(new Date(moment))?.epochMilliseconds;
  if (next === undefined) return undefined;
  const over = ruleOf(series, zone).between(new Date(begin), new Date(next - 1), true).length;
  const { recurrenceRule = "" } = series;
  const [old, now] = [wallOf(begin, zone).day, wallOf(next, zone).day];
  return {
    startTime: new Date(next).toISOString(),
    endTime: dayOf(series, next, zone).endTime,
    recurrenceRule:
      recurrenceRule.replace(/COUNT=(\d+)/, (_, count) => `COUNT=${Number(count) - over}`) +
      (now.slice(8) < old.slice(8) ? monthEnd(recurrenceRule, old) : ""),
    changedDays: (series.changedDays ?? []).filter((start) => time(start) >= next),
  };
}

/** The rule without that part, for a series that is moved to another day of the month. */
export const withoutMonthEnd = (rule = ""): string => rule.replace(MONTH_END, "");

/** When the last day of the series ends, or nothing for one without an end. */
export function endOfSeries(event: EventJson, zone: string): string | undefined {
  if (!/COUNT=|UNTIL=/.test(event.recurrenceRule ?? "")) return undefined;
  try {
    const days = ruleOf(event, zone).all((_, index) => index < MOST_DAYS);
    const last = days.at(-1)?.epochMilliseconds ?? time(event.startTime);
    return new Date(last + lengthOf(event)).toISOString();
  } catch {
    throw invalid("A repetição deste compromisso não foi entendida.", "recurrenceRule");
  }
}

const stampOf = (start: number): string => new Date(start).toISOString().replace(/[-:]|\.\d+/g, "");
export const dayId = (series: EventJson, start: number): string => `${series.id}_${stampOf(start)}`;

/** The series and the original start that an id of one day names. */
export function readDayId(id: string): { seriesId: string; start: number } | undefined {
  const match = /^(.+)_(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/.exec(id);
  if (!match) return undefined;
  const [, seriesId, year, month, day, hour, minute, second] = match;
  return { seriesId, start: Date.parse(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`) };
}

/** The event that the series has on one of its days. */
export function dayOf(series: EventJson, start: number, zone: string): EventJson {
  const { recurrenceRule: _1, changedDays: _2, seriesEnd: _3, seriesScheduleId: _4, cancelledFrom, ...common } = series;
  const isCancelled = cancelledFrom && start >= time(cancelledFrom);
  const end = series.allDay
    ? momentOf(addDay(wallOf(start, zone).day, Math.round(lengthOf(series) / DAY)), "00:00", zone)
    : start + lengthOf(series);
  return {
    ...common,
    ...(isCancelled && { status: "EVENT_STATUS_CANCELLED" as const }),
    id: dayId(series, start),
    seriesId: series.id,
    originalStart: new Date(start).toISOString(),
    startTime: new Date(start).toISOString(),
    endTime: new Date(end).toISOString(),
  };
}

/** The days that touch a period, but for those that were changed by themselves: these are events of their own. */
export function daysBetween(series: EventJson, from: number, to: number, zone: string): EventJson[] {
  if (time(series.startTime) >= to || time(series.seriesEnd) <= from) return [];
  const changed = new Set((series.changedDays ?? []).map(time));
  const starts = ruleOf(series, zone)
    .between(new Date(from - lengthOf(series)), new Date(to), true)
    .map((start) => start.epochMilliseconds);
  return starts
    .filter((start) => !changed.has(start))
    .map((start) => dayOf(series, start, zone))
    .filter((event) => time(event.startTime) < to && time(event.endTime) > from);
}

/** Finds the series' event on that day at its present hour, for ids made before the series was moved. */
export function findDay(series: EventJson, start: number, zone: string): EventJson | undefined {
  const { day } = wallOf(start, zone);
  const days = daysBetween(series, momentOf(day, "00:00", zone), momentOf(addDay(day), "00:00", zone), zone);
  return (
    days.find((event) => time(event.startTime) === start) ??
    days.find((event) => wallOf(event.startTime!, zone).day === day)
  );
}

/** Tells where a day of the series begins by its rule, after the series got another day or hour. */
export function shiftOf(
  before: EventJson,
  after: EventJson,
  zones: { before: string; after: string },
): (start: string) => string {
  const [old, now] = [wallOf(before.startTime!, zones.before), wallOf(after.startTime!, zones.after)];
  const shift = Math.round((Date.parse(now.day) - Date.parse(old.day)) / DAY);
  return (start) =>
    new Date(momentOf(addDay(wallOf(start, zones.before).day, shift), now.time, zones.after)).toISOString();
}
