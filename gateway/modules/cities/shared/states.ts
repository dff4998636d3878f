import { stateCode } from "../../../../src/core/brazil/states.ts";
import { invalid } from "../../../core/errors.ts";

/** Reads a typed state as its two-letter code; empty if none was typed. */
export function readState(typed = "", field = "uf"): string {
  const code = stateCode(typed);
  if (typed.trim() && !code) throw invalid(`O estado "${typed.trim()}" não existe. Escolha um da lista.`, field);
  return code;
}
