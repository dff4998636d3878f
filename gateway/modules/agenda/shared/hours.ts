/** Opening hours of schedules and professionals on a day, as stretches of moments: [from, to). */
import type {
  AvailabilityExceptionJson,
  AvailabilityRuleJson,
  DayOfWeekJson,
} from "#schema/agenda/common/common_pb.js";
import type { ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import type { ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { nationalHoliday } from "../../../../src/core/brazil/holidays.ts";
import { momentOf, wallOf, weekdayOf } from "../../../../src/modules/agenda/shared/zones.ts";

export type Stretch = readonly [from: number, to: number];

export const weekdays: readonly DayOfWeekJson[] = [
  "DAY_OF_WEEK_MONDAY",
  "DAY_OF_WEEK_TUESDAY",
  "DAY_OF_WEEK_WEDNESDAY",
  "DAY_OF_WEEK_THURSDAY",
  "DAY_OF_WEEK_FRIDAY",
  "DAY_OF_WEEK_SATURDAY",
  "DAY_OF_WEEK_SUNDAY",
];

/** Sorts stretches, and joins those that touch or overlap. */
export function joined(stretches: readonly Stretch[]): Stretch[] {
  const result: [number, number][] = [];
  for (const [from, to] of stretches.filter(([start, end]) => end > start).toSorted(([a], [b]) => a - b)) {
    const last = result.at(-1);
    if (last && from <= last[1]) last[1] = Math.max(last[1], to);
    else result.push([from, to]);
  }
  return result;
}

export const without = (stretches: readonly Stretch[], taken: readonly Stretch[]): Stretch[] =>
  taken.reduce<Stretch[]>(
    (left, [from, to]) =>
      left.flatMap(([start, end]) =>
        to <= start || from >= end
          ? [[start, end] as const]
          : (
              [
                [start, from],
                [to, end],
              ] as const
            ).filter(([a, b]) => b > a),
      ),
    [...stretches],
  );

const common = (one: readonly Stretch[], other: readonly Stretch[]): Stretch[] =>
  one
    .flatMap(([from, to]) => other.map(([start, end]) => [Math.max(from, start), Math.min(to, end)] as const))
    .filter(([from, to]) => to > from);

interface Week {
  availability?: AvailabilityRuleJson[];
  exceptions?: AvailabilityExceptionJson[];
}

interface Opening {
  open: Stretch[];
  /** Why nothing is open, or less than usual. */
  reason: string;
}

/** The hours of a rule or exception on that day; without hours, all of it. */
const stretchOn =
  (day: string, zone: string) =>
  ({ startTime = "", endTime = "" }: { startTime?: string; endTime?: string }): Stretch => [
    momentOf(day, startTime || "00:00", zone),
    momentOf(day, endTime && endTime !== "00:00" ? endTime : "24:00", zone),
  ];

const exceptionsOn = ({ exceptions = [] }: Week, day: string): AvailabilityExceptionJson[] =>
  exceptions.filter(({ date = "", endDate }) => day >= date && day <= (endDate || date));

function openingOf(week: Week, day: string, zone: string, holiday = ""): Opening {
  const stretch = stretchOn(day, zone);
  const rules = (week.availability ?? []).filter(
    ({ active, dayOfWeek }) => active && dayOfWeek === weekdays[weekdayOf(day) - 1],
  );
  const today = exceptionsOn(week, day);
  const closed = today.filter(({ available }) => !available);
  const usual = holiday ? [] : rules.map(stretch);
  const open = joined([
    ...without(joined(usual), closed.map(stretch)),
    ...today.filter(({ available }) => available).map(stretch),
  ]);
  const reason =
    closed.find((entry) => entry.reason)?.reason ||
    (holiday ? `Feriado: ${holiday}` : "") ||
    (closed.length ? "Fechado neste dia." : "Sem atendimento neste dia da semana.");
  return { open, reason };
}

const holidayOf = ({ config }: ScheduleJson, day: string): string | undefined =>
  config?.closedOnNationalHolidays ? nationalHoliday(day) : undefined;

/** The holiday on which the schedule is closed; empty if it has extra hours on that day. */
export const closingHoliday = (schedule: ScheduleJson, day: string): string =>
  openHours(schedule, [], day).open.length ? "" : (holidayOf(schedule, day) ?? "");

/**
 * Whether a holiday or a day off covers the moment, without extra hours then. Outside the usual hours it is not closed: the staff may book there.
 */
export function isClosedAt(schedule: ScheduleJson, resources: readonly ResourceJson[], moment: number): boolean {
  const hasClosings = schedule.config?.closedOnNationalHolidays || schedule.exceptions?.length;
  if (!hasClosings && !resources.some(({ exceptions }) => exceptions?.length)) return false;
  const { timezone: zone = "" } = schedule.config ?? {};
  const { day } = wallOf(moment, zone);
  const stretch = stretchOn(day, zone);
  const covers = (exception: AvailabilityExceptionJson) => {
    const [from, to] = stretch(exception);
    return from <= moment && moment < to;
  };
  const isOff = (week: Week, holiday?: string) => {
    const now = exceptionsOn(week, day).filter(covers);
    return (Boolean(holiday) || now.length > 0) && !now.some(({ available }) => available);
  };
  return isOff(schedule, holidayOf(schedule, day)) || resources.some((resource) => isOff(resource));
}

/** Whether the agenda, or somebody who takes part, never works on that weekday, and has no extra hours on this day either. */
function restsOn(schedule: ScheduleJson, resources: readonly ResourceJson[], moment: number): boolean {
  const { day } = wallOf(moment, schedule.config?.timezone ?? "");
  return [schedule, ...resources].some((week: Week) => {
    const rules = week.availability?.filter(({ active }) => active) ?? [];
    const works = rules.some(({ dayOfWeek }) => dayOfWeek === weekdays[weekdayOf(day) - 1]);
    return rules.length > 0 && !works && !exceptionsOn(week, day).some(({ available }) => available);
  });
}

/**
 * Answers whether a series that begins then leaves a moment out, since the agenda is closed. "Todo mês" and "Todos os dias" also lead to Sundays, on
 * which nobody is there; who begins on one means it.
 */
export function leavesOut(schedule: ScheduleJson, resources: readonly ResourceJson[], begin: number) {
  const mayRest = restsOn(schedule, resources, begin);
  return (moment: number): boolean =>
    isClosedAt(schedule, resources, moment) || (!mayRest && restsOn(schedule, resources, moment));
}

/** The hours of the schedule, and within them those that each resource has of its own. */
export function openHours(schedule: ScheduleJson, resources: readonly ResourceJson[], day: string): Opening {
  const { timezone: zone = "" } = schedule.config ?? {};
  const holiday = holidayOf(schedule, day);
  let result = openingOf(schedule, day, zone, holiday);
  for (const resource of resources) {
    const hasHours = resource.availability?.some(({ active }) => active);
    const own = hasHours ? openingOf(resource, day, zone, holiday) : withExceptions(resource, result, day, zone);
    const open = common(result.open, own.open);
    result = { open, reason: result.open.length && !open.length ? `${resource.name}: ${own.reason}` : result.reason };
  }
  return result;
}

/** The opening without the absences of a resource that has no hours of its own. */
function withExceptions(resource: ResourceJson, opening: Opening, day: string, zone: string): Opening {
  const allDay = { dayOfWeek: weekdays[weekdayOf(day) - 1], active: true };
  const own = openingOf({ availability: [allDay], exceptions: resource.exceptions }, day, zone);
  return { open: common(opening.open, own.open), reason: own.reason };
}
