/** Changes the web links in a message; other addresses stay. */
export function withLinks(content: string, isMail: boolean, change: (address: string) => string): string {
  // Leave out punctuation after an address, which ends the sentence.
  if (!isMail) return content.replace(/https?:\/\/[^\s<>"]*[^\s<>".,;:!?)]/gi, (address) => change(address));
  return withAnchors(content, (tag) =>
    tag.replace(
      /(\shref\s*=\s*)(["'])(https?:\/\/[^"']+)\2/i,
      (_, head: string, quote: string, address: string) =>
        `${head}${quote}${change(address.replaceAll("&amp;", "&")).replaceAll("&", "&amp;")}${quote}`,
    ),
  );
}

/** Changes the link tags of an HTML text in one pass. */
export const withAnchors = (html: string, change: (tag: string) => string): string =>
  html.replace(/<a\b[^<>]*>/gi, change);
