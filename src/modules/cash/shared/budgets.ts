/** Budgets by month: a usual one, and months that have their own. For both sides. */
export interface MonthBudget {
  /** "2026-12" */
  month?: string;
  budget?: number | string;
}

export const isMonth = (month = ""): boolean => /^\d{4}-(0[1-9]|1[0-2])$/.test(month);

/** What applies in a month. */
export const budgetOf = (
  month: string,
  usual: number | string | undefined,
  overrides: readonly MonthBudget[] = [],
): number => Number(overrides.find((one) => one.month === month)?.budget ?? usual ?? 0);

export function monthText(month: string): string {
  const [year, number] = month.split("-").map(Number);
  const name = new Date(year!, number! - 1, 1).toLocaleDateString("pt-BR", { month: "long" });
  return `${name[0]!.toUpperCase()}${name.slice(1)} de ${year}`;
}

/** Months in order, from `before` months ago on. */
export function monthsAround(month: string, before: number, after: number): string[] {
  const [year, number] = month.split("-").map(Number);
  return Array.from({ length: before + after + 1 }, (_, index) => {
    const date = new Date(Date.UTC(year!, number! - 1 - before + index, 1));
    return date.toISOString().slice(0, 7);
  });
}

/** Why the budgets cannot be kept, or nothing. */
export function budgetProblem(overrides: readonly MonthBudget[] = []): string | undefined {
  const months = overrides.map(({ month = "" }) => month);
  if (!months.every(isMonth)) return "Escolha o mês de cada orçamento.";
  const twice = months.find((month, index) => months.indexOf(month) !== index);
  if (twice) return `${monthText(twice)} tem mais de um orçamento.`;
  return overrides.some(({ budget }) => Number(budget ?? 0) < 0)
    ? "O orçamento de um mês não pode ser negativo."
    : undefined;
}
