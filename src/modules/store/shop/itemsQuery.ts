/** What of the catalogue the visitor wants to see. */
import type { ItemsRequestJson, StoreItemJson } from "#schema/ecommerce/store_pb.js";

export type Kind = "product" | "service";

export interface Filters {
  categoryIds: string[];
  categoryId: string;
  brandId: string | null;
  minPrice: number | null;
  maxPrice: number | null;
  onlyInStock: boolean;
  onlyFeatured: boolean;
  onSale: boolean;
  minRating: number | null;
}

/**
 * A function, so that each caller gets its own object and its own `categoryIds` array; a shared
 * one would carry changes from one list to another.
 */
export const noFilters = (): Filters => ({
  categoryIds: [],
  categoryId: "",
  brandId: null,
  minPrice: null,
  maxPrice: null,
  onlyInStock: false,
  onlyFeatured: false,
  onSale: false,
  minRating: null,
});

/**
 * Takes either spelling, `id` first, and always gives a string: an empty one if neither is set.
 */
export const itemId = (item: StoreItemJson | { Id?: string }): string =>
  String(("id" in item ? item.id : undefined) ?? (item as { Id?: string }).Id ?? "");

/** Without what is empty, zero or off. */
const filled = (query: ItemsRequestJson): ItemsRequestJson =>
  Object.fromEntries(
    Object.entries(query).filter(([, value]) => (Array.isArray(value) ? value.length : value)),
  ) as ItemsRequestJson;

interface Wish {
  filters: Filters;
  search: string;
  sortBy: string;
  pageSize: number;
}

/**
 * Neutral values such as 0, "" and false stand for unset and are removed by `filled`, so a minimum
 * price of 0 is not sent. Several categories displace the single one: with `categoryIds` ["a"] and
 * `categoryId` "b", only the list goes out. Brand and stock are asked for products alone.
 */
export const itemsQuery = (kind: Kind, page: number, { filters, search, sortBy, pageSize }: Wish): ItemsRequestJson =>
  filled({
    limit: pageSize,
    page,
    search: search.trim(),
    categoryIds: filters.categoryIds,
    categoryId: filters.categoryIds.length ? "" : filters.categoryId,
    ...(kind === "product" && { brandId: filters.brandId ?? "" }),
    minPrice: filters.minPrice ?? 0,
    maxPrice: filters.maxPrice ?? 0,
    ...(kind === "product" && { inStock: filters.onlyInStock }),
    featured: filters.onlyFeatured,
    orderBy: sortBy,
    onSale: filters.onSale,
    minRating: filters.minRating ?? 0,
  });
