/*
 * Turns the codes of stock movements into Portuguese words, as choices for lists and as single
 * words, mostly drawn from the shared facts about sources.
 */
import { sourceFacts, stockSources } from "./shared/sources";

/** How people call what moved, and why. */
export const movementKinds = [
  { value: "ENTRADA", text: "Entradas" },
  { value: "SAIDA", text: "Saídas" },
];

/**
 * A source without a plural text is left out of the choices.
 */
export const movementOrigins = stockSources
  .map((value) => ({ value, text: sourceFacts(value).plural }))
  .filter(({ text }) => text);

const directions: Record<string, string> = { ENTRADA: "Entrada", SAIDA: "Saída" };
/**
 * Takes a direction or a source: directions are tried first, so "SAIDA" gives "Saída" and other
 * codes go to sourceFacts.
 */
export const movementWord = (code = ""): string => directions[code] ?? sourceFacts(code).word;
