const SIZES = ["Bytes", "KB", "MB", "GB", "TB", "PB", "EB", "ZB", "YB"];

/** A size such as "1.5 KB", with at most `decimals` decimals. */
export function formatBytes(bytes: number, decimals = 2): string {
  if (!bytes) return "0 Bytes";
  const step = Math.min(Math.max(Math.floor(Math.log(bytes) / Math.log(1024)), 0), SIZES.length - 1);
  const size = Number((bytes / 1024 ** step).toFixed(Math.max(decimals, 0)));
  return `${size} ${SIZES[step]}`;
}

export const isOnlyNumber = (text: string): boolean => /^\d+$/.test(text);

/** Check the length first: the pattern takes seconds on a text crafted for that. */
export const isEmail = (text: string): boolean => text.length <= 254 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

/** The digits of a text. */
export const onlyNumber = (text?: string | number | null): string => String(text ?? "").replace(/\D/g, "");

/** Letters and digits of a CPF or CNPJ without its punctuation; a CNPJ may hold letters. */
export const onlyCpfCnpj = (text?: string | number | null): string =>
  String(text ?? "")
    .replace(/[^0-9a-z]/gi, "")
    .toUpperCase();

/**
 * Whether two documents are of one owner. Head office and branches have the first eight digits in common; access keys fill a
 * CPF with zeros.
 */
export function isSameOwner(one?: string, other?: string): boolean {
  const [first, second] = [onlyCpfCnpj(one), onlyCpfCnpj(other)];
  if (!first || !second) return false;
  return first.length === 14 && second.length === 14
    ? first.slice(0, 8) === second.slice(0, 8)
    : first.padStart(14, "0") === second.padStart(14, "0");
}

/** "123.456.789-09" or "12.345.678/0001-95"; a text of another length stays as it is. */
export function formatDocument(text: string): string {
  const document = onlyCpfCnpj(text);
  if (document.length === 11) return document.replace(/^(...)(...)(...)(..)$/, "$1.$2.$3-$4");
  if (document.length === 14) return document.replace(/^(..)(...)(...)(....)(..)$/, "$1.$2.$3/$4-$5");
  return text;
}

/** Removes leading zeros, which spreadsheets drop from codes. */
export const withoutZeros = (code = ""): string => code.trim().replace(/^0+(?=\d)/, "");

/** Variants of a code with leading zeros, which spreadsheets remove. */
export function withZeros(code = ""): string[] {
  const short = withoutZeros(code);
  return /^\d{1,14}$/.test(short)
    ? Array.from({ length: 15 - short.length }, (_, zeros) => "0".repeat(zeros) + short)
    : [];
}

/** A Brazilian number with its country code, as address books and messengers hand it over. */
const WITH_COUNTRY = /^55\d{10,11}$/;

/** How a phone number of these digits is written; one of another country stays as its digits. */
export function phoneMask(digits: string): string {
  if (WITH_COUNTRY.test(digits)) return `+## ${phoneMask(digits.slice(2))}`;
  if (digits.length > 11) return "#".repeat(15);
  return digits.length > 10 ? "(##) #####-####" : "(##) ####-####";
}

/** "(31) 99876-5432"; a text of another length stays as it is. */
export function formatPhone(text?: string | null): string {
  const digits = onlyNumber(text);
  if (WITH_COUNTRY.test(digits)) return `+55 ${formatPhone(digits.slice(2))}`;
  if (digits.length !== 10 && digits.length !== 11) return text ?? "";
  return digits.replace(/^(..)(.+)(....)$/, "($1) $2-$3");
}

/** "30112-010"; a text of another length stays as it is. */
export const formatCep = (text?: string | null): string => onlyNumber(text).replace(/^(\d{5})(\d{3})$/, "$1-$2");

/** True when the key event types a digit. */
export const isNumericKey = (event: { key: string }): boolean => /^\d$/.test(event.key);

/** The next check digit of a CNPJ: modulo 11, where a letter counts as its ASCII code less 48. */
export function cnpjDigit(prefix: string): string {
  let sum = 0;
  for (let i = prefix.length - 1, weight = 2; i >= 0; i--, weight = weight === 9 ? 2 : weight + 1) {
    sum += (prefix.charCodeAt(i) - 48) * weight;
  }
  const rest = sum % 11;
  return String(rest < 2 ? 0 : 11 - rest);
}

export function isValidCnpj(text?: string | null): boolean {
  const cnpj = onlyCpfCnpj(text);
  if (!/^[0-9A-Z]{12}\d{2}$/.test(cnpj) || /^(.)\1+$/.test(cnpj)) return false;
  return cnpj[12] === cnpjDigit(cnpj.slice(0, 12)) && cnpj[13] === cnpjDigit(cnpj.slice(0, 13));
}

/** The next check digit of a CPF. */
export function cpfDigit(prefix: string): string {
  const sum = [...prefix].reduce((total, digit, index) => total + Number(digit) * (prefix.length + 1 - index), 0);
  return String(((sum * 10) % 11) % 10);
}

export function isValidCpf(text?: string | null): boolean {
  const cpf = onlyNumber(text);
  if (cpf.length !== 11 || /^(.)\1+$/.test(cpf)) return false;
  return cpf[9] === cpfDigit(cpf.slice(0, 9)) && cpf[10] === cpfDigit(cpf.slice(0, 10));
}

export function isUrl(text: string): boolean {
  const url = URL.parse(text);
  return url?.protocol === "http:" || url?.protocol === "https:";
}

/** A short text that is not used twice on one page; no secret. */
export const uiid = (): string => Date.now().toString(36) + Math.random().toString(36).slice(2);

export const capitalize = (text?: string | null): string =>
  (text ?? "").replace(
    /(^|\s)(\p{L})/gu,
    (_, blank: string, letter: string) => blank + letter.toLocaleUpperCase("pt-BR"),
  );

// Technical prefixes of server errors: "rpc error: code = NotFound desc = ", "Error: ".
const TECHNICAL_PREFIX =
  /^\s*(?:rpc error:\s*)?(?:code\s*=\s*\w+\s+)?(?:desc\s*=\s*)?(?:(?:Error|Exception|Erro interno):\s+)?/i;

/** An error text of the server without its technical prefixes. */
export function stripErrorPrefix(text?: string | null): string {
  let rest = text ?? "";
  for (let before; before !== rest;) {
    before = rest;
    rest = rest.replace(TECHNICAL_PREFIX, "");
  }
  return rest;
}

/** Converts a field name of the schema to that of a record: "valor_total" becomes "valorTotal". */
export const memberOf = (field: string): string => field.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase());

/** Converts a record's member to the name of its field in the schema: "valorTotal" becomes "valor_total". */
export const fieldNameOf = (member: string): string => member.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** A text for comparisons: without accents and capitals. */
export const fold = (text = ""): string => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

/** Words for comparisons: folded, and with single blanks between them. */
export const foldWords = (text = ""): string => fold(text).replace(/\s+/g, " ").trim();

/** Whether all typed words stand in the name: "azeite 500" is in "Azeite extravirgem 500 ml", whatever codes other products have. */
export function isNamedBy(name: string, typed: string): boolean {
  const folded = fold(name);
  return foldWords(typed)
    .split(" ")
    .every((word) => folded.includes(word));
}

/** How near a name is to what was typed, 0 the nearest: "lia" rather means Lia Moura than Célia, and hardly somebody with it in an e-mail. */
export function farFrom(name: string, typed: string): number {
  const [own, wanted] = [foldWords(name), foldWords(typed)];
  return own.startsWith(wanted) ? 0 : ` ${own}`.includes(` ${wanted}`) ? 1 : isNamedBy(name, typed) ? 2 : 3;
}

/** A number plate as it is compared, in upper-case letters and digits: "abc-1d23" is "ABC1D23". */
export const plateOf = (typed: unknown): string =>
  String(typed ?? "")
    .toUpperCase()
    .replace(/[^A-Z\d]/g, "");

/**
 * A name as people write it in files: without case, accents, spaces and punctuation. "1,5" stays apart from "15", "A+" from
 * "A" and "A-", and names in other scripts or of signs alone are names too. "1º" may be typed as "1°" or "1o", "m²" as "m2".
 */
export const plainName = (text: string): string =>
  text
    .replaceAll("°", "º")
    .normalize("NFKD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .trim()
    .replace(/(?<=\d)[.,](?=\d)/g, "|")
    .replace(/-$/, "~")
    .replace(/[\s\p{P}\p{Sk}]+/gu, "");
