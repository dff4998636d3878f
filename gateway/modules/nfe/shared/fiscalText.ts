/** Text as official layouts take it: one line of plain characters, without blanks at its ends. */

/** What word processors and phones put in place of the characters of a keyboard. */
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
