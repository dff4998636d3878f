/** Links that people type into a store's banners and footer: they lead into the store or to a web address, and run nothing. */
export const isExternalLink = (link?: string | null): boolean =>
  /^(https?:\/\/|\/\/|mailto:|tel:)/i.test(String(link ?? "").trim());

export function isInternalStorePath(link?: string | null): boolean {
  const text = String(link ?? "").trim();
  return text !== "" && !isExternalLink(text) && /^[/#]/.test(text);
}

/** Any other address scheme could run a script, and "www.site.com" would be looked for within the store. */
export const mayLink = (link?: string | null): boolean =>
  !link?.trim() || isExternalLink(link) || isInternalStorePath(link);

/** A social network as people write it: with "https://", without, or with slashes alone. */
export function socialLinkUrl(entry?: string | null): string {
  const text = String(entry ?? "").trim();
  if (!text || /^https?:\/\//i.test(text)) return text;
  if (/^[a-z][a-z\d+.-]*:/i.test(text)) return "";
  return `https://${text.replace(/^\/+/, "")}`;
}
