/** The IPI book of a month, which industrial companies keep besides that of ICMS. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { fromCents, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { bookValue } from "./bookValue.ts";
import { amount, fileDay, type SpedFile } from "./spedFile.ts";

/** Whether the main activity (CNAE) belongs to the manufacturing industry. */
export const makesGoods = (cnae = ""): boolean => /^(1\d|2\d|3[0-3])/.test(onlyNumber(cnae));

/** CFOPs of entries that give an IPI credit: materials for production, imports, and returned goods that were sold with it. */
const givesCredit = (cfop: string): boolean =>
  /^[123](101|111|116|120|122|124|125|126|201|202|203|208|401|410|411)$/.test(cfop) || cfop === "3102";
/** CFOPs of goods that go back and gave no credit when they came: bought to be sold again, for own use, or transferred. */
const goesBackUncredited = (cfop: string): boolean => /^[56](20[289]|41[1-3]|55[36]|66[12])$/.test(cfop);
/** The buyer's IPI code (CST) for that of the supplier; all others count as "other entries". */
const entered: Record<string, string> = {
  "51": "01",
  "52": "02",
  "53": "03",
  "54": "04",
  "55": "05",
  "01": "01",
  "02": "02",
  "03": "03",
  "04": "04",
  "05": "05",
};
const money = (cents: Cents) => amount(fromCents(cents));

export class IpiBook {
  private readonly rows = new Map<string, { value: Cents; base: Cents; tax: Cents }>();

  /** Adds an item to the book, and returns its IPI code. */
  add(item: NfeProdutoJson, cfop: string): string {
    const { cst = "", baseValor, valor } = item.impostos?.ipi ?? {};
    const isEntry = /^[123]/.test(cfop);
    const isCharged = toCents(valor as Decimal) > 0;
    const counts = isCharged && (isEntry ? givesCredit(cfop) : !goesBackUncredited(cfop));
    const entry = counts ? "00" : (entered[cst] ?? (cst ? "49" : "03"));
    const exit = isCharged && !counts ? "99" : cst || "53";
    const code = isEntry ? entry : exit;
    const row = this.rows.get(`${cfop}|${code}`) ?? { value: 0, base: 0, tax: 0 };
    row.value += bookValue(item);
    if (counts) {
      row.base += toCents(baseValor as Decimal);
      row.tax += toCents(valor as Decimal);
    }
    this.rows.set(`${cfop}|${code}`, row);
    return code;
  }

  /** Writes the book, and returns the credit for the next month. */
  write(file: SpedFile, { first, last }: { first: string; last: string }, creditBefore: number): number {
    const sums = { debit: 0, credit: 0 };
    file.add("E500", "0", fileDay(first), fileDay(last));
    for (const [key, { value, base, tax }] of [...this.rows].toSorted(([a], [b]) => (a < b ? -1 : 1))) {
      file.add("E510", ...key.split("|"), money(value), money(base), money(tax));
      sums[/^[123]/.test(key) ? "credit" : "debit"] += tax;
    }
    const balance = sums.debit - sums.credit - toCents(creditBefore);
    const [due, left] = [Math.max(0, balance), Math.max(0, -balance)];
    file.add(
      "E520",
      amount(creditBefore),
      money(sums.debit),
      money(sums.credit),
      "0,00",
      "0,00",
      money(left),
      money(due),
    );
    return fromCents(left);
  }
}
