/** Changes the addresses to which a message leads. Only those of the web are links: nothing else is touched. */
export function withLinks(content: string, isMail: boolean, change: (address: string) => string): string {
  // A full stop behind an address ends the sentence.
  if (!isMail) return content.replace(/https?:\/\/[^\s<>"]*[^\s<>".,;:!?)]/gi, (address) => change(address));
  return content.replace(
    /(<a\b[^>]*\shref\s*=\s*)(["'])(https?:\/\/[^"']+)\2/gi,
    (_, head: string, quote: string, address: string) =>
      `${head}${quote}${change(address.replaceAll("&amp;", "&")).replaceAll("&", "&amp;")}${quote}`,
  );
}
