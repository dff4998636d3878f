/** A goal in later months, and its figures for a period. */
import type {
  GoalJson,
  ProgressJson,
  SalespersonJson,
  TeamConfigurationJson,
} from "#schema/salestarget/salestarget_pb.js";
import { toDayDate } from "../../core/format/dates.ts";
import { inLaterMonth } from "./shared/months.ts";

/**
 * Position carries the meaning: achieved value, achieved quantity, value target, quantity target.
 * `figuresOf` unpacks by that order, so swapping two names would mix money with counts without a
 * type error. The last two must exist on both team and seller, which lets one function serve both.
 */
const periods = {
  dia: ["dailyAchievedValue", "dailyAchievedQuantity", "dailyValueGoal", "dailySalesQuantity"],
  semana: ["weeklyAchievedValue", "weeklyAchievedQuantity", "weeklyValueGoal", "weeklySalesQuantity"],
  mes: ["monthlyAchievedValue", "monthlyAchievedQuantity", "monthlyValueGoal", "monthlySalesQuantity"],
} as const satisfies Record<
  string,
  [
    keyof ProgressJson,
    keyof ProgressJson,
    keyof TeamConfigurationJson & keyof SalespersonJson,
    keyof TeamConfigurationJson & keyof SalespersonJson,
  ]
>;

export type GoalPeriod = keyof typeof periods;

/**
 * Missing figures arrive as 0, so `meta` can be 0 and a ratio over it needs a check first.
 */
export interface Figures {
  realizado: number;
  quantidade: number;
  meta: number;
  metaQuantidade: number;
}

/** `targets` are those of the team, or the seller's own. */
export function figuresOf(
  progress: ProgressJson | null | undefined,
  targets: Partial<TeamConfigurationJson>,
  period: GoalPeriod,
): Figures {
  const [value, quantity, target, targetQuantity] = periods[period];
  return {
    realizado: Number(progress?.[value] ?? 0),
    quantidade: Number(progress?.[quantity] ?? 0),
    meta: Number(targets[target] ?? 0),
    metaQuantidade: Number(targets[targetQuantity] ?? 0),
  };
}

/**
 * A date that yields no day is returned untouched, so a goal without an end date stays without
 * one.
 */
const later = (date: string | undefined) => {
  const day = toDayDate(date);
  return day ? inLaterMonth(day).toISOString() : date;
};

/** An unsaved copy of the goal for the following month. */
export function cloneOf(goal: GoalJson): GoalJson {
  // The deep clone keeps edits to the copy's nested targets and rewards away from the original. It
  // needs a plain object, as `structuredClone` throws on a Proxy. The name is cut to 100
  // characters after the suffix is added, so a long name loses the suffix first.
  const { id: _1, createdAt: _2, updatedAt: _3, progress: _4, ...copy } = structuredClone(goal);
  return {
    ...copy,
    ...({ id: "", createdAt: null, updatedAt: null, progress: null } as unknown as GoalJson),
    name: `${goal.name || "Meta"} (cópia)`.slice(0, 100),
    status: "GOAL_STATUS_ACTIVE",
    startDate: later(goal.startDate),
    endDate: later(goal.endDate),
    salespeople: (copy.salespeople ?? []).map((seller) => ({
      ...seller,
      progress: null as unknown as ProgressJson,
      achievedRewards: [],
    })),
  };
}
