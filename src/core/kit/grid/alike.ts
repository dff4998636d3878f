/** Texts that begin alike would look the same where they are cut: of them the end is kept in view. */

const BEGINNING = 16;
const END = 16;

/** Tells of a text whether another one of the same column begins like it. */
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

/** The part that may be cut, and the last words, which may not. */
export function splitEnd(text: string): [start: string, end: string] {
  const from = text.length - END;
  const space = text.indexOf(" ", from);
  // The space goes with the part that may be cut.
  const at = space < 0 || space > text.length - 4 ? from : space + 1;
  return [text.slice(0, at), text.slice(at)];
}
