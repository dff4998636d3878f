/** The figures of a period's messages. */
import type { ChannelJson, MessageJson, MessageTypeJson, StatusJson } from "#schema/apps/message/message_pb.js";
import { toDate, toDayText } from "@/core/format/dates";

export interface TimelineDay {
  /** "2024-05-31". */
  day: string;
  count: number;
  read: number;
  failed: number;
}

interface DashboardMetrics {
  total: number;
  sent: number;
  delivered: number;
  read: number;
  clicked: number;
  failed: number;
  pending: number;
  /** In percent. */
  deliveryRate: number;
  readRate: number;
  failureRate: number;
  byStatus: { status: StatusJson; count: number }[];
  byChannel: { channel: ChannelJson; count: number }[];
  byType: { type: MessageTypeJson; count: number }[];
  timeline: TimelineDay[];
}

/** What a state says about the way so far: a message that was read was sent and delivered too. */
const reached: Partial<Record<StatusJson, ("sent" | "delivered" | "read" | "failed" | "pending")[]>> = {
  STATUS_PENDING: ["pending"],
  STATUS_SENT: ["sent"],
  STATUS_DELIVERED: ["sent", "delivered"],
  STATUS_READ: ["sent", "delivered", "read"],
  STATUS_FAILED: ["failed"],
};

const percent = (part: number, whole: number) => (whole > 0 ? (part / whole) * 100 : 0);

/** How often each value stands there, the most frequent first. */
function tally<Key extends "status" | "channel" | "type">(rows: readonly MessageJson[], key: Key) {
  const counts = new Map<string, number>();
  for (const row of rows) if (row[key]) counts.set(row[key], (counts.get(row[key]) ?? 0) + 1);
  const entries = [...counts].map(([value, count]) => ({ [key]: value, count }));
  return entries.sort((a, b) => b.count - a.count) as unknown as ({ count: number } & Required<
    Pick<MessageJson, Key>
  >)[];
}

/** Every day from the first message to the last one. */
function timelineOf(rows: readonly MessageJson[]): TimelineDay[] {
  const days = new Map<string, TimelineDay>();
  const times = rows.flatMap(({ createdAt }) => toDate(createdAt)?.getTime() ?? []);
  if (times.length === 0) return [];
  // Count days from noon, so that daylight saving time skips or repeats none.
  const date = new Date(times.reduce((a, b) => Math.min(a, b)));
  date.setHours(12, 0, 0, 0);
  const last = toDayText(times.reduce((a, b) => Math.max(a, b)));
  for (let day = toDayText(date); day <= last; date.setDate(date.getDate() + 1), day = toDayText(date)) {
    days.set(day, { day, count: 0, read: 0, failed: 0 });
  }
  for (const { createdAt, status } of rows) {
    const entry = days.get(toDayText(createdAt));
    if (!entry) continue;
    entry.count++;
    if (status === "STATUS_READ") entry.read++;
    if (status === "STATUS_FAILED") entry.failed++;
  }
  return [...days.values()];
}

export function computeDashboardMetrics(rows: readonly MessageJson[]): DashboardMetrics {
  const counts = { sent: 0, delivered: 0, read: 0, failed: 0, pending: 0 };
  let clicked = 0;
  for (const { status, trackingEvents } of rows) {
    for (const stage of reached[status!] ?? []) counts[stage]++;
    if (trackingEvents?.some(({ type }) => type === "TRACKING_EVENT_TYPE_CLICKED")) clicked++;
  }
  const tried = counts.sent + counts.failed;
  return {
    total: rows.length,
    ...counts,
    clicked,
    deliveryRate: percent(counts.delivered, tried),
    readRate: percent(counts.read, counts.delivered),
    failureRate: percent(counts.failed, tried),
    byStatus: tally(rows, "status"),
    byChannel: tally(rows, "channel"),
    byType: tally(rows, "type"),
    timeline: timelineOf(rows),
  };
}
