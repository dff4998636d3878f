/*
 * Joins a company's registered data into one line each for its address and its legal details,
 * leaving out whatever is empty, as in "Rua A, 10 · Centro · Santos/SP".
 */
import { formatDocument, formatPhone } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";

/** Address for picking up goods. */
export function companyAddress(context: Context): string {
  const { endEndereco, endNumero, endBairro, endCidade, endUf } = context.orgs.find(context.orgId) ?? {};
  return [[endEndereco, endNumero].filter(Boolean).join(", "), endBairro, [endCidade, endUf].filter(Boolean).join("/")]
    .filter(Boolean)
    .join(" · ");
}

/** The seller's legal details, which an online store must show. */
export function companyLine(context: Context): string {
  const { name, cpfCnpj = "", telefone, email } = context.orgs.find(context.orgId) ?? {};
  // Punctuation is counted too: a formatted CPF has 14 characters and a CNPJ 18, so the length
  // tells which label fits.
  const document = formatDocument(cpfCnpj);
  return [
    name,
    document && `${document.length > 14 ? "CNPJ" : "CPF"} ${document}`,
    companyAddress(context),
    formatPhone(telefone),
    email,
  ]
    .filter(Boolean)
    .join(" · ");
}
