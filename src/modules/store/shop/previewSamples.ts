/** What the preview shows while a store is being designed: a shop that sells a little of everything. */
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type { StoreBrandJson, StoreCategoryJson, StoreItemJson } from "#schema/ecommerce/store_pb.js";
import { defaultBenefits, defaultColors, defaultFont } from "../shared/model";
import type { StoreTemplate } from "../shared/templates";

const picture = (name: string) => ({ url: `/api/public/exemplos/${name}.png` });
/**
 * The order counts: `rows` below points to a category by its place here. The counts run from 6 for
 * the first to 9 for the last, and the id serves as the slug too.
 */
export const sampleCategories: StoreCategoryJson[] = [
  ["c1", "Mercearia", "pote-mel"],
  ["c2", "Bebidas", "garrafa-vinho"],
  ["c3", "Casa", "caneca-azul"],
  ["c4", "Presentes", "cesta-palha"],
].map(([id, nome, image], index) => ({ id, nome, slug: id, imageUrl: picture(image!).url, itemsCount: 6 + index }));
export const sampleBrands: StoreBrandJson[] = [{ id: "m1", nome: "Marca da casa", itemsCount: 8 }];

/**
 * `original` above `price` makes an item reduced, as the honey at 24.9 instead of 27.5; equal
 * amounts mean no reduction. `category` is a place in `sampleCategories`, so 3 is "Presentes".
 */
const rows: [nome: string, price: number, original: number, image: string, category: number][] = [
  ["Mel silvestre 500 g", 24.9, 27.5, "pote-mel", 0],
  ["Café torrado em grãos", 39.9, 39.9, "pacote-cafe", 0],
  ["Vinho tinto 750 ml", 58, 58, "garrafa-vinho", 1],
  ["Queijo meia cura", 46.9, 52.9, "queijo-creme", 0],
  ["Caneca esmaltada", 34.9, 34.9, "caneca-azul", 2],
  ["Avental de algodão", 79.9, 79.9, "avental-terra", 2],
  ["Tábua para queijos", 89.9, 99.9, "tabua-madeira", 2],
  ["Cesta de café da manhã", 149.9, 149.9, "cesta-palha", 3],
];
/**
 * Ids follow the order of the rows, p1 to p8. The even places, p1, p3, p5 and p7, are featured,
 * and p6 alone is new. A row with a category beyond the list would throw as soon as the module
 * loads.
 */
export const sampleProducts: StoreItemJson[] = rows.map(
  ([nome, valorUnitario, valorUnitarioOriginal, image, category], index) => ({
    id: `p${index + 1}`,
    nome,
    itemType: "product",
    valorUnitario,
    valorUnitarioOriginal,
    estoque: 20,
    available: true,
    categoriaId: sampleCategories[category]!.id,
    primaryMedia: picture(image),
    ecommerce: { featured: index % 2 === 0 },
    isNew: index === 5,
  }),
);
/**
 * The pairs mix text and numbers, so TypeScript sees each member as either one; `String` and
 * `Number` below settle the type without changing the value.
 */
export const sampleServices: StoreItemJson[] = [
  ["Entrega expressa", 25],
  ["Embalagem para presente", 9.9],
  ["Consultoria", 120],
].map(([nome, valorUnitario], index) => ({
  id: `s${index + 1}`,
  nome: String(nome),
  itemType: "service",
  valorUnitario: Number(valorUnitario),
  valorUnitarioOriginal: Number(valorUnitario),
  available: true,
  estoque: 100,
  primaryMedia: picture("servico-lilas"),
  ecommerce: { featured: index === 0 },
}));

/** A whole record for a look that nobody has saved yet. */
export function buildPreviewConfig(
  template: Pick<StoreTemplate, "config">,
  overrides: EcommerceJson = {},
): EcommerceJson {
  // The copy keeps changes to the preview out of the template, which others may share.
  // `structuredClone` throws on functions and proxies, so the template's config must be plain
  // data, not a Vue reactive object.
  const { theme, layout, banners, heroConfig, footerConfig, sections, usePageBuilder } = structuredClone(
    template.config,
  );
  // Later members win: the template's look and the fixed defaults come first, then `overrides`.
  // `storeInfo` is merged on its own after that, so an override with just a `storeName` keeps the
  // sample icon and description. A `usePageBuilder` of false in the template survives, since `??`
  // replaces null and undefined alone.
  return {
    id: "_preview",
    enabled: true,
    storeSlug: "_preview",
    theme: theme ?? { colors: { ...defaultColors }, typography: { fontFamily: defaultFont } },
    layout: layout || "LAYOUT_DEFAULT",
    itemDisplayMode: "ITEM_DISPLAY_MODE_PRODUCT_AND_SERVICE",
    showPrices: true,
    showProductsCount: false,
    showProductsWithoutStock: false,
    allowOutOfStockOrders: false,
    buttonAddCartLabel: "Adicionar ao Carrinho",
    banners: banners ?? [],
    heroConfig: heroConfig ?? {},
    footerConfig: footerConfig ?? {},
    sections: sections ?? [],
    usePageBuilder: usePageBuilder ?? true,
    showReviewsSection: false,
    showBenefitsBar: true,
    benefitItems: defaultBenefits(),
    enableNewsletter: true,
    catalogFilter: { mode: "CATALOG_FILTER_MODE_ALL" },
    catalogDisplayConfig: {
      layoutMode: "CATALOG_LAYOUT_MODE_FULL_STORE",
      showFilters: true,
      searchPosition: "CATALOG_SEARCH_POSITION_HEADER",
    },
    ...overrides,
    storeInfo: {
      storeName: "Minha loja",
      itemLabelPlural: "Produtos",
      itemIcon: "store-2-line",
      description: "Tudo o que você procura, em poucos toques.",
      ...overrides.storeInfo,
    },
  };
}
