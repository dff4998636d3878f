/** Calculates the progress of sales goals from the sales. */
import type {
  AchievedRewardJson,
  GoalJson,
  ProgressJson,
  SalespersonJson,
  TeamConfigurationJson,
} from "#schema/salestarget/salestarget_pb.js";
import { exchange, isForeign } from "../../../src/core/money/currencies.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { goalCurrency } from "../../../src/modules/policies/shared/goalCurrency.ts";
import type { Context } from "../../core/context.ts";
import { localDay, type Span } from "../../core/zone.ts";
import { rateNow } from "../cash/shared/rates.ts";
import { isOver, sellersOf } from "../people/shared/goalSellers.ts";
import { soldBySeller, soldIn, type Sold } from "./shared/sold.ts";

/**
 * Used for the whole company and for single sellers alike, so that both count the same types of
 * order.
 */
const SALES = ["ped", "os"];

/** Sales minus returns of some sellers, or of the whole company. Results are cached. */
export function salesCounter(context: Context): (sellers: readonly string[] | undefined, span: Span) => Sold {
  // Lives as long as the returned function, which therefore doesn't see sales made after its first
  // answer for a span. Make a new counter for fresh figures.
  const known = new Map<string, unknown>();
  const once = <T>(key: string, ask: () => T): T => {
    if (!known.has(key)) known.set(key, ask());
    return known.get(key) as T;
  };
  return (sellers, { start, end }) => {
    // Happens when a goal hasn't begun: cutting today to its period puts the end before the start.
    if (end < start) return { cents: 0, count: 0 };
    const [from, to] = [start, end].map((time) => new Date(time).toISOString()) as [string, string];
    const span = `${from} ${to}`;
    // No list means the whole company, whereas an empty list means nobody and gives 0.
    if (!sellers) return once(span, () => soldIn(context, SALES, { from, to }));
    // One query per span answers for all sellers, however many a goal has. The key needs its
    // suffix, because the company's result for the same span has another shape.
    const sold = once(`${span} by seller`, () =>
      soldBySeller(context, { tipo: SALES, situacao: ["FECHADO"], day: "dataHoraFechamento", from, to }),
    );
    // Leave out sales without a seller.
    return [...new Set(sellers)].reduce(
      (sum, seller) => {
        const { cents, count } = (seller && sold.get(seller)) || { cents: 0, count: 0 };
        return { cents: sum.cents + cents, count: sum.count + count };
      },
      { cents: 0, count: 0 },
    );
  };
}

/** Converts sales into the goal's currency. For a finished goal, the rate of its last day counts. */
function inCurrencyOf(context: Context, goal: GoalJson, count: Counter): Counter {
  const currency = goalCurrency(goal);
  if (!isForeign(currency)) return count;
  const last = dayOf(goal.endDate!);
  // One rate converts all sales of the goal, whatever their day. While the goal runs, its value
  // therefore moves with today's rate.
  const rate = rateNow(context, currency, last < today() ? last : today());
  return (sellers, span) => {
    const sold = count(sellers, span);
    // Only the money changes, not the number of sales: 10,000 at a rate of 5 becomes 2000.
    return { ...sold, cents: exchange(sold.cents, 1, rate) };
  };
}

/**
 * Both days count whole, from the first moment of the start day to the end of the last, in local
 * time. Both dates must be set.
 */
const periodOf = ({ startDate, endDate }: GoalJson): Span => ({
  start: localDay(Date.parse(startDate!)).start,
  end: localDay(Date.parse(endDate!)).end,
});

/** The current day, week (from Monday) and month, or those of the goal's last day if it is over. */
export function spansOf(goal: GoalJson, now = Date.now()): Record<"day" | "week" | "month" | "whole", Span> {
  const whole = periodOf(goal);
  // Once the goal is over, time stands still at its end, so day, week and month stay those of its
  // last day.
  const at = new Date(Math.min(now, whole.end));
  const day = localDay(at.getTime());
  const [year, month, date] = [at.getFullYear(), at.getMonth(), at.getDate()];
  // getDay gives 0 for Sunday; the shift makes Monday 0 and Sunday 6. On Wednesday the 1st this
  // yields −1, which the Date constructor carries back into the previous month.
  const monday = date - ((at.getDay() + 6) % 7);
  // A goal from Thursday 1 October counts its first week from that Thursday, not from Monday 28
  // September.
  const inGoal = (span: Span): Span => ({
    start: Math.max(span.start, whole.start),
    end: Math.min(span.end, whole.end),
  });
  return {
    day: inGoal(day),
    week: inGoal({ start: +new Date(year, month, monday), end: +new Date(year, month, monday + 7) - 1 }),
    month: inGoal({ start: +new Date(year, month, 1), end: +new Date(year, month + 1, 1) - 1 }),
    whole,
  };
}

/**
 * The fields that a team's configuration and a salesperson have in common, so one calculation
 * serves both.
 */
type Targets = Pick<
  TeamConfigurationJson,
  | "dailyValueGoal"
  | "weeklyValueGoal"
  | "monthlyValueGoal"
  | "dailySalesQuantity"
  | "weeklySalesQuantity"
  | "monthlySalesQuantity"
>;

/** Round down: 99,96% is not reached yet. */
const percentOfTarget = (achieved: number, target: number) => Math.floor((achieved * 1000) / target) / 10;

/** Percentage of the month's target; without one, of the week's or the day's. */
function achieved(targets: Targets, byValue: boolean, spans: Record<"day" | "week" | "month", Sold>): number {
  const pairs: [target: number, done: number][] = byValue
    ? [
        [toCents(targets.monthlyValueGoal), spans.month.cents],
        [toCents(targets.weeklyValueGoal), spans.week.cents],
        [toCents(targets.dailyValueGoal), spans.day.cents],
      ]
    : [
        [Number(targets.monthlySalesQuantity ?? 0), spans.month.count],
        [Number(targets.weeklySalesQuantity ?? 0), spans.week.count],
        [Number(targets.dailySalesQuantity ?? 0), spans.day.count],
      ];
  // The order of the pairs sets the priority, and only one target decides. Skipping those of 0
  // also avoids a division by zero. The result may exceed 100, as rewards can ask for 120.
  const found = pairs.find(([target]) => target > 0);
  return found ? percentOfTarget(found[1], found[0]) : 0;
}

type Counter = ReturnType<typeof salesCounter>;

function progressOf(
  goal: GoalJson,
  targets: Targets,
  sellers: readonly string[] | undefined,
  count: Counter,
  now: number,
): ProgressJson {
  const spans = spansOf(goal, now);
  const [day, week, month, whole] = [spans.day, spans.week, spans.month, spans.whole].map((span) =>
    count(sellers, span),
  );
  // Value is the measure unless the goal says false. This choice comes from the goal for single
  // sellers too, while their targets are their own.
  return {
    achievedPercentage: achieved(targets, goal.teamConfiguration?.useValueAsCriteria !== false, { day, week, month }),
    dailyAchievedValue: fromCents(day.cents),
    dailyAchievedQuantity: day.count,
    weeklyAchievedValue: fromCents(week.cents),
    weeklyAchievedQuantity: week.count,
    monthlyAchievedValue: fromCents(month.cents),
    monthlyAchievedQuantity: month.count,
    achievedValue: fromCents(whole.cents),
    achievedQuantity: whole.count,
    updatedAt: new Date(now).toISOString(),
  };
}

function rewardsAt(goal: GoalJson, seller: SalespersonJson, percentage: number): AchievedRewardJson[] {
  // A reward without a positive percentage can't be won. The filter makes a new array, so sorting
  // leaves the goal's own order alone.
  return (goal.rewards ?? [])
    .filter(({ percentual }) => Number(percentual ?? 0) > 0 && percentage >= Number(percentual))
    .sort((a, b) => Number(a.percentual) - Number(b.percentual))
    .map(({ type, tags }) => ({
      type,
      tags,
      goalId: goal.id,
      goalName: goal.name,
      salespersonId: seller.salespersonId,
      salespersonName: seller.salespersonName,
    }));
}

/** Adds the progress to a goal. */
export function withProgress(
  context: Context,
  goal: GoalJson,
  inReais = salesCounter(context),
  now = Date.now(),
): GoalJson {
  // Without both dates there is no period to count, so the goal goes back as it came, stored
  // progress included.
  if (!goal.startDate || !goal.endDate) return goal;
  // The shared counter stays in reais and is converted per goal, so goals in different currencies
  // can use the same cached sales.
  const count = inCurrencyOf(context, goal, inReais);
  const sellers = sellersOf(context, goal);
  const salespeople = goal.salespeople?.map((seller): SalespersonJson => {
    // A seller without an id becomes "", which the counter leaves out, so he gets 0 rather than
    // the company's sales.
    const progress = progressOf(goal, seller, [seller.salespersonId ?? ""], count, now);
    return { ...seller, progress, achievedRewards: rewardsAt(goal, seller, Number(progress.achievedPercentage)) };
  });
  // Builds a copy and saves nothing. Calculated progress replaces what was stored, and only an
  // active goal turns finished; other statuses stay. When sellersOf names nobody in particular,
  // undefined passes through and the whole company counts.
  return {
    ...goal,
    status: goal.status === "GOAL_STATUS_ACTIVE" && isOver(goal, now) ? "GOAL_STATUS_FINISHED" : goal.status,
    salespeople,
    progress: progressOf(
      goal,
      goal.teamConfiguration ?? {},
      sellers?.map(({ salespersonId }) => salespersonId ?? ""),
      count,
      now,
    ),
  };
}
