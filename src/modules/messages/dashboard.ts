/** Bars and texts of the messages dashboard. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { type DateValue, formatDatetime, toDate } from "@/core/format/dates";
import { formataNumero } from "@/core/format/numbers";
import type { TimelineDay } from "@/modules/messages/metrics";
import { MOST_RECENT } from "@/modules/messages/shared/MessageService";

const madeAt = (row: MessageJson & { created_at?: DateValue }) =>
  toDate(row.createdAt ?? row.created_at)?.getTime() ?? 0;

export const recentMessages = <Row extends MessageJson>(rows: readonly Row[]): Row[] =>
  rows.toSorted((a, b) => madeAt(b) - madeAt(a)).slice(0, MOST_RECENT);

/** Height of a day's bar, in percent. Beside busy days a quiet one can still be seen. */
export const barHeight = (count: number, most: number): number => (most > 0 ? Math.max(4, (count / most) * 100) : 0);

export const countText = (count = 0): string => count.toLocaleString("pt-BR");

export const rateText = (rate = 0): string => `${formataNumero(rate, 1)}%`;

/** The day of the timeline in full, or for the axis. */
export const dayText = ({ day }: Pick<TimelineDay, "day">, pattern: "DD/MM/YYYY" | "DD/MM" = "DD/MM/YYYY"): string =>
  (/^\d{4}-\d\d-\d\d$/.test(day) && formatDatetime(day, pattern)) || day;
