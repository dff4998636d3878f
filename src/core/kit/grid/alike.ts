/** Texts that share this many first letters would look the same when truncated: their end is shown instead. */

const BEGINNING = 16;
const END = 16;

/** Tests whether another text of the same column has the same beginning. */
export function beginsAlike(texts: Iterable<string>): (text: string) => boolean {
  const beginnings = new Map<string, string | true>();
  for (const text of texts) {
    if (text.length <= BEGINNING) continue;
    const beginning = text.slice(0, BEGINNING);
    const known = beginnings.get(beginning);
    if (known === undefined) beginnings.set(beginning, text);
    else if (known !== text) beginnings.set(beginning, true);
  }
  return (text) => beginnings.get(text.slice(0, BEGINNING)) === true;
}

/** Splits a text into a part that may be truncated, and its last words, which may not. */
export function splitEnd(text: string): [start: string, end: string] {
  const from = text.length - END;
  const space = text.indexOf(" ", from);
  // The blank belongs to the part that may be truncated.
  const at = space < 0 || space > text.length - 4 ? from : space + 1;
  return [text.slice(0, at), text.slice(at)];
}
