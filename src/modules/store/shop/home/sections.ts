/** What each kind of section shows, and which items a section further up has shown already. */
import type { SectionJson } from "#schema/ecommerce/ecommerce_pb.js";
import type { StoreItemJson } from "#schema/ecommerce/store_pb.js";
import { itemId } from "../itemsQuery";

export type SectionKind =
  | "FEATURED_PRODUCTS"
  | "ALL_PRODUCTS"
  | "SERVICES"
  | "CATEGORIES"
  | "BANNER_ROW"
  | "BENEFITS"
  | "NEWSLETTER"
  | "TESTIMONIALS"
  | "CUSTOM_HTML";

/** Sections that list the whole catalogue, with the featured section whose items they leave for the end. */
const repeating: Readonly<
  Record<string, { featuredType: string; defaultCount: number; list: "products" | "services" }>
> = {
  SECTION_TYPE_ALL_PRODUCTS: { featuredType: "SECTION_TYPE_FEATURED_PRODUCTS", defaultCount: 8, list: "products" },
};

export const CAROUSEL = "SECTION_TEMPLATE_CAROUSEL_ROW";

export const featuredCountOf = ({ config, template }: SectionJson, usual = 8): number =>
  Number(config?.itemCount) || (template === CAROUSEL ? 12 : usual);

export function collectShownFeaturedIds(
  section: SectionJson,
  sections: readonly SectionJson[],
  featured: { products: readonly StoreItemJson[]; services: readonly StoreItemJson[] },
): string[] {
  const kind = repeating[section.type ?? ""];
  if (!kind) return [];
  const before = sections.slice(
    0,
    Math.max(
      0,
      sections.findIndex(({ id }) => id === section.id),
    ),
  );
  const shown = before
    .filter(({ type }) => type === kind.featuredType)
    .flatMap((one) => featured[kind.list].slice(0, featuredCountOf(one, kind.defaultCount)));
  return [...new Set(shown.map((item) => itemId(item).trim()).filter(Boolean))];
}
