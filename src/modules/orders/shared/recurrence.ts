/** When a contract's next cycle begins. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { dayOf } from "../../../core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../core/money/dueDates.ts";

const lastOfMonth = (day: Day) => addDays(addMonths(`${day.slice(0, 7)}-01`, 1), -1);

/** A contract that began on the 31st falls due on the last day of shorter months, and on the 31st again after them. */
export function nextCycleDay(
  { recurrenceType = "MONTHLY", recurrenceIncrement = 1, startDate }: ContractJson,
  due: Day,
): Day {
  const count = Math.max(1, recurrenceIncrement);
  if (recurrenceType === "DAILY") return addDays(due, count);
  if (recurrenceType === "WEEKLY") return addDays(due, 7 * count);
  const next = addMonths(due, recurrenceType === "YEARLY" ? 12 * count : count);
  const began = startDate ? dayOf(startDate).slice(8) : "";
  if (due !== lastOfMonth(due) || began <= due.slice(8)) return next;
  const last = lastOfMonth(next);
  return `${next.slice(0, 8)}${began < last.slice(8) ? began : last.slice(8)}`;
}

const periodNames: Record<string, [one: string, several: string]> = {
  DAILY: ["dia", "dias"],
  WEEKLY: ["semana", "semanas"],
  MONTHLY: ["mês", "meses"],
  YEARLY: ["ano", "anos"],
};

/** "a cada mês", "a cada 3 meses". */
export function rhythmText({ recurrenceType = "MONTHLY", recurrenceIncrement = 1 }: ContractJson): string {
  const [one, several] = periodNames[recurrenceType] ?? periodNames.MONTHLY!;
  return recurrenceIncrement > 1 ? `a cada ${recurrenceIncrement} ${several}` : `a cada ${one}`;
}
