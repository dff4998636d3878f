/** Text for official layouts: one line of plain characters, trimmed. */

/** Typographic characters of word processors and phones, with plain ones as their replacement. */
const plain: Record<string, string> = {
  "–": "-",
  "—": "-",
  "−": "-",
  "‘": "'",
  "’": "'",
  "“": '"',
  "”": '"',
  "…": "...",
  "•": "-",
  "€": "EUR",
};

export const fiscalText = (value: string | undefined, length = 60): string | undefined =>
  (value ?? "")
    .normalize("NFC")
    .replace(/[^\u0000-\u00FF]/gu, (character) => plain[character] ?? "")
    .replace(/[\p{Cc}\u00A0]+/gu, " ")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, length)
    .trim() || undefined;

/** The neighbourhood of an address: official layouts want one, though not everybody tells it. */
export function neighbourhoodText(value: string | undefined): string {
  const told = fiscalText(value) ?? "";
  return told.length > 1 ? told : "Não informado";
}
