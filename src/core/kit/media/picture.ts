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

/** An address as people type it ("www.loja.com.br") as one that opens. Script addresses give nothing. */
export function linkAddress(url?: string | null): string {
  const address = url?.trim() ?? "";
  if (/^(https?|mailto|tel|whatsapp):/i.test(address) || /^[/#?]/.test(address)) return address;
  // "loja.com.br:8080" has no scheme, "javascript:…" has one that must not run.
  if (!address || /^[a-z][a-z\d+-]*:(?!\d)/i.test(address)) return "";
  return `https://${address}`;
}
