/** The 27 states, by code and by name. */
import { foldWords } from "../format/text.ts";

export const states = [
  { value: "AC", text: "Acre" },
  { value: "AL", text: "Alagoas" },
  { value: "AP", text: "Amapá" },
  { value: "AM", text: "Amazonas" },
  { value: "BA", text: "Bahia" },
  { value: "CE", text: "Ceará" },
  { value: "DF", text: "Distrito Federal" },
  { value: "ES", text: "Espírito Santo" },
  { value: "GO", text: "Goiás" },
  { value: "MA", text: "Maranhão" },
  { value: "MT", text: "Mato Grosso" },
  { value: "MS", text: "Mato Grosso do Sul" },
  { value: "MG", text: "Minas Gerais" },
  { value: "PA", text: "Pará" },
  { value: "PB", text: "Paraíba" },
  { value: "PR", text: "Paraná" },
  { value: "PE", text: "Pernambuco" },
  { value: "PI", text: "Piauí" },
  { value: "RJ", text: "Rio de Janeiro" },
  { value: "RN", text: "Rio Grande do Norte" },
  { value: "RS", text: "Rio Grande do Sul" },
  { value: "RO", text: "Rondônia" },
  { value: "RR", text: "Roraima" },
  { value: "SC", text: "Santa Catarina" },
  { value: "SP", text: "São Paulo" },
  { value: "SE", text: "Sergipe" },
  { value: "TO", text: "Tocantins" },
];

/** "PR" for "pr", "Paraná" and "parana"; nothing for what names no state, or more than one. */
export function stateCode(text = ""): string {
  const typed = foldWords(text);
  const exact = states.find(({ value, text: name }) => foldWords(value) === typed || foldWords(name) === typed);
  if (exact || typed.length < 4) return exact?.value ?? "";
  const begun = states.filter(({ text: name }) => foldWords(name).startsWith(`${typed} `));
  return begun.length === 1 ? begun[0]!.value : "";
}
