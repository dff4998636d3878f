import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "@/core/format/text";

export { formatDocument } from "@/core/format/text";

export type DocumentKind = "cpf" | "cnpj";

/** The kind of a document; nothing if it is incomplete or its check digits are wrong. */
export function documentKind(text: string): DocumentKind | undefined {
  const document = onlyCpfCnpj(text);
  if (/^\d{11}$/.test(document) && isValidCpf(document)) return "cpf";
  return document.length === 14 && isValidCnpj(document) ? "cnpj" : undefined;
}
