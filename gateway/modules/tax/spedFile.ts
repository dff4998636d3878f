/** Writes SPED text files: records in blocks, each with its line count, and an index at the end. */
import type { Decimal } from "../../../src/core/money/money.ts";

type Value = string | number | undefined;

const BLOCKS = ["0", "B", "C", "D", "E", "G", "H", "K", "1", "9"];

/** Removes characters that the file can't contain: "|" separates its fields, and it is encoded in Latin-1. */
const clean = (value: Value) =>
  String(value ?? "")
    .normalize("NFC")
    .replace(/[|\r\n\t]+/g, " ")
    .replace(/[^\x20-\x7e\xa0-\xff]/g, "")
    .trim();

export const amount = (value: Decimal, decimals = 2): string =>
  Number(value ?? 0)
    .toFixed(decimals)
    .replace(".", ",");
/** Writes a date as the file needs it: "2026-12-31" as "31122026". */
export const fileDay = (day: string): string => day.slice(0, 10).split("-").reverse().join("");

export class SpedFile {
  private readonly blocks = new Map<string, string[]>(BLOCKS.map((block) => [block, []]));
  private readonly counts = new Map<string, number>();

  add(register: string, ...values: Value[]): void {
    this.blocks.get(register[0])!.push(this.line(register, values));
  }

  private line(register: string, values: Value[]): string {
    this.counts.set(register, (this.counts.get(register) ?? 0) + 1);
    return `|${[register, ...values].map(clean).join("|")}|`;
  }

  /** Adds the opening and closing records of the blocks and the index, and returns the text. */
  finish(): { text: string; lines: number } {
    const lines: string[] = [];
    for (const block of BLOCKS.slice(0, -1)) {
      const own = this.blocks.get(block)!;
      // The file's first record (0000) comes before the opening of its block.
      const head = block === "0" ? own.splice(0, 1) : [];
      const opening = this.line(`${block}001`, [own.length ? "0" : "1"]);
      lines.push(...head, opening, ...own, this.line(`${block}990`, [head.length + own.length + 2]));
    }
    const index = [this.line("9001", ["0"])];
    for (const register of ["9990", "9999"]) this.counts.set(register, 1);
    // The index has one line for each kind of record, including itself.
    const kinds = [...this.counts.keys(), "9900"].length;
    this.counts.set("9900", kinds);
    for (const [register, count] of this.counts) index.push(`|9900|${register}|${count}|`);
    index.push(`|9990|${index.length + 2}|`);
    const total = lines.length + index.length + 1;
    return { text: [...lines, ...index, `|9999|${total}|`, ""].join("\r\n"), lines: total };
  }
}
