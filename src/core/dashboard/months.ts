import { computed, type ComputedRef } from "vue";
import { useToday } from "../filters/useToday";

interface MonthOption {
  /** "2026-12" */
  value: string;
  text: string;
}

/** The last `count` months, the current one first. */
export function lastMonths(count: number, now = new Date()): MonthOption[] {
  return Array.from({ length: count }, (_, back) => {
    const date = new Date(now.getFullYear(), now.getMonth() - back, 1);
    return { value: `${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, "0")}`, text: monthText(date) };
  });
}

export function monthText(date: Date): string {
  const text = date.toLocaleDateString("pt-BR", { month: "long", year: "numeric" });
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** The last months for a page that stays open: a new month joins them by itself. */
export function useLastMonths(count = 24): ComputedRef<MonthOption[]> {
  const today = useToday();
  return computed(() => lastMonths(count, new Date(`${today.value}T12:00`)));
}
