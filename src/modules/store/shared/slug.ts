/** The name of a store in its address. */
export const normalizeSlug = (text?: string | null): string =>
  String(text ?? "")
    .trim()
    .toLowerCase();

/** Why a name cannot be one; empty: it can. */
export function slugFault(slug: string): string {
  if (slug.length < 3) return "Use pelo menos 3 caracteres";
  if (slug.length > 60) return "Use no máximo 60 caracteres";
  return /^[a-z0-9]+(-[a-z0-9]+)*$/.test(slug) ? "" : "Use só letras sem acento, números e hífens";
}

/** "Café da Vila" → "cafe-da-vila" */
export const slugFrom = (name: string): string =>
  normalizeSlug(name)
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 50)
    .replace(/-+$/, "");

/** "loja" → "loja-2" → "loja-3" */
export function nextSlug(slug: string): string {
  const known = normalizeSlug(slug) || "loja";
  const [, base = known, number] = /^(.*?)-(\d{1,4})$/.exec(known) ?? [];
  return `${base}-${number ? Number(number) + 1 : 2}`;
}
