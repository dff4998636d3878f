/** The list of activities in groups, by how soon they are due. */
import { type Activity, activityTypeNumber } from "../shared/activityTypes.ts";

export interface ActivityFilters {
  showCompleted?: boolean;
  q?: string;
  /** 0: every type. */
  type?: number;
  /** Days. */
  dueAtGte?: string | Date | null;
  dueAtLte?: string | Date | null;
}

/**
 * A bare day such as "2026-12-24" would be read as midnight UTC, which is still the 23rd west of
 * Greenwich. The added time makes it local midnight.
 */
const dayOf = (value: string | Date): Date =>
  typeof value === "string" && /^\d{4}-\d\d-\d\d$/.test(value) ? new Date(`${value}T00:00`) : new Date(value);
/**
 * `setHours` changes its date and returns milliseconds; `dayOf` has made a new date, so the
 * caller's own stays as it was.
 */
const startOf = (value: string | Date) => dayOf(value).setHours(0, 0, 0, 0);
const endOf = (value: string | Date) => dayOf(value).setHours(23, 59, 59, 999);

export function matchesActivityFilters(
  activity: Activity,
  filters: ActivityFilters,
  further: (activity: Activity) => boolean = () => true,
): boolean {
  const { showCompleted, q = "", type = 0, dueAtGte, dueAtLte } = filters;
  if (!showCompleted && activity.completedAt) return false;
  const text = [activity.title ?? "", activity.dealLabel ?? "", activity.personLabel ?? ""].join(" ").toLowerCase();
  if (q && !text.includes(q.toLowerCase())) return false;
  if (Number(type) > 0 && activityTypeNumber(activity.type) !== Number(type)) return false;
  const due = activity.dueAt ? Date.parse(activity.dueAt) : undefined;
  // An activity without a due date fails as soon as either bound is set. Both bounds include their
  // whole day.
  if (dueAtGte && (due === undefined || due < startOf(dueAtGte))) return false;
  if (dueAtLte && (due === undefined || due > endOf(dueAtLte))) return false;
  return further(activity);
}

/**
 * `bucketActivities` walks this list, so its order is the order of the groups.
 */
const kinds = [
  { id: "overdue", label: "Atrasadas", icon: "fa fa-triangle-exclamation", tone: "danger" },
  { id: "today", label: "Hoje", icon: "fa fa-bolt", tone: "warning" },
  { id: "tomorrow", label: "Amanhã", icon: "fa fa-calendar-day", tone: "info" },
  { id: "week", label: "Esta semana", icon: "fa fa-calendar-days", tone: "info" },
  { id: "later", label: "Mais adiante", icon: "fa fa-calendar", tone: "muted" },
  { id: "nodate", label: "Sem prazo", icon: "fa fa-circle-question", tone: "muted" },
  { id: "completed", label: "Concluídas", icon: "fa fa-check", tone: "success" },
] as const;

type BucketId = (typeof kinds)[number]["id"];
type Bucket = (typeof kinds)[number] & { activities: Activity[] };

/**
 * Counts calendar days, not blocks of 24 hours, so the end of a day stays the end of a day when
 * the clocks change.
 */
const later = (time: number, days: number) => {
  const date = new Date(time);
  return date.setDate(date.getDate() + days);
};

/**
 * Each test relies on those before it: completion outweighs any date, and a missing date is
 * settled before one is parsed.
 */
function bucketOf({ completedAt, dueAt }: Activity, now: Date): BucketId {
  if (completedAt) return "completed";
  if (!dueAt) return "nodate";
  const due = Date.parse(dueAt);
  const today = endOf(now);
  // Compares days, not hours: at 15:00, something due at 09:00 the same day still counts as today.
  if (due < startOf(now)) return "overdue";
  if (due <= today) return "today";
  if (due <= later(today, 1)) return "tomorrow";
  // Seen from the 24th, the week runs from the 26th to the end of the 31st, as the 25th was taken
  // by "tomorrow".
  return due <= later(today, 7) ? "week" : "later";
}

/**
 * Activities without a date sort last. Two of them would give infinity minus infinity, which is
 * NaN, so the sort below tests for equality first.
 */
const dueTime = ({ dueAt }: Activity) => (dueAt ? Date.parse(dueAt) : Number.POSITIVE_INFINITY);

/** Groups without an activity are left out. */
export function bucketActivities(activities: readonly Activity[], now = new Date()): Bucket[] {
  const groups = Map.groupBy(activities, (activity) => bucketOf(activity, now));
  return kinds.flatMap((kind) => {
    const found = groups.get(kind.id);
    return found
      ? [{ ...kind, activities: found.toSorted((a, b) => (dueTime(a) === dueTime(b) ? 0 : dueTime(a) - dueTime(b))) }]
      : [];
  });
}
