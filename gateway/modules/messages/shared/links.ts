/** Changes the addresses to which a message leads. Only those of the web are links: nothing else is touched. */
export function withLinks(content: string, isMail: boolean, change: (address: string) => string): string {
  // A full stop behind an address ends the sentence.
  if (!isMail) return content.replace(/https?:\/\/[^\s<>"]*[^\s<>".,;:!?)]/gi, (address) => change(address));
  return withAnchors(content, (tag) =>
    tag.replace(
      /(\shref\s*=\s*)(["'])(https?:\/\/[^"']+)\2/i,
      (_, head: string, quote: string, address: string) =>
        `${head}${quote}${change(address.replaceAll("&amp;", "&")).replaceAll("&", "&amp;")}${quote}`,
    ),
  );
}

/** Changes the tags of a mail's links, which are found in one pass, however they end. */
export const withAnchors = (html: string, change: (tag: string) => string): string =>
  html.replace(/<a\b[^<>]*>/gi, change);
