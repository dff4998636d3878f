/** Instalments of an entry: whole cents that add up to its total. */
import type { ParcelaJson } from "#schema/stockmovement/stock_movement_pb.js";
import { type DateValue, toDayDate, toDayTimestamp } from "../../../core/format/dates.ts";
import { type Decimal, fromCents, sum, toCents } from "../../../core/money/money.ts";

interface InstalmentPlan {
  total?: Decimal;
  count?: unknown;
  first?: DateValue;
  /** Days between two instalments; 30 by default. */
  interval?: number | string | null;
}

/** So many equal ones, the last of which takes the odd cents. Without a first due date there are none. */
export function makeInstalments({ total, count, first, interval = 30 }: InstalmentPlan): ParcelaJson[] {
  const start = toDayDate(first);
  const days = Math.trunc(Number(interval));
  if (!start || Number.isNaN(days)) return [];
  const number = Math.max(1, Math.trunc(Number(count)) || 1);
  const cents = toCents(total);
  const share = Math.trunc(cents / number);
  return Array.from({ length: number }, (_, index) => {
    const due = new Date(start);
    due.setDate(due.getDate() + index * days);
    return {
      numero: "",
      vencimento: toDayTimestamp(due),
      valor: fromCents(index === number - 1 ? cents - share * (number - 1) : share),
    };
  });
}

export const sumOfInstalments = (instalments: readonly ParcelaJson[] = []): number =>
  sum(instalments.map(({ valor }) => valor));
