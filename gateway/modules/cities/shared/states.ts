import { stateCode } from "../../../../src/core/brazil/states.ts";
import { invalid } from "../../../core/errors.ts";

/** The code of the state that somebody has typed; empty where he has named none. */
export function readState(typed = "", field = "uf"): string {
  const code = stateCode(typed);
  if (typed.trim() && !code) throw invalid(`O estado "${typed.trim()}" não existe. Escolha um da lista.`, field);
  return code;
}
