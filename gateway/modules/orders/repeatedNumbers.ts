/** Whose sales have one person's number more often in a day than anybody buys. */
import { countText } from "../../../src/core/format/numbers.ts";
import { dayOf } from "../../../src/core/money/days.ts";

/** So often a day somebody buys bread; whose number stands on more receipts gets the tax refunds of others. */
const [DAYS_PURCHASES, FEW] = [3, 5];
const CPF_LENGTH = 11;

export class RepeatedNumbers {
  private readonly days = new Map<string, (() => string)[]>();

  /** `by` answers who has written the number there. */
  add(number: string | undefined, moment: string, by: () => string): void {
    if (number?.length !== CPF_LENGTH) return;
    const day = `${number} ${dayOf(moment)}`;
    this.days.set(day, [...(this.days.get(day) ?? []), by]);
  }

  lines(): string[] {
    const often = new Map<string, number>();
    for (const all of this.days.values()) {
      if (all.length <= DAYS_PURCHASES) continue;
      for (const [name, own] of Map.groupBy(all, (by) => by()))
        if (name) often.set(name, (often.get(name) ?? 0) + Math.max(0, own.length - DAYS_PURCHASES));
    }
    return [...often]
      .filter(([, count]) => count >= FEW)
      .map(
        ([name, count]) =>
          `${name}: ${countText(count, "venda", "vendas")} com um CPF que já tinha ${DAYS_PURCHASES} no dia`,
      );
  }
}
