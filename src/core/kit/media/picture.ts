/** Address of a person's picture; nothing when it only leads to the public avatar service, which draws a placeholder. */
export function pictureAddress(link?: string | null): string {
  const address = link?.trim() ?? "";
  return /^(https?:)?\/\/([\w-]+\.)*gravatar\.com\//i.test(address) ? "" : address;
}

/** First letters of the first and the last word. */
export function initials(name?: string | null): string {
  const words = (name ?? "").trim().split(/\s+/).filter(Boolean);
  const last = words.length > 1 ? words.at(-1) : "";
  const letters = [words[0], last].map((word) => [...(word ?? "")][0] ?? "").join("");
  return letters.toUpperCase() || "?";
}

/** Completes a typed address ("www.loja.com.br") to a link. Script addresses give an empty text. */
export function linkAddress(url?: string | null): string {
  const address = url?.trim() ?? "";
  if (/^(https?|mailto|tel|whatsapp):/i.test(address) || /^[/#?]/.test(address)) return address;
  // "loja.com.br:8080" is a host with a port, but "javascript:…" a scheme that must not run.
  if (!address || /^[a-z][a-z\d+-]*:(?!\d)/i.test(address)) return "";
  return `https://${address}`;
}
