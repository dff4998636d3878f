import { toDate } from "@/core/format/dates";

export type PeriodId = "7d" | "30d" | "90d" | "mtd" | "custom";

export const periods: { id: PeriodId; label: string; /** Before today. */ days?: number }[] = [
  { id: "7d", label: "Últimos 7 dias", days: 6 },
  { id: "30d", label: "Últimos 30 dias", days: 29 },
  { id: "90d", label: "Últimos 90 dias", days: 89 },
  { id: "mtd", label: "Mês atual" },
  { id: "custom", label: "Personalizado" },
];

/** First and last day of a custom period. */
export interface CustomRange {
  from?: Date | string | null;
  to?: Date | string | null;
}

export interface Range {
  from: string;
  to: string;
}

/** From the first moment of the first day to the last one of the last, in local time. Custom days may be in either order. */
export function rangeOf(period: string, custom: CustomRange = {}, now = new Date()): Range {
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const { days = 29 } = periods.find(({ id }) => id === period) ?? {};
  let first = period === "mtd" ? new Date(year, month, 1) : new Date(year, month, day - days);
  let last = now;
  if (period === "custom") {
    const chosen = [custom.from, custom.to].map(toDate).filter((date) => date !== null);
    if (chosen.length < 2) throw new RangeError("A period of the user's own has a first and a last day");
    [first, last] = chosen.toSorted((a, b) => a.getTime() - b.getTime()) as [Date, Date];
  }
  const [from, to] = [new Date(first), new Date(last)];
  from.setHours(0, 0, 0, 0);
  to.setHours(23, 59, 59, 999);
  return { from: from.toISOString(), to: to.toISOString() };
}
