/** The catalogue as the visitor walks through it. */
import { defineStore } from "pinia";
import { computed, reactive, ref, type Ref, shallowRef } from "vue";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type { ItemsRequestJson, StoreBrandJson, StoreCategoryJson, StoreItemJson } from "#schema/ecommerce/store_pb.js";
import { ask, failureText } from "./api";
import { type Filters, itemId, itemsQuery, type Kind, noFilters } from "./itemsQuery";
import { readWritten } from "./storeConfig";

/** Prices and stock move: after this long a list is read anew. */
const HELD_FOR = 10 * 60_000;

/** The open store, for all that is asked of it. */
interface Place {
  storeSlug: Ref<string>;
  previewMode: Ref<boolean>;
  /** What the visitor reads when a list or an item did not come. */
  error: Ref<string | null>;
  /**
   * Checked before a request goes out; false means that nothing may be asked of the server.
   */
  isReady: () => boolean;
}

/**
 * Products and services come from different calls and under different names; both leave here in
 * one shape, so the lists need not tell them apart. Members missing from the answer become an
 * empty list and no further page.
 */
const askFor = async (
  slug: string,
  kind: Kind,
  query: ItemsRequestJson,
): Promise<{ items: StoreItemJson[]; hasMore: boolean }> => {
  const request = { ...query, slug };
  if (kind === "service") {
    const { services = [], hasMore = false } = await ask(calls.services, request);
    return { items: services, hasMore };
  }
  const { products = [], hasMore = false } = await ask(calls.products, request);
  return { items: products, hasMore };
};

/** The lists of products and services, which grow or turn their pages. */
function useLists({ storeSlug, error, isReady }: Place, queryOf: (kind: Kind, page: number) => ItemsRequestJson) {
  // Each kind has its own list and its own `turn`, so a request for services never makes one for
  // products stale.
  const makeList = () =>
    reactive({
      items: [] as StoreItemJson[],
      loading: false,
      hasMore: false,
      page: 1,
      /** Number of the first page that the list holds. */
      from: 1,
      turn: 0,
      /** Query and time of the last request. */
      asked: "",
      at: 0,
    });
  const lists = { product: makeList(), service: makeList() };

  /** Whoever comes back from a product finds the list as long as he left it. */
  const holds = (kind: Kind, isPaged = false): boolean => {
    // The query is compared as if for page 1, so the key stays the same however far the list has
    // grown. A list grown from page 1 to page 3 has `from` 1 and `page` 3: it holds as a growing
    // list, not as a paged one. After a jump to page 3 both are 3, and it is the other way round.
    const { asked, at, from, page } = lists[kind];
    return asked === JSON.stringify(queryOf(kind, 1)) && Date.now() - at < HELD_FOR && from === (isPaged ? page : 1);
  };

  // Kinds shown together in pages must also stand on the same page, or the view would mix page 2
  // of one with page 3 of the other.
  const hold = (kinds: readonly Kind[], isPaged: boolean): boolean =>
    kinds.every((kind) => holds(kind, isPaged)) &&
    (!isPaged || new Set(kinds.map((kind) => lists[kind].page)).size === 1);

  /** Of several lists that are asked for in a row, only the last one counts. */
  async function fetchList(kind: Kind, append: boolean, wanted = 1): Promise<void> {
    const list = lists[kind];
    // Appending waits its turn, since two at once would both ask for the same next page. A fresh
    // read may overtake a running one, because the filters may have changed meanwhile.
    if (!isReady() || (append && list.loading)) return;
    // Each request remembers its number; once a later one has raised `list.turn`, the earlier one
    // may no longer touch the list, its error or its loading mark.
    const turn = ++list.turn;
    list.loading = true;
    error.value = null;
    const page = append ? list.page + 1 : wanted;
    // Taken before the wait: the visitor may change the filters meanwhile, and the list must be
    // filed under the query it was really asked with.
    const asked = JSON.stringify(queryOf(kind, 1));
    try {
      const { items, hasMore } = await askFor(storeSlug.value, kind, queryOf(kind, page));
      if (turn !== list.turn) return;
      // The catalogue can shift between two requests, so a further page may repeat items of an
      // earlier one. Those already listed, and those without an id, are left out when appending.
      const known = new Set(list.items.map(itemId));
      list.items = append ? [...list.items, ...items.filter((item) => item.id && !known.has(item.id))] : items;
      list.page = page;
      // Appending leaves these three alone: the list still begins at the same page, and its age
      // counts from the arrival of its first part.
      if (!append) [list.asked, list.at, list.from] = [asked, Date.now(), page];
      list.hasMore = hasMore;
    } catch (failure) {
      console.error("A lista da loja não veio:", failure);
      // Without `asked` the list no longer holds, so the next visit reads it again. The items that
      // were there stay.
      if (turn === list.turn) [error.value, list.asked] = [failureText(failure), ""];
    } finally {
      if (turn === list.turn) list.loading = false;
    }
  }

  return { lists, holds, hold, fetchList };
}

/** The featured products and services of the home page. */
function useFeatured({ storeSlug, error, isReady }: Place) {
  const makeFeatured = (limit: number) => reactive({ items: [] as StoreItemJson[], limit, turn: 0 });
  const featured = { product: makeFeatured(0), service: makeFeatured(0) };
  const featuredLoading = ref(false);
  async function fetchFeatured(kind: Kind, count: number): Promise<void> {
    if (!isReady()) return;
    const list = featured[kind];
    // The limit only grows: if one section asks for 6 and another for 12, the shared list is read
    // with 12 and serves both.
    list.limit = Math.max(list.limit, count);
    const turn = ++list.turn;
    // Products that the server wrote into the page spare the first request, if they belong to this
    // store and the limit is no more than 12. Services are always asked for.
    const known = kind === "product" && list.limit <= 12 ? readWritten() : undefined;
    if (known?.products && known.slug === storeSlug.value) {
      list.items = known.products;
      // Used up here, so that the next call goes to the server instead of showing the same copy
      // again.
      known.products = undefined;
      return;
    }
    featuredLoading.value = true;
    try {
      const { items } = await askFor(storeSlug.value, kind, { limit: list.limit, page: 1, featured: true });
      // With two calls in a row, such as for 6 and then 12, a late answer to the first must not
      // shorten the list.
      if (turn === list.turn) list.items = items;
    } catch (failure) {
      console.error("Os destaques não vieram:", failure);
      if (turn === list.turn) error.value = failureText(failure);
    } finally {
      if (turn === list.turn) featuredLoading.value = false;
    }
  }

  return { featured, featuredLoading, fetchFeatured };
}

/** What the menus offer: asked for once. */
function useMenus({ storeSlug, isReady }: Place) {
  const categories = shallowRef<StoreCategoryJson[]>([]);
  const brands = shallowRef<StoreBrandJson[]>([]);
  const categoriesLoading = ref(false);
  const brandsLoading = ref(false);
  // A list that is loading or already filled is left alone unless `force` is set. An empty answer
  // does not count as filled, so the next call asks again. A failure is only logged, and the list
  // keeps what it had.
  async function fetchOnce<T>(
    list: { value: T[] },
    loading: { value: boolean },
    force: boolean,
    load: () => Promise<T[]>,
  ): Promise<void> {
    if (!isReady() || (!force && (loading.value || list.value.length))) return;
    loading.value = true;
    try {
      list.value = await load();
    } catch (failure) {
      console.error("O menu da loja não veio:", failure);
    } finally {
      loading.value = false;
    }
  }
  // The answer may be the bare list or an object that holds it under `name`; anything without
  // either gives an empty list.
  const listOf = <T>(answer: unknown, name: string): T[] =>
    (Array.isArray(answer) ? answer : ((answer as Record<string, T[]> | undefined)?.[name] ?? [])) as T[];

  return {
    categories,
    categoriesLoading,
    brands,
    brandsLoading,
    fetchCategories: (force = false) =>
      fetchOnce(categories, categoriesLoading, force, async () =>
        listOf(await ask(calls.categories, { slug: storeSlug.value }), "categories"),
      ),
    fetchBrands: (force = false) =>
      fetchOnce(brands, brandsLoading, force, async () =>
        listOf(await ask(calls.brands, { slug: storeSlug.value }), "brands"),
      ),
  };
}

/** The item whose page is open. */
function useDetail(
  { storeSlug, previewMode, error, isReady }: Place,
  sampleOf: (kind: Kind) => StoreItemJson | undefined,
) {
  const current = reactive<Record<Kind, StoreItemJson | null>>({ product: null, service: null });
  const detailLoading = ref(false);
  // One counter for both kinds: whoever leaves a product for a service makes the product's late
  // answer stale as well.
  let detailTurn = 0;
  async function fetchDetail(kind: Kind, id: string): Promise<StoreItemJson | null> {
    if (previewMode.value) {
      // The preview asks the server for nothing; the sample is found in `current`, while the
      // returned value is null.
      current[kind] = sampleOf(kind) ?? null;
      return null;
    }
    if (!isReady()) return null;
    const turn = ++detailTurn;
    error.value = null;
    const known = readWritten();
    // Address, id and kind must all match, for the visitor may have moved on from the page that
    // the server wrote.
    if (known?.item && known.slug === storeSlug.value && known.item.id === id && known.item.itemType === kind) {
      current[kind] = known.item;
      // Use the server-rendered item once: later visits load it anew.
      known.item = undefined;
      // An earlier request that is still running is stale by now and will not clear this mark
      // itself.
      detailLoading.value = false;
      return current[kind];
    }
    // The previous item must not stand under the new address while the next one loads.
    current[kind] = null;
    detailLoading.value = true;
    try {
      const item = await ask(kind === "product" ? calls.product : calls.service, { slug: storeSlug.value, id });
      // The visitor has gone on to another item.
      if (turn !== detailTurn) return null;
      return (current[kind] = item);
    } catch (failure) {
      if (turn === detailTurn) error.value = failureText(failure);
      return null;
    } finally {
      if (turn === detailTurn) detailLoading.value = false;
    }
  }

  return { current, detailLoading, fetchDetail };
}

export const useProductsStore = defineStore("storeProducts", () => {
  const storeSlug = ref("");
  const previewMode = ref(false);
  const pageSize = ref(24);
  const searchQuery = ref("");
  const sortBy = ref("relevance");
  const error = ref<string | null>(null);
  const filters = reactive(noFilters());
  /** How many more of "Todos os produtos" were asked for on the home page. */
  const homeMore = ref(0);

  // A preview is never ready, so its lists keep whatever was put into them. Outside of it a
  // missing slug is worth a warning, as no request could name its store.
  const isReady = () => {
    if (previewMode.value) return false;
    if (!storeSlug.value) console.warn("A loja não tem endereço.");
    return Boolean(storeSlug.value);
  };

  const place: Place = { storeSlug, previewMode, error, isReady };
  const { lists, holds, hold, fetchList } = useLists(place, (kind, page) =>
    itemsQuery(kind, page, { filters, search: searchQuery.value, sortBy: sortBy.value, pageSize: pageSize.value }),
  );
  const { featured, featuredLoading, fetchFeatured } = useFeatured(place);
  // In the preview the first item of the matching list stands in for the item whose page is open.
  const { current, detailLoading, fetchDetail } = useDetail(place, (kind) => lists[kind].items[0]);

  // Writable, so that code outside can put items straight into a list, as a preview needs, without
  // a request.
  const part = <K extends "items" | "loading" | "hasMore">(kind: Kind, name: K) =>
    computed({
      get: () => lists[kind][name],
      set: (value) => void ((lists[kind] as Record<string, unknown>)[name] = value),
    });
  return {
    storeSlug,
    previewMode,
    pageSize,
    searchQuery,
    sortBy,
    filters,
    error,
    products: part("product", "items"),
    productsLoading: part("product", "loading"),
    productsHasMore: part("product", "hasMore"),
    productsTotal: computed(() => lists.product.items.length),
    productsRequestId: computed(() => lists.product.turn),
    services: part("service", "items"),
    servicesLoading: part("service", "loading"),
    servicesHasMore: part("service", "hasMore"),
    servicesTotal: computed(() => lists.service.items.length),
    _featuredProducts: computed({
      get: () => featured.product.items,
      set: (items) => void (featured.product.items = items),
    }),
    _featuredServices: computed({
      get: () => featured.service.items,
      set: (items) => void (featured.service.items = items),
    }),
    featuredLoading,
    featuredProductsLimit: computed(() => featured.product.limit),
    featuredServicesLimit: computed(() => featured.service.limit),
    featuredProductsRequestId: computed(() => featured.product.turn),
    featuredServicesRequestId: computed(() => featured.service.turn),
    ...useMenus(place),
    detailLoading,
    currentProduct: computed(() => current.product),
    currentService: computed(() => current.service),
    setStoreSlug: (slug: string) => void (storeSlug.value = slug),
    // Merges into the same reactive object: filters that are not named keep their value. Like the
    // other setters it fetches nothing; the caller compares with `holds` and asks for the list
    // itself.
    setFilters: (values: Partial<Filters>) => void Object.assign(filters, values),
    setSortBy: (key: string) => void (sortBy.value = key),
    setSearchQuery: (text: string) => void (searchQuery.value = text),
    holds,
    hold,
    homeMore,
    fetchProducts: (append = false) => fetchList("product", append),
    fetchServices: (append = false) => fetchList("service", append),
    page: computed(() => Math.max(lists.product.page, lists.service.page)),
    // Replaces the items with the wanted page, where `fetchProducts(true)` would add the next one
    // below.
    turnTo: (kind: Kind, page: number) => fetchList(kind, false, page),
    fetchFeaturedProducts: (count = 6) => fetchFeatured("product", count),
    fetchFeaturedServices: (count = 4) => fetchFeatured("service", count),
    fetchProductDetail: (id: string) => fetchDetail("product", id),
    fetchServiceDetail: (id: string) => fetchDetail("service", id),
  };
});
