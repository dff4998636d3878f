import type { NotificationJson } from "#schema/notification/notification_pb.js";
import { noticeCategories, type NoticeCategory } from "@/core/noticeCategories";
import { type DateValue, formatDatetime, toDate } from "@/core/format";

/** How a category looks. One that this build does not know keeps its own name. */
export const categoryOf = (key = ""): NoticeCategory =>
  noticeCategories[key] ?? { label: key || "Outros", icon: "ri-notification-3-line", color: "var(--text-muted)" };

export const isHighPriority = ({ priority }: NotificationJson): boolean =>
  priority === "PRIORITY_HIGH" || priority === "PRIORITY_URGENT";

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** "agora", "há 5 min", "ontem" …, and the date after a week. */
export function formatRelativeTime(value: DateValue): string {
  const date = toDate(value);
  if (!date) return "";
  const seconds = Math.floor((Date.now() - date.getTime()) / 1000);
  if (seconds < MINUTE) return "agora";
  if (seconds < HOUR) return `há ${Math.floor(seconds / MINUTE)} min`;
  if (seconds < DAY) return `há ${Math.floor(seconds / HOUR)} h`;
  if (seconds < 2 * DAY) return "ontem";
  if (seconds < 7 * DAY) return `há ${Math.floor(seconds / DAY)} dias`;
  return formatDatetime(date, "DD/MM/YYYY");
}

export interface DayGroup<Notice> {
  label: "Hoje" | "Ontem" | "Anteriores";
  items: Notice[];
}

/** The notices by local day, each group in the order of the list. */
export function groupNoticesByDay<Notice extends Pick<NotificationJson, "createdAt">>(
  notices: Notice[],
): DayGroup<Notice>[] {
  const today = new Date();
  today.setHours(0, 0, 0, 0);
  const yesterday = new Date(today);
  yesterday.setDate(today.getDate() - 1);
  const dayOf = ({ createdAt }: Notice) => {
    const date = toDate(createdAt);
    if (!date || date < yesterday) return "Anteriores";
    return date < today ? "Ontem" : "Hoje";
  };
  return (["Hoje", "Ontem", "Anteriores"] as const)
    .map((label) => ({ label, items: notices.filter((notice) => dayOf(notice) === label) }))
    .filter(({ items }) => items.length > 0);
}
