/** What all fiscal documents have in common, whatever their layout. */
import { newId } from "../../../core/records.ts";
import type { XmlObject } from "../../../core/xml.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../../src/core/format/text.ts";

/** The element for whoever has this CNPJ or CPF; none for other documents. */
export function documentElement(value?: string): XmlObject {
  const document = onlyCpfCnpj(value);
  return document.length === 14 ? { CNPJ: document } : document.length === 11 ? { CPF: document } : {};
}

/** A state registration in digits alone: rural producers of São Paulo write a letter before theirs. */
export const registrationOf = (ie = ""): string | undefined =>
  /^isent[oa]$/i.test(ie.trim()) ? "ISENTO" : onlyNumber(ie) || undefined;

/** Lists the missing parts: "CEP e bairro". */
export const missingOf = (parts: Record<string, unknown>): string =>
  new Intl.ListFormat("pt-BR").format(Object.keys(parts).filter((caption) => !parts[caption]));

/** A refusal of the authority, as documents keep it. */
export function rejection(cstat: string, mensagem: string) {
  const now = new Date().toISOString();
  return { id: newId(), dataHora: now, dataHoraSituacaoDoc: now, cstat, mensagem };
}
