/** The access key of fiscal documents: 44 characters, with letters where the issuer's CNPJ has some. */
import { cnpjDigit, onlyCpfCnpj } from "../format/text.ts";

interface AccessKeyParts {
  /** The state's two digits in IBGE codes, such as "31". */
  ufCode: string;
  /** The day of issue, "2026-07-31". */
  issuedAt: string;
  /** CNPJ or CPF. */
  issuer: string;
  /** "55" NF-e, "65" NFC-e, "57" CT-e, "58" MDF-e … */
  model: string;
  series: number;
  number: number;
  emissionType?: number;
  /** Eight random digits, other than the number, so that the key cannot be guessed. */
  code: string;
}

/** The key's last character, which follows the rule for a CNPJ. */
export const accessKeyDigit = cnpjDigit;

export function makeAccessKey({
  ufCode,
  issuedAt,
  issuer,
  model,
  series,
  number,
  emissionType = 1,
  code,
}: AccessKeyParts): string {
  const body = [
    ufCode,
    issuedAt.slice(2, 4) + issuedAt.slice(5, 7),
    onlyCpfCnpj(issuer).padStart(14, "0"),
    model,
    String(series).padStart(3, "0"),
    String(number).padStart(9, "0"),
    emissionType,
    code.padStart(8, "0"),
  ].join("");
  if (!/^\d{6}[0-9A-Z]{12}\d{25}$/.test(body)) throw new Error(`No access key can be made of ${body}.`);
  return body + accessKeyDigit(body);
}

/** Whether a text is written like an access key: digits, with letters only where a CNPJ may have them. */
export const hasKeyForm = (text: string): boolean => /^\d{6}[0-9A-Z]{12}\d{26}$/.test(text);

/** Whether 44 characters remain without blanks and punctuation, and their check digit is right. */
export function isValidAccessKey(text: string): boolean {
  const key = text.replace(/[\s.\-/]/g, "").toUpperCase();
  return hasKeyForm(key) && accessKeyDigit(key.slice(0, 43)) === key[43];
}
