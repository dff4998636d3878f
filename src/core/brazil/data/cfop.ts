import { getCfop } from "@brazilian-utils/brazilian-utils/get-cfop";

export interface Cfop {
  /** Four digits; the first tells entry (1 to 3) from exit (5 to 7), and whether it stays within the state. */
  code: string;
  description: string;
}

export const cfop = (code: string): Cfop | null => getCfop(code);

/** The whole table, by code. */
export const cfops = (): Cfop[] =>
  [1, 2, 3, 5, 6, 7].flatMap((group) =>
    Array.from({ length: 1000 }, (_, index) => getCfop(String(group * 1000 + index))).filter((found) => found !== null),
  );
