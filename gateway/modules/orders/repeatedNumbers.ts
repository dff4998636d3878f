/** Whose sales have one person's number more often in a day than anybody buys. */
import { countText } from "../../../src/core/format/numbers.ts";
import { dayOf } from "../../../src/core/money/days.ts";

/** So often a day somebody buys bread; whose number stands on more receipts gets the tax refunds of others. */
const [DAYS_PURCHASES, FEW] = [3, 5];
const CPF_LENGTH = 11;

export class RepeatedNumbers {
  private readonly days = new Map<string, number>();
  private readonly often = new Map<string, number>();

  add(by: string, number: string | undefined, moment: string): void {
    if (!by || number?.length !== CPF_LENGTH) return;
    const day = `${by} ${number} ${dayOf(moment)}`;
    const count = (this.days.get(day) ?? 0) + 1;
    this.days.set(day, count);
    this.often.set(by, (this.often.get(by) ?? 0) + (count > DAYS_PURCHASES ? 1 : 0));
  }

  lines(): string[] {
    return [...this.often]
      .filter(([, count]) => count >= FEW)
      .map(
        ([name, count]) =>
          `${name}: ${countText(count, "venda", "vendas")} com um CPF que já tinha ${DAYS_PURCHASES} no dia`,
      );
  }
}
