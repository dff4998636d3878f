/** The system's own layouts name it in their foot; there companies of a reseller read his system's name. */
import { escapeXml } from "./escape.ts";

const PRODUCT = "Orbiva";

export interface Brand {
  systemName?: string;
  /** Follows the name, such as the reseller's site. */
  site?: string;
  /** Host name of the product's site, as layouts may credit it. */
  productHost?: string;
}

const escapePattern = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

/** Rewrites one text of a layout. */
function rewrite(text: string, { systemName = "", site, productHost }: Brand): string {
  const name = site ? `${systemName} - ${site}` : systemName;
  const credit = productHost && new RegExp(`${PRODUCT}(?: ERP)? - (?:www\\.)?${escapePattern(productHost)}`, "g");
  // A function as replacement, since a name may contain `$&` and the like.
  const named = text.replace(new RegExp(`Gerado por ${PRODUCT}[\\s\\S]*`), () => `Gerado por ${name}`);
  return credit ? named.replace(credit, () => name) : named;
}

function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, mapTexts(item, change)]));
}

/** The layout as this company's users see it; without a brand of its own, exactly as it is. */
export function brandLayout(template: string, brand: Brand): string {
  if (typeof template !== "string" || !brand.systemName || brand.systemName === PRODUCT) return template;
  try {
    return JSON.stringify(mapTexts(JSON.parse(template), (text) => rewrite(text, brand)));
  } catch {
    // The template is HTML instead of blocks: replace only the texts between tags.
    return template.replace(/[^<>]+/g, (text) =>
      rewrite(text, { ...brand, systemName: escapeXml(brand.systemName!), site: brand.site && escapeXml(brand.site) }),
    );
  }
}
