import { getBanks } from "@brazilian-utils/brazilian-utils/get-banks";

export interface Bank {
  /** Three digits, as boletos and account numbers name it. */
  code: string;
  name: string;
  ispb: string;
}

/** The banks that have a code, by code. */
export const banks = (): Bank[] => getBanks().filter(({ code }) => code) as Bank[];
