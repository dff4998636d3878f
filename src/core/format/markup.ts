/** Reads HTML of others in linear time, even if it is malformed. For the same reason, patterns for tags stop at the next "<". */

const CODE = /<(script|style|head)\b/gi;

/** Removes what readers do not see: scripts, styles and the head. */
export function withoutCode(html: string): string {
  const open = new Set<string>();
  let [result, place] = ["", 0];
  for (const { 0: tag, 1: name, index } of html.matchAll(CODE)) {
    const kind = name.toLowerCase();
    if (index < place || open.has(kind)) continue;
    const end = new RegExp(`</${kind}\\s*>`, "gi");
    end.lastIndex = index + tag.length;
    // There is no closing tag: do not search for it again.
    if (!end.test(html)) open.add(kind);
    else [result, place] = [result + html.slice(place, index), end.lastIndex];
  }
  return result + html.slice(place);
}

export const withoutTags = (html: string, instead = ""): string => html.replace(/<[^<>]*>/g, instead);
