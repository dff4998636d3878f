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

export interface Range {
  from: string;
  to: string;
}

const boundText = (value: Date | string | null | undefined) =>
  value instanceof Date ? value.toISOString() : (value ?? "");

/** First and last moment of a period. Dates that the user chose go as he picked them. */
export function rangeOf(period: string, custom: CustomRange = {}, now = new Date()): Range {
  if (period === "custom") return { from: boundText(custom.from), to: boundText(custom.to) };
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const { days = 29 } = periods.find(({ id }) => id === period) ?? {};
  const from = period === "mtd" ? new Date(year, month, 1) : new Date(year, month, day - days);
  return { from: from.toISOString(), to: new Date(year, month, day, 23, 59, 59, 999).toISOString() };
}
