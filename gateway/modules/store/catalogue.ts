/** The products of a store and their prices. The server decides both; the browser only names items. */
import { CategoriaSchema, type CategoriaJson } from "#schema/categoria/categoria_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { EcommerceSchema, type EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type {
  ItemsRequestJson,
  StoreBrandJson,
  StoreCategoryJson,
  StoreItemJson,
  StoreVariationJson,
} from "#schema/ecommerce/store_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { ProdutoSchema, type ProdutoJson, type ProdutoMediaJson } from "#schema/produto/produto_pb.js";
import { ReviewSchema } from "#schema/review/review_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema, type TabelaPrecoJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { fromCents, round, toCents } from "../../../src/core/money/money.ts";
import { precoDeVenda, resolvePreco } from "../../../src/modules/products/shared/prices.ts";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import { followRecords } from "../../core/records.ts";
import type { Store } from "../../core/store.ts";
import { withDiscounts } from "../orders/shared/discounts.ts";
import { parentOf, tablesOf } from "../products/shared/prices.ts";
import { categoryPaths } from "../products/shared/categoryPaths.ts";
import { stockOf } from "../stock/shared/sellable.ts";

/** Limit of the stock shown to visitors. */
const MOST_STOCK = 100;
const MOST_LISTED_MEDIA = 8;
const NEW_DAYS = 30;
const DAY = 86_400_000;
/** Lifetime of the cached catalogue; single items are always read fresh. */
const FRESH_FOR = 60_000;

export interface Price {
  price: number;
  /** Price without the offer. */
  original: number;
}

/**
 * An offer counts only above zero and below the original price. With an original of 50, an offer
 * of 40 gives 40, while 0, 60 or a missing offer leaves 50.
 */
const offered = (original: number, promotional: unknown): Price => {
  const offer = Number(promotional ?? 0);
  return { original, price: offer > 0 && offer < original ? offer : original };
};

/**
 * Code that prices many items reads these tables once and passes them on, instead of reading them
 * again for each item.
 */
export const storeTables = (context: Context): TabelaPrecoJson[] => tablesOf(context, { canal: "CANAL_LOJA_VIRTUAL" });

/** Price by the channel's table, else the product's own, or the offer if it is lower. A variation has its parent's offer. */
export function priceOfProduct(
  context: Context,
  tables: readonly TabelaPrecoJson[],
  product: ProdutoJson,
  parent = parentOf(context, product),
): Price {
  // With `||`, a table price of 0 counts as none, and the product's own price is used.
  const original = resolvePreco(tables, product, parent).preco || precoDeVenda(product, "", parent);
  // An offer of 0 on a variation falls through to its parent's. It is still compared with the
  // variation's own price, so a parent's offer of 40 does nothing for a size that costs 35.
  return offered(original, product.ecommerce?.promotionalPrice || parent?.ecommerce?.promotionalPrice);
}

/**
 * Price tables play no part for services: the service's own value is the original price.
 */
export const priceOfService = ({ valorUnitario, ecommerce }: ServicoJson): Price =>
  offered(Number(valorUnitario ?? 0), ecommerce?.promotionalPrice);

/** Whether the item can be ordered without stock. */
const sellsWithout = ({ allowOutOfStockOrders }: EcommerceJson) => Boolean(allowOutOfStockOrders);

/**
 * Two settings have to agree. Each can only exclude a type by naming the opposite one, so an unset
 * or unknown value shows both products and services.
 */
export const shows = ({ itemDisplayMode = "", catalogFilter }: EcommerceJson, type: "product" | "service"): boolean => {
  const types = catalogFilter?.itemTypes ?? "";
  const isWanted =
    type === "product"
      ? itemDisplayMode !== "ITEM_DISPLAY_MODE_SERVICE"
      : itemDisplayMode !== "ITEM_DISPLAY_MODE_PRODUCT";
  return (
    isWanted &&
    !(type === "product" ? types === "CATALOG_ITEM_TYPES_SERVICES" : types === "CATALOG_ITEM_TYPES_PRODUCTS")
  );
};

/**
 * The short form of an item that is cached for filtering and sorting. What visitors finally see is
 * read from the record again by readItem, so a field added here doesn't reach them by itself.
 */
interface Entry {
  id: string;
  type: "product" | "service";
  nome: string;
  /** Search text. */
  words: string;
  /** Ids of the category and its parents. */
  categories: string[];
  brandId: string;
  brand: string;
  featured: boolean;
  price: number;
  original: number;
  /**
   * Services carry MOST_STOCK here, so that they pass the same stock filters as products.
   */
  stock: number;
  order: number;
  createdAt: string;
}

interface Rating {
  average: number;
  count: number;
}

interface Catalogue {
  at: number;
  entries: Entry[];
  ratings: Map<string, Rating>;
  categories: StoreCategoryJson[];
  brands: StoreBrandJson[];
}

/**
 * Outer key is the store object, inner key the id of the ecommerce record, as each shop has its
 * own filter. The weak map lets the cache go together with its store.
 */
const catalogues = new WeakMap<Store, Map<string, Catalogue>>();
/**
 * Types whose changes empty the cache. A change of any other type doesn't, so its effect on lists
 * may wait until FRESH_FOR has passed. A new source of data for Entry belongs here if its changes
 * must show at once.
 */
const kinds = new Set<string>(
  [
    ProdutoSchema,
    ServicoSchema,
    CategoriaSchema,
    TabelaPrecoSchema,
    EcommerceSchema,
    DescontoSchema,
    ReviewSchema,
    FabricanteSchema,
  ].map(({ typeName }) => typeName),
);
followRecords((store, { typeName }) => {
  // Clear the cache of all companies, since a group may share products.
  if (kinds.has(typeName)) catalogues.delete(store);
});

/** Whether the store's own filter includes the item. */
function isOffered({ catalogFilter: filter = {} }: EcommerceJson, entry: Entry): boolean {
  const { mode, productIds = [], serviceIds = [], categoryIds = [], brandIds = [], searchQuery = "" } = filter;
  // Hand-picked items go by their ids alone; the remaining criteria of the filter are ignored in
  // this mode.
  if (mode === "CATALOG_FILTER_MODE_SELECTED")
    return (entry.type === "product" ? productIds : serviceIds).includes(entry.id);
  // An unset or unknown mode offers everything.
  if (mode !== "CATALOG_FILTER_MODE_FILTERED") return true;
  // Zero means no limit: a priceMin of 10 with a priceMax of 0 lets through everything from 10
  // upwards.
  const [from, to] = [Number(filter.priceMin ?? 0), Number(filter.priceMax ?? 0)];
  // All criteria must hold, and an empty one lets everything pass. Within a list of ids one match
  // is enough, while all words of the search text must occur.
  return (
    (!categoryIds.length || entry.categories.some((id) => categoryIds.includes(id))) &&
    (!brandIds.length || brandIds.includes(entry.brandId)) &&
    (!searchQuery.trim() ||
      fold(searchQuery)
        .split(/\s+/)
        .every((word) => entry.words.includes(word))) &&
    (!filter.onlyFeatured || entry.featured) &&
    (!filter.onlyPromotion || entry.price < entry.original) &&
    (!filter.onlyInStock || entry.stock > 0) &&
    (!from || entry.price >= from) &&
    (!to || entry.price <= to)
  );
}

/** Price shown to visitors: with current discounts, and the lowest of several variations. */
function priceShown(
  context: Context,
  tables: readonly TabelaPrecoJson[],
  product: ProdutoJson,
  withRule: typeof withRules,
): Price {
  // Variations that are switched off, deleted or inactive return an empty list, which flatMap
  // drops. If none is left, the product is priced by itself below.
  const variations = Object.values(product.variations ?? {}).flatMap(({ id, active }) => {
    const own = active === false || !id ? undefined : context.records(ProdutoSchema).find(id);
    return own && own.situacao !== "INATIVO" ? priceOfProduct(context, tables, own, product) : [];
  });
  // Discounts are applied before comparing, so the lowest final price wins, together with the
  // original price of that same variation. The rules get the parent's id, also for variations.
  // Passing undefined as the parent makes priceOfProduct look it up by its default.
  return (variations.length ? variations : [priceOfProduct(context, tables, product, undefined)])
    .map((price) => withRule(context, price, { produtoId: product.id }))
    .reduce((low, one) => (one.price < low.price ? one : low));
}

type CategoryPath = ReturnType<typeof categoryPaths>;

function productEntry(context: Context, product: ProdutoJson, price: Price, pathOf: CategoryPath): Entry {
  const { id = "", nome = "", codigoProduto, codigoBarra, categoriaId, categoriaNome, ecommerce = {} } = product;
  const { fabricanteId = "", fabricanteNome = "" } = product;
  // Fields without a value become empty text when joined, so they need no check. Searches look for
  // parts of words in the folded result.
  const words = [nome, codigoProduto, codigoBarra, categoriaNome, fabricanteNome, ...(ecommerce.keywords ?? [])];
  return {
    id,
    type: "product",
    nome,
    words: fold(words.join(" ")),
    categories: pathOf(categoriaId),
    brandId: fabricanteId,
    brand: fabricanteNome,
    featured: Boolean(ecommerce.featured),
    ...price,
    stock: stockOf(context, product),
    order: Number(ecommerce.displayOrder ?? 0),
    createdAt: product.fields?.createdAt ?? "",
  };
}

/**
 * The empty brand id means that a filter by brand leaves services out, and that brandsOf doesn't
 * count them.
 */
function serviceEntry(service: ServicoJson, price: Price, pathOf: CategoryPath): Entry {
  const { id = "", nome = "", codigo, categoriaId, categoriaNome, ecommerce = {}, createdAt = "" } = service;
  return {
    id,
    type: "service",
    nome,
    words: fold([nome, codigo, categoriaNome].join(" ")),
    categories: pathOf(categoriaId),
    brandId: "",
    brand: "",
    featured: Boolean(ecommerce.featured),
    ...price,
    stock: MOST_STOCK,
    order: Number(ecommerce.displayOrder ?? 0),
    createdAt,
  };
}

/** All products sold online, with current prices. */
function* onlineItems(context: Context, record: EcommerceJson, pathOf: CategoryPath): Generator<Entry> {
  const online = {
    match: { situacao: "ATIVO" },
    conditions: [{ fieldName: "ecommerce.availableOnline", value: "true" }],
  };
  // Read once for the whole run and used for every product.
  const tables = storeTables(context);
  // Check once whether there are any discount rules, since thousands of products are priced here.
  const withRule: typeof withRules = context.records(DescontoSchema).exists({})
    ? withRules
    : (_context, price) => price;
  if (shows(record, "product")) {
    for (const product of context.records(ProdutoSchema).iterate(online)) {
      // Sizes and colours don't get entries of their own: priceShown and variationsOf reach them
      // through their parent.
      if (product.variation?.isVariationChild || product.insumo) continue;
      yield productEntry(context, product, priceShown(context, tables, product, withRule), pathOf);
    }
  }
  if (shows(record, "service")) {
    for (const service of context.records(ServicoSchema).iterate(online))
      yield serviceEntry(service, withRule(context, priceOfService(service), { servicoId: service.id }), pathOf);
  }
}

/**
 * The average is the sum of the approved ratings divided by their count. Items without any have no
 * entry, and readers take 0 for them. The map is looked up with the folded id, so its keys must be
 * in that form.
 */
function ratingsOf(context: Context): Map<string, Rating> {
  const groups = context
    .records(ReviewSchema)
    .groupBy("rating", ["targetId"], { match: { status: "REVIEW_STATUS_APPROVED" } });
  return new Map(groups.map(({ values: [id = ""], sum, count }) => [id, { average: round(sum / count), count }]));
}

/**
 * The entries have to be complete first, because the categories and brands are counted from them.
 * That way a visitor isn't offered a category or brand without items.
 */
function build(context: Context, record: EcommerceJson): Catalogue {
  const categories = context.records(CategoriaSchema).list();
  // Sold-out items stay listed if the shop wants to show them, or if it takes orders without stock
  // anyway.
  const showsSoldOut = record.showProductsWithoutStock || sellsWithout(record);
  const entries: Entry[] = [];
  for (const entry of onlineItems(context, record, categoryPaths(categories)))
    if ((showsSoldOut || entry.stock > 0) && isOffered(record, entry)) entries.push(entry);
  return {
    at: Date.now(),
    entries,
    ratings: ratingsOf(context),
    categories: shownCategories(record, categories, entries),
    brands: brandsOf(entries),
  };
}

function shownCategories(
  { catalogDisplayConfig }: EcommerceJson,
  categories: readonly CategoriaJson[],
  entries: readonly Entry[],
): StoreCategoryJson[] {
  const counts = new Map<string, number>();
  // An entry counts for its category and for the parents of that category, so a parent's number
  // includes the items of its subcategories.
  for (const entry of entries) for (const id of entry.categories) counts.set(id, (counts.get(id) ?? 0) + 1);
  const key = ({ code = "", nome = "" }: CategoriaJson) =>
    catalogDisplayConfig?.categorySortMode === "CATEGORY_SORT_MODE_CODE" ? code : nome;
  // A category needs both the permission to be shown and at least one item. A child may thus be
  // listed while its parent is not, though its parentId still names it. Numeric comparison puts
  // code 2 before code 10.
  return categories
    .filter(({ id, ecommerceAvailable }) => ecommerceAvailable && counts.get(id!))
    .toSorted((a, b) => key(a).localeCompare(key(b), "pt-BR", { numeric: true }))
    .map(({ id, nome, slug, imageUrl, parentId }) => ({
      id,
      nome,
      slug,
      imageUrl,
      parentId,
      itemsCount: counts.get(id!),
    }));
}

/**
 * Counts items by brand id. If products carry different names for the same id, the last one read
 * gives the name.
 */
function brandsOf(entries: readonly Entry[]): StoreBrandJson[] {
  const brands = new Map<string, StoreBrandJson>();
  for (const { brandId, brand } of entries) {
    if (brandId)
      brands.set(brandId, { id: brandId, nome: brand, itemsCount: (brands.get(brandId)?.itemsCount ?? 0) + 1 });
  }
  return [...brands.values()].toSorted((a, b) => a.nome!.localeCompare(b.nome!, "pt-BR"));
}

/**
 * Returns the cached catalogue while it is younger than a minute and builds it otherwise. Callers
 * share the same object, so they must not change it; findItems sorts a copy for this reason.
 */
export function catalogueOf(context: Context, record: EcommerceJson): Catalogue {
  const own = catalogues.get(context.store) ?? new Map<string, Catalogue>();
  catalogues.set(context.store, own);
  const kept = own.get(record.id!);
  if (kept && Date.now() - kept.at < FRESH_FOR) return kept;
  const made = build(context, record);
  own.set(record.id!, made);
  return made;
}

const sorts: Record<string, (a: Entry, b: Entry) => number> = {
  // Each `||` moves on to the next criterion on a tie: featured items first, then the lower
  // display order, then those in stock, then the name.
  relevance: (a, b) =>
    Number(b.featured) - Number(a.featured) ||
    a.order - b.order ||
    Number(b.stock > 0) - Number(a.stock > 0) ||
    a.nome.localeCompare(b.nome, "pt-BR"),
  price_asc: (a, b) => a.price - b.price,
  price_desc: (a, b) => b.price - a.price,
  // Dates are compared as text. Items without a date have an empty one and come last.
  newest: (a, b) => b.createdAt.localeCompare(a.createdAt),
  name: (a, b) => a.nome.localeCompare(b.nome, "pt-BR"),
};
const USUAL_PAGE = 24;

export function findItems(
  context: Context,
  record: EcommerceJson,
  type: Entry["type"],
  request: ItemsRequestJson,
): { items: StoreItemJson[]; hasMore: boolean } {
  const {
    categoryIds = [],
    categoryId,
    brandId,
    minPrice = 0,
    maxPrice = 0,
    inStock,
    featured,
    onSale,
    minRating = 0,
    orderBy = "",
  } = request;
  // Filtering works on the cached entries, and only the items of the requested page are read in
  // full. A price that just changed may therefore differ from the one filtered by.
  const { entries, ratings } = catalogueOf(context, record);
  // Empty ids are dropped, so that a size of zero means that no category was asked for.
  const wanted = new Set([...categoryIds, categoryId].filter(Boolean));
  const words = fold(request.search ?? "")
    .split(/\s+/)
    .filter(Boolean);
  // Numbers of 0 and missing options switch their condition off. Items without ratings count as 0
  // and fail any minimum rating.
  const found = entries.filter(
    (entry) =>
      entry.type === type &&
      (!wanted.size || entry.categories.some((id) => wanted.has(id))) &&
      (!brandId || entry.brandId === brandId) &&
      words.every((word) => entry.words.includes(word)) &&
      (!minPrice || entry.price >= Number(minPrice)) &&
      (!maxPrice || entry.price <= Number(maxPrice)) &&
      (!inStock || entry.stock > 0) &&
      (!featured || entry.featured) &&
      (!onSale || entry.price < entry.original) &&
      (!minRating || (ratings.get(fold(entry.id))?.average ?? 0) >= Number(minRating)),
  );
  // A missing, zero or unreadable limit gives 24, and more than 100 gives 100.
  const limit = Math.min(Number(request.limit) || USUAL_PAGE, 100);
  // Pages count from 1, and page 0 or an unreadable one is taken as the first. Page 3 with a limit
  // of 24 starts at (3 - 1) × 24 = 48, and there is more if over 72 items were found.
  const start = (Math.max(1, Number(request.page) || 1) - 1) * limit;
  const page = found.toSorted(sorts[orderBy] ?? sorts.relevance).slice(start, start + limit);
  const tables = storeTables(context);
  // An item that can't be read any more is left out, so a page may be shorter than the limit.
  // hasMore goes by the filtered entries and isn't affected.
  return {
    items: page.flatMap(({ id }) => readItem(context, record, type, id, { tables, isListed: true }) ?? []),
    hasMore: found.length > start + limit,
  };
}

/** Discount for any visitor who buys one piece. */
function withRules(
  context: Context,
  { price, original }: Price,
  line: { produtoId?: string; servicoId?: string },
): Price {
  // Without a price there is nothing to discount.
  if (!price) return { price, original };
  const piece = { id: "1", quantidade: 1, valorUnitario: price, ...line };
  // A made-up cart with one piece goes through the same withDiscounts as real carts, so that the
  // shown price follows the same rules as the cart. There is no earlier version of it, hence
  // undefined.
  const sale = withDiscounts(
    context,
    { id: "oferta", tipo: "cart", ...(line.servicoId ? { servicos: [piece] } : { produtos: [piece] }) },
    undefined,
  );
  // Subtracting in cents avoids rounding errors of decimal fractions: 100.00 with a discount of
  // 10.00 is 10000 - 1000 = 9000 cents, so 90.00. The original price stays, which lets the shop
  // show both.
  const discount = toCents((sale.produtos ?? sale.servicos)?.[0].descontoValor);
  return { original, price: discount ? fromCents(toCents(price) - discount) : price };
}

/**
 * A missing or unreadable date parses to NaN, which is greater than nothing, so the item isn't
 * new.
 */
const isNew = (createdAt = "") => Date.parse(createdAt) > Date.now() - NEW_DAYS * DAY;

interface Reading {
  tables?: readonly TabelaPrecoJson[];
  /** For lists, which leave out long texts. */
  isListed?: boolean;
}

/** A product as visitors see it; nothing if the store does not offer it. */
export function readItem(
  context: Context,
  record: EcommerceJson,
  type: Entry["type"],
  id: string,
  { tables = storeTables(context), isListed = false }: Reading = {},
): StoreItemJson | undefined {
  // The cached catalogue decides whether the item is offered, and supplies its rating. Prices,
  // stock and texts come from the current record. The cart relies on the undefined result to
  // remove or refuse items.
  const { entries, ratings } = catalogueOf(context, record);
  if (!entries.some((entry) => entry.id === id && entry.type === type)) return undefined;
  const rating = ratings.get(fold(id));
  const rated = { averageRating: rating?.average ?? 0, totalReviews: rating?.count ?? 0 };
  return type === "product"
    ? readProduct(context, record, id, tables, isListed, rated)
    : readService(context, id, isListed, rated);
}

/** Texts for the product's page; lists leave out the long ones. */
function textsOf({ descricao, ecommerce = {} }: ProdutoJson, isListed: boolean): StoreItemJson["ecommerce"] {
  const { slug, featured, shortDescription, metaTitle, metaDescription, videoUrl, highlights } = ecommerce;
  if (isListed) return { slug, featured, shortDescription };
  // This text is edited in the product's own form.
  const fullDescription = descricao || ecommerce.fullDescription;
  return { slug, featured, shortDescription, fullDescription, metaTitle, metaDescription, videoUrl, highlights };
}

/**
 * Puts together the product's page or its entry in a list. A product with variations takes price
 * and availability from them; its own values serve when there are none.
 */
function readProduct(
  context: Context,
  record: EcommerceJson,
  id: string,
  tables: readonly TabelaPrecoJson[],
  isListed: boolean,
  rated: Partial<StoreItemJson>,
): StoreItemJson | undefined {
  const product = context.records(ProdutoSchema).find(id);
  if (!product) return undefined;
  const { nome, codigoProduto: codigo, un, categoriaId, categoriaNome, fabricanteId, fabricanteNome } = product;
  const { ecommerce = {}, fields } = product;
  // The explicit undefined triggers the default of priceOfProduct, which looks up the parent.
  const { price, original } = withRules(context, priceOfProduct(context, tables, product, undefined), {
    produtoId: id,
  });
  const variations = variationsOf(context, record, product, tables);
  // The cheapest variation supplies both prices, so that the offer and the original belong
  // together. Without variations this is undefined, and the product's own prices apply below.
  const [lowest] = variations.toSorted((a, b) => Number(a.valorUnitario) - Number(b.valorUnitario));
  const estoque = Math.min(MOST_STOCK, stockOf(context, product));
  // The first list with pictures wins: those chosen for the shop, else those of the product. An
  // empty shop list doesn't hide the latter.
  const media = [ecommerce.media, product.media].find((list) => list?.length) ?? [];
  // One available variation makes the product available. A list gets just the first variation, so
  // anything that has to find a chosen one, like withUnchecked in the cart, must read the item
  // without isListed.
  return {
    id,
    nome,
    codigo,
    itemType: "product",
    un,
    categoriaId,
    categoriaNome,
    fabricanteId,
    fabricanteNome,
    ...rated,
    valorUnitario: lowest?.valorUnitario ?? price,
    valorUnitarioOriginal: lowest?.valorUnitarioOriginal ?? original,
    estoque,
    available: variations.length
      ? variations.some(({ available }) => available)
      : price > 0 && (estoque > 0 || sellsWithout(record)),
    primaryMedia: ecommerce.primaryMedia ?? product.primaryMedia,
    media: isListed ? listedMedia(media) : media,
    ecommerce: textsOf(product, isListed),
    variations: isListed && variations.length ? variations.slice(0, 1) : variations,
    isNew: isNew(fields?.createdAt),
  };
}

/** Include pictures in lists, so that the product's page shows them at once. */
const listedMedia = (media: readonly ProdutoMediaJson[]): ProdutoMediaJson[] =>
  media.length > 1
    ? media
        .slice(0, MOST_LISTED_MEDIA)
        .map(({ url, mediaType, attributeValue }) => ({ url, mediaType, attributeValue }))
    : [];

/**
 * Takes the value of the first attribute whose folded name matches, or empty text. With `{ cor:
 * "azul" }`, the pattern for colours gives "azul" and the one for sizes gives "".
 */
const attribute = (attributes: Record<string, string>, name: RegExp) =>
  Object.entries(attributes).find(([key]) => name.test(fold(key)))?.[1] ?? "";

function variationsOf(
  context: Context,
  record: EcommerceJson,
  parent: ProdutoJson,
  tables: readonly TabelaPrecoJson[],
): StoreVariationJson[] {
  // Uses the same conditions as priceShown for leaving variations out; if they differed, lists
  // would be sorted by prices that the product's page doesn't show.
  return Object.values(parent.variations ?? {}).flatMap(({ id, active, attributes = {}, displayName }) => {
    const product = active === false || !id ? undefined : context.records(ProdutoSchema).find(id);
    if (!product || product.situacao === "INATIVO") return [];
    // The price is the variation's own, with the parent for what it lacks. Discount rules get the
    // parent's id, so a rule for the product covers all its sizes and colours.
    const { price, original } = withRules(context, priceOfProduct(context, tables, product, parent), {
      produtoId: parent.id,
    });
    // Visitors see at most MOST_STOCK, however many there are.
    const estoque = Math.min(MOST_STOCK, stockOf(context, product));
    return {
      productId: id,
      displayName: displayName || Object.values(attributes).join(" · "),
      attributes,
      color: attribute(attributes, /^cor/),
      size: attribute(attributes, /^tam/),
      valorUnitario: price,
      valorUnitarioOriginal: original,
      estoque,
      available: price > 0 && (estoque > 0 || sellsWithout(record)),
    };
  });
}

/**
 * Services have no stock, so a price above zero is all that makes one available. One without a
 * price can still be read, but withUnchecked refuses to put it into a cart.
 */
function readService(
  context: Context,
  id: string,
  isListed: boolean,
  rated: Partial<StoreItemJson>,
): StoreItemJson | undefined {
  const service = context.records(ServicoSchema).find(id);
  if (!service) return undefined;
  const { nome, codigo, un, categoriaId, categoriaNome, ecommerce = {}, createdAt } = service;
  const { price, original } = withRules(context, priceOfService(service), { servicoId: id });
  const {
    slug,
    featured,
    shortDescription,
    fullDescription,
    metaTitle,
    metaDescription,
    videoUrl,
    media = [],
    primaryMedia,
  } = ecommerce;
  return {
    id,
    nome,
    codigo,
    itemType: "service",
    un,
    categoriaId,
    categoriaNome,
    ...rated,
    valorUnitario: price,
    valorUnitarioOriginal: original,
    estoque: MOST_STOCK,
    available: price > 0,
    primaryMedia,
    media: isListed ? listedMedia(media) : media,
    ecommerce: {
      slug,
      featured,
      shortDescription,
      ...(!isListed && { fullDescription, metaTitle, metaDescription, videoUrl }),
    },
    isNew: isNew(createdAt),
  };
}
