import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "@/core/format/text";

export { formatDocument } from "@/core/format/text";

export type DocumentKind = "cpf" | "cnpj";

/** Which document a text is, once it is complete and its check digits are right. */
export function documentKind(text: string): DocumentKind | undefined {
  const document = onlyCpfCnpj(text);
  if (/^\d{11}$/.test(document) && isValidCpf(document)) return "cpf";
  return document.length === 14 && isValidCnpj(document) ? "cnpj" : undefined;
}
