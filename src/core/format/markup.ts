/** Markup that somebody else wrote, read in one pass however it ends. Patterns for tags stop at the next "<" for the same reason. */

const CODE = /<(script|style|head)\b/gi;

/** Without what no reader sees: scripts, styles and the head. */
export function withoutCode(html: string): string {
  const open = new Set<string>();
  let [result, place] = ["", 0];
  for (const { 0: tag, 1: name, index } of html.matchAll(CODE)) {
    const kind = name.toLowerCase();
    if (index < place || open.has(kind)) continue;
    const end = new RegExp(`</${kind}\\s*>`, "gi");
    end.lastIndex = index + tag.length;
    // What is never closed is not looked for again.
    if (!end.test(html)) open.add(kind);
    else [result, place] = [result + html.slice(place, index), end.lastIndex];
  }
  return result + html.slice(place);
}

export const withoutTags = (html: string, instead = ""): string => html.replace(/<[^<>]*>/g, instead);
