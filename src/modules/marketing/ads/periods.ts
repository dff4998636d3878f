import { calendarDay } from "@/core/filters/datePresets";

export const adsPeriods = [
  { id: "today", label: "Hoje" },
  { id: "yesterday", label: "Ontem" },
  { id: "7d", label: "7 dias" },
  { id: "30d", label: "30 dias" },
  { id: "month", label: "Este mês" },
  { id: "lastMonth", label: "Mês passado" },
  { id: "custom", label: "Personalizado" },
] as const;
export type AdsPeriod = (typeof adsPeriods)[number]["id"];

export interface Days {
  start: string;
  end: string;
}

/** First and last day of a period ("2026-03-31"); nothing while the user's own lacks one of them. */
export function daysOf(
  period: AdsPeriod,
  custom: { start?: string | null; end?: string | null } = {},
  now = new Date(),
): Days | undefined {
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const span = (start: Date, end = new Date(year, month, day)): Days => ({
    start: calendarDay(start),
    end: calendarDay(end),
  });
  switch (period) {
    case "today":
      return span(new Date(year, month, day));
    case "yesterday":
      return span(new Date(year, month, day - 1), new Date(year, month, day - 1));
    case "7d":
      return span(new Date(year, month, day - 6));
    case "30d":
      return span(new Date(year, month, day - 29));
    case "month":
      return span(new Date(year, month, 1));
    case "lastMonth":
      return span(new Date(year, month - 1, 1), new Date(year, month, 0));
    default:
      return custom.start && custom.end ? { start: custom.start, end: custom.end } : undefined;
  }
}
