import type { PendingTermJson } from "#schema/privacy/privacy_pb.js";
import { toDate } from "@/core/format/dates";

const DAY = 86_400_000;
/** Days in which a changed text may wait for its reader. */
const GRACE_DAYS = 15;

/** Until this date the reader may put a changed text off. */
export const deadlineOf = ({ publishedAt }: PendingTermJson): Date =>
  new Date((toDate(publishedAt)?.getTime() ?? 0) + GRACE_DAYS * DAY);

export const isOverdue = (term: PendingTermJson, now = Date.now()): boolean => deadlineOf(term).getTime() <= now;

/** Whoever put it off is reminded once a day. */
export const mayRemind = (postponedAt: number, now = Date.now()): boolean => now - postponedAt >= DAY;
