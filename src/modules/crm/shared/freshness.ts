/** What a card of the board says of its deal: how long nothing has happened, what is to be done, and what happened last. */
import type { DealEventJson } from "#schema/crm_deal/crm_deal_pb.js";
import type { ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import type { StageJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { stagePosition } from "./outcomes.ts";

const DAY = 86_400_000;

/** Days without a change after which a deal cools, by the place of its stage in the funnel. */
const thresholds = [3, 5, 7];
const LATER_STAGES = 10;

export interface Freshness {
  level: "fresh" | "warn" | "cold";
  label: string;
  days: number;
}

interface Moving {
  stageId?: string;
  updatedAt?: string;
  createdAt?: string;
}

export const daysText = (days: number): string => (days === 0 ? "hoje" : days === 1 ? "1 dia" : `${days} dias`);

export function freshnessOf(deal: Moving, stages: readonly StageJson[] = [], now = Date.now()): Freshness {
  const reference = deal.updatedAt || deal.createdAt;
  if (!reference) return { level: "fresh", label: "hoje", days: 0 };
  const time = Date.parse(reference);
  if (Number.isNaN(time)) return { level: "fresh", label: "—", days: 0 };
  const days = Math.max(0, Math.floor((now - time) / DAY));
  const threshold = thresholds[stagePosition(stages, deal)] ?? LATER_STAGES;
  return { level: days >= 2 * threshold ? "cold" : days >= threshold ? "warn" : "fresh", label: daysText(days), days };
}

export interface ActivityCount {
  pending: number;
  overdue: number;
  completed: number;
}

/** Counts pending and overdue activities by deal; an overdue one is pending as well. */
export function countActivities(
  activities: readonly ActivityJson[],
  dealIds: ReadonlySet<string>,
  now = Date.now(),
): Map<string, ActivityCount> {
  const counts = new Map<string, ActivityCount>();
  for (const { dealId = "", completedAt, dueAt } of activities) {
    if (!dealIds.has(dealId)) continue;
    const count = counts.get(dealId) ?? { pending: 0, overdue: 0, completed: 0 };
    counts.set(dealId, count);
    if (completedAt) count.completed++;
    else {
      count.pending++;
      if (dueAt && Date.parse(dueAt) < now) count.overdue++;
    }
  }
  return counts;
}

interface ActivityTag {
  label: string;
  icon: string;
  tone: "danger" | "warning" | "success";
}

export function activityTag(
  { pending, overdue, completed }: ActivityCount = { pending: 0, overdue: 0, completed: 0 },
): ActivityTag {
  if (overdue)
    return { label: `${overdue} atrasada${overdue > 1 ? "s" : ""}`, icon: "ri-error-warning-line", tone: "danger" };
  if (pending) return { label: `${pending} ativ.`, icon: "ri-calendar-line", tone: "warning" };
  if (completed) return { label: `${completed} concl.`, icon: "ri-check-line", tone: "success" };
  return { label: "Sem atividade", icon: "ri-error-warning-line", tone: "danger" };
}

/** One line of the board's news; `titleOf` knows the deals on the board. */
export function feedSentence(
  { dealId = "", title, userName, eventType, outcome, stageName }: DealEventJson,
  titleOf: (id: string) => string | undefined = () => undefined,
): string {
  const name = title || titleOf(dealId) || "uma oportunidade";
  const actor = userName ? `${userName} ` : "";
  switch (eventType) {
    case "created":
      return `${actor}criou ${name}`;
    case "updated":
      return `${actor}alterou ${name}`;
    case "deleted":
      return `${actor}excluiu ${name}`;
    case "closed":
      return `${name} foi marcada como ${outcome === "DEAL_OUTCOME_CONCLUDED" ? "ganha" : "perdida"}`;
    default:
      return `${actor}moveu ${name}${stageName ? ` para ${stageName}` : ""}`;
  }
}
