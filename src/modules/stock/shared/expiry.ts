/** When goods expire, and in which state that leaves a batch. The last day still counts as a whole. */
import type { BatchJson, BatchStatusJson } from "#schema/batch/batch_pb.js";
import { startOfDay } from "../../../core/format/dates.ts";

const DAY_MS = 86_400_000;

/** Whole days until the last day: 0 on it, below 0 afterwards; nothing without a date. */
export function daysLeft(expirationDate: string | undefined, now = new Date()): number | undefined {
  const [last, today] = [startOfDay(expirationDate), startOfDay(now)];
  // Rounded, since a day on which the clock changes is no whole one.
  return last && today ? Math.round((last.getTime() - today.getTime()) / DAY_MS) : undefined;
}

export const hasExpired = ({ expirationDate }: BatchJson, now?: Date): boolean =>
  (daysLeft(expirationDate, now) ?? 0) < 0;

export const isBlocked = ({ status }: BatchJson): boolean => status === "BATCH_STATUS_BLOCKED";

/** What people may sell and use. */
export const isUsable = (batch: BatchJson): boolean => !isBlocked(batch) && !hasExpired(batch);

/** Somebody blocks a batch; everything else follows from its quantity and the day. */
export function statusOf(batch: BatchJson, now?: Date): BatchStatusJson {
  if (isBlocked(batch)) return "BATCH_STATUS_BLOCKED";
  if (!((batch.quantity ?? 0) > 0)) return "BATCH_STATUS_DEPLETED";
  return hasExpired(batch, now) ? "BATCH_STATUS_EXPIRED" : "BATCH_STATUS_ACTIVE";
}
