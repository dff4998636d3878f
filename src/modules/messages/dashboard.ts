/** Periods, bars and texts of the messages dashboard. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { type DateValue, formatDatetime, toDate } from "@/core/format/dates";
import type { TimelineDay } from "@/modules/messages/shared/metrics";

export type PeriodId = "7d" | "30d" | "90d" | "mtd" | "custom";

export const periods: { id: PeriodId; label: string; /** Before today. */ days?: number }[] = [
  { id: "7d", label: "Últimos 7 dias", days: 6 },
  { id: "30d", label: "Últimos 30 dias", days: 29 },
  { id: "90d", label: "Últimos 90 dias", days: 89 },
  { id: "mtd", label: "Mês atual" },
  { id: "custom", label: "Personalizado" },
];

export interface CustomRange {
  from?: Date | string | null;
  to?: Date | string | null;
}

const boundText = (value: Date | string | null | undefined) => (value instanceof Date ? value.toISOString() : (value ?? ""));

/** First and last moment of a period. Dates that the user chose go as he picked them. */
export function rangeOf(period: string, custom: CustomRange = {}, now = new Date()): { from: string; to: string } {
  if (period === "custom") return { from: boundText(custom.from), to: boundText(custom.to) };
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const { days = 29 } = periods.find(({ id }) => id === period) ?? {};
  const from = period === "mtd" ? new Date(year, month, 1) : new Date(year, month, day - days);
  return { from: from.toISOString(), to: new Date(year, month, day, 23, 59, 59, 999).toISOString() };
}

const madeAt = (row: MessageJson & { created_at?: DateValue }) => toDate(row.createdAt ?? row.created_at)?.getTime() ?? 0;

export const recentMessages = <Row extends MessageJson>(rows: readonly Row[]): Row[] => rows.toSorted((a, b) => madeAt(b) - madeAt(a)).slice(0, 10);

/** Height of a day's bar, in percent. Beside busy days a quiet one can still be seen. */
export const barHeight = (count: number, most: number): number => (most > 0 ? Math.max(4, (count / most) * 100) : 0);

export const countText = (count = 0): string => count.toLocaleString("pt-BR");

export const rateText = (rate = 0): string => `${rate.toFixed(1)}%`;

/** The day of the timeline in full, or for the axis. */
export const dayText = ({ day }: Pick<TimelineDay, "day">, pattern: "DD/MM/YYYY" | "DD/MM" = "DD/MM/YYYY"): string =>
  (/^\d{4}-\d\d-\d\d$/.test(day) && formatDatetime(day, pattern)) || day;
