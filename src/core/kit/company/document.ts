import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "@/core/format/text";

export type DocumentKind = "cpf" | "cnpj";

/** Which document a text is, once it is complete and its check digits are right. */
export function documentKind(text: string): DocumentKind | undefined {
  const document = onlyCpfCnpj(text);
  if (/^\d{11}$/.test(document) && isValidCpf(document)) return "cpf";
  return document.length === 14 && isValidCnpj(document) ? "cnpj" : undefined;
}

/** "123.456.789-09" or "12.345.678/0001-95"; a text of another length stays as it is. */
export function formatDocument(text: string): string {
  const document = onlyCpfCnpj(text);
  if (document.length === 11) return document.replace(/^(...)(...)(...)(..)$/, "$1.$2.$3-$4");
  if (document.length === 14) return document.replace(/^(..)(...)(...)(....)(..)$/, "$1.$2.$3/$4-$5");
  return text;
}
