/** The catalogue's filters as they stand in the address, so that a filtered list can be sent to a friend. */
import type { LocationQuery, LocationQueryRaw } from "vue-router";
import type { StoreBrandJson, StoreCategoryJson } from "#schema/ecommerce/store_pb.js";

interface CatalogState {
  categories: string[];
  brands: string[];
  priceMin: number | null;
  priceMax: number | null;
  inStock: boolean;
  onSale: boolean;
  minRating: number | null;
  featured: boolean;
}
/**
 * Builds a new object on each call, so two states never share the same category or brand array.
 */
export const emptyState = (): CatalogState => ({
  categories: [],
  brands: [],
  priceMin: null,
  priceMax: null,
  inStock: false,
  onSale: false,
  minRating: null,
  featured: false,
});

/** Keys of the address's query that belong to the catalogue; all others stay as they are. */
const own = ["cats", "brands", "priceMin", "priceMax", "inStock", "onSale", "featured", "minRating", "sort"];
/**
 * This sort is left out of the address by writeState and put back by readState when the address
 * names none.
 */
export const USUAL_SORT = "relevance";

/**
 * A key that is repeated in the address arrives as an array, of which the first value counts. A
 * missing or null value becomes empty text.
 */
const textOf = (value: unknown): string => String(Array.isArray(value) ? (value[0] ?? "") : (value ?? ""));
/**
 * Empty text has to be caught first, because Number("") is 0 and a missing price would become a
 * limit of zero. So "0" gives 0, while "" and "abc" give null.
 */
const numberOf = (value: unknown): number | null =>
  textOf(value) && Number.isFinite(Number(textOf(value))) ? Number(textOf(value)) : null;
const flagOf = (value: unknown) => ["1", "true"].includes(textOf(value));
const partsOf = (value: unknown) =>
  textOf(value)
    .split(",")
    .map((part) => part.trim())
    .filter(Boolean);

/**
 * Accepts a slug or an id. A name that no category bears comes back unchanged, so it survives
 * while the category list is still empty.
 */
export const categoryIdOf = (name: string, categories: readonly StoreCategoryJson[]): string =>
  categories.find(({ slug, id }) => slug === name || id === name)?.id ?? name;

/** The category under those above it. */
export function categoryPath(id: string, categories: readonly StoreCategoryJson[]): StoreCategoryJson[] {
  const path: StoreCategoryJson[] = [];
  // Climbs from the category to its parents and puts each one in front. The includes check ends
  // the climb when parents point at each other in a circle; an unknown id gives an empty path.
  for (let next = categories.find((one) => one.id === id); next && !path.includes(next);) {
    path.unshift(next);
    const { parentId } = next;
    next = categories.find((one) => one.id === parentId);
  }
  return path;
}

/** A category's page. What else the address says, such as the campaign that brought the visitor, goes along. */
export const categoryLink = ({ slug, id }: StoreCategoryJson, query: LocationQuery) => ({
  name: "StoreCategory",
  params: { categoria: slug || id! },
  query: Object.fromEntries(Object.entries(query).filter(([name]) => ![...own, "q"].includes(name))),
});

export function readState(
  query: LocationQuery,
  categories: readonly StoreCategoryJson[],
  { category = "", brand = "" } = {},
): { state: CatalogState; sort: string } {
  // The page's own category comes first, then those of the query. All become ids before the Set
  // drops duplicates: if slug "shoes" has id "7", the page "shoes" with cats=7 yields just ["7"].
  const ids = [category, ...partsOf(query.cats)].filter(Boolean).map((name) => categoryIdOf(name, categories));
  return {
    state: {
      categories: [...new Set(ids)],
      brands: [...new Set([brand, ...partsOf(query.brands)].filter(Boolean))],
      priceMin: numberOf(query.priceMin),
      priceMax: numberOf(query.priceMax),
      inStock: flagOf(query.inStock),
      onSale: flagOf(query.onSale),
      minRating: numberOf(query.minRating),
      featured: flagOf(query.featured),
    },
    sort: textOf(query.sort).trim() || USUAL_SORT,
  };
}

export function writeState(
  query: LocationQuery,
  { categories, brands, priceMin, priceMax, inStock, onSale, minRating, featured }: CatalogState,
  sort: string,
  known: readonly StoreCategoryJson[],
  { category = "", brand = "" } = {},
): LocationQueryRaw {
  // The category and brand of the page are already said by its path, so they are not repeated in
  // the query; readState adds them again from its last argument.
  const route = category && categoryIdOf(category, known);
  const cats = categories
    .filter((id) => id !== route)
    .map((id) => known.find((one) => one.id === id)?.slug || id)
    .join(",");
  const others = brands.filter((id) => id !== brand).join(",");
  const rest = Object.fromEntries(Object.entries(query).filter(([name]) => !own.includes(name)));
  // Empty text marks a value that stays out of the address. A price of 0 becomes "0", which is not
  // empty and is therefore kept.
  const values = {
    cats,
    brands: others,
    priceMin: priceMin === null ? "" : String(priceMin),
    priceMax: priceMax === null ? "" : String(priceMax),
    inStock: inStock ? "1" : "",
    onSale: onSale ? "1" : "",
    featured: featured ? "1" : "",
    minRating: minRating === null ? "" : String(minRating),
    sort: sort && sort !== USUAL_SORT ? sort : "",
  };
  return { ...rest, ...Object.fromEntries(Object.entries(values).filter(([, value]) => value)) };
}

/**
 * The order of the keys does not matter, but the order within a value does: "a,b" differs from
 * "b,a". With equal key counts, checking the keys of one side is enough.
 */
export const isSameQuery = (a: LocationQueryRaw, b: LocationQueryRaw): boolean => {
  const [one, other] = [Object.keys(a), Object.keys(b)];
  return one.length === other.length && one.every((name) => name in b && String(a[name]) === String(b[name]));
};

export const sorts = [
  { value: USUAL_SORT, label: "Mais relevantes" },
  { value: "price_asc", label: "Menor preço" },
  { value: "price_desc", label: "Maior preço" },
  { value: "newest", label: "Novidades" },
  { value: "name", label: "Nome de A a Z" },
];
export const brandName = (id: string, brands: readonly StoreBrandJson[]): string =>
  brands.find((brand) => brand.id === id)?.nome ?? id;
