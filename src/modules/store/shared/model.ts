/** What a store starts with. Client and gateway read the same defaults. */
import type {
  CatalogDisplayConfigJson,
  CatalogFilterJson,
  DeliveryJson,
  EcommerceJson,
  LocalizationJson,
  ScheduleJson,
  ThemeColorsJson,
} from "#schema/ecommerce/ecommerce_pb.js";
import { WEEKDAYS } from "../../../core/format/calendar.ts";
import { normalizeSlug } from "./slug.ts";

/**
 * One shared object, so take a copy before changing a colour: newStore and the templates' theme()
 * both spread it into a new one.
 */
export const defaultColors = {
  primary: "#3B82F6",
  secondary: "#10B981",
  accent: "#F59E0B",
  background: "#FFFFFF",
  surface: "#FFFFFF",
  text: "#1F2937",
  promotion: "#EF4444",
  featured: "#F59E0B",
  newItem: "#6366F1",
} satisfies ThemeColorsJson;
/**
 * Used by newStore and by each template theme that names no font of its own.
 */
export const defaultFont = "Inter, sans-serif";

/**
 * A function, so that each caller gets its own arrays; a shared constant would let one store's
 * categoryIds leak into another's. Its keys also serve normalizeCatalogFilter as the list of what
 * a filter must have.
 */
export const defaultCatalogFilter = (): CatalogFilterJson => ({
  mode: "CATALOG_FILTER_MODE_ALL",
  itemTypes: "CATALOG_ITEM_TYPES_BOTH",
  categoryIds: [],
  brandIds: [],
  productIds: [],
  serviceIds: [],
  searchQuery: "",
  onlyFeatured: false,
  onlyPromotion: false,
  onlyInStock: false,
  priceMin: 0,
  priceMax: 0,
});

/** Completes a filter in place. */
export function normalizeCatalogFilter(filter?: CatalogFilterJson): CatalogFilterJson | undefined {
  // A missing filter stays missing; no default is invented for it.
  if (!filter) return filter;
  const own = filter as Record<string, unknown>;
  // Only null and undefined are replaced, so a chosen false, 0, "" or empty list survives. For
  // example { onlyFeatured: true, priceMax: null } keeps onlyFeatured and gets priceMax 0 along
  // with the other defaults.
  for (const [name, value] of Object.entries(defaultCatalogFilter())) own[name] ??= value;
  return filter;
}

/**
 * Strings use `||`, so an empty enum name also falls back, while showFilters uses `??`, because
 * false is a real choice there. { layoutMode: "", showFilters: false } gives the full-store layout
 * with the filters still hidden. Properties not listed here are dropped from the result.
 */
export const displayConfigOf = (config: CatalogDisplayConfigJson = {}): Required<CatalogDisplayConfigJson> => ({
  layoutMode: config.layoutMode || "CATALOG_LAYOUT_MODE_FULL_STORE",
  showFilters: config.showFilters ?? true,
  searchPosition: config.searchPosition || "CATALOG_SEARCH_POSITION_HEADER",
  loadMode: config.loadMode || "CATALOG_LOAD_MODE_PAGINATION",
  categorySortMode: config.categorySortMode || "CATEGORY_SORT_MODE_NAME",
  noPhotoProductIcon: config.noPhotoProductIcon || "",
  noPhotoServiceIcon: config.noPhotoServiceIcon || "",
});

/**
 * Returns a new object at each call, so that no two stores share the `servicos` array.
 */
export const emptyCorreios = (): NonNullable<DeliveryJson["correios"]> => ({
  enabled: false,
  cepOrigem: "",
  servicos: [],
  usuario: "",
  senha: "",
  codigoEmpresa: "",
});

/** Shops open from Monday to Friday, and on Saturday until one. */
export const usualSchedule = (): ScheduleJson => ({
  useSchedule: false,
  timezone: "America/Sao_Paulo",
  days: WEEKDAYS.map((_name, dayOfWeek) => ({
    dayOfWeek,
    isOpen: dayOfWeek > 0,
    timeSlots: dayOfWeek ? [{ openTime: "08:00", closeTime: dayOfWeek === 6 ? "13:00" : "18:00" }] : [],
  })),
});

/**
 * Lets the code below read names outside the schema type, such as base_currency.
 */
type Settings = LocalizationJson & Record<string, unknown>;
/**
 * The first value that is neither undefined nor null. False, 0 and "" count as found, so a notice
 * switched off is not passed over. The type T is claimed by the caller and not checked.
 */
const known = <T>(...values: unknown[]): T | undefined =>
  values.find((value) => value !== undefined && value !== null) as T | undefined;

/** The currency settings in one form, however they were written. */
export function localizationOf(record: LocalizationJson | undefined): LocalizationJson {
  // Without a record each setting below falls to its default; newStore relies on this.
  const own = (record ?? {}) as Settings;
  // Anything that is not a list counts as no rates at all.
  const rates = (Array.isArray(own.rates) ? own.rates : []) as Record<string, unknown>[];
  // Empty values are caught first because Number("") and Number(null) are both 0, which would turn
  // a blank rate into a rate of zero. "5.2" gives 5.2, while "abc" gives undefined.
  const rateOf = (value: unknown) =>
    value === "" || value === null || value === undefined || !Number.isFinite(Number(value))
      ? undefined
      : Number(value);
  // Builds a new object, with the camelCase name winning where both spellings are present. The
  // notice is shown unless it was explicitly set to false, and an empty base currency becomes the
  // Brazilian real.
  return {
    languages: own.languages ?? ["pt-BR"],
    baseCurrency: known<string>(own.baseCurrency, own.base_currency) || "CURRENCY_CODE_BRL",
    rates: rates.map((rate) => ({
      currency: String(rate.currency ?? ""),
      rateToBase: rateOf(known(rate.rateToBase, rate.rate_to_base)),
      updatedAt: known<string>(rate.updatedAt, rate.updated_at),
      updatedBy: known<string>(rate.updatedBy, rate.updated_by) ?? "",
    })),
    showConversionNotice: known(own.showConversionNotice, own.show_conversion_notice) !== false,
    conversionNoticeText: known<string>(own.conversionNoticeText, own.conversion_notice_text) ?? "",
    localeCurrencyDefaults:
      known<LocalizationJson["localeCurrencyDefaults"]>(own.localeCurrencyDefaults, own.locale_currency_defaults) ?? [],
  };
}

/**
 * A fresh list for each store, since its entries may be edited afterwards.
 */
export const defaultBenefits = () => [
  { icon: "ri-truck-line", titulo: "Entrega rápida", descricao: "Para todo o Brasil" },
  { icon: "ri-secure-payment-line", titulo: "Pagamento seguro", descricao: "PIX, boleto e cartão" },
  { icon: "ri-customer-service-2-line", titulo: "Suporte", descricao: "Atendimento humanizado" },
];

/**
 * Each call builds new nested objects and lists, so two new stores share none of them.
 * itemLabelPlural, itemIcon, itemDisplayMode, deliveryType and paymentMode are left empty, which
 * is what lets applyStoreTemplate fill them later.
 */
export const newStore = (): EcommerceJson => ({
  id: "",
  enabled: true,
  isDefault: false,
  storeSlug: "",
  domainId: "",
  storeInfo: {
    storeName: "",
    itemLabelPlural: "",
    itemIcon: "",
    description: "",
    logoUrl: "",
    email: "",
    phone: "",
    whatsapp: "",
    instagram: "",
    facebook: "",
    youtube: "",
  },
  theme: { colors: { ...defaultColors }, typography: { fontFamily: defaultFont, headingFont: "" } },
  layout: "LAYOUT_DEFAULT",
  itemDisplayMode: "",
  showPrices: true,
  showProductsCount: false,
  showProductsWithoutStock: true,
  allowOutOfStockOrders: false,
  buttonAddCartLabel: "Adicionar ao carrinho",
  banners: [],
  heroConfig: { template: "HERO_TEMPLATE_MINIMAL" },
  footerConfig: { template: "FOOTER_TEMPLATE_TWO_COLUMN", links: [] },
  sections: [],
  usePageBuilder: true,
  showReviewsSection: true,
  showBenefitsBar: true,
  benefitItems: defaultBenefits(),
  enableNewsletter: true,
  catalogFilter: defaultCatalogFilter(),
  catalogDisplayConfig: displayConfigOf(),
  checkout: { allowGuestCheckout: true, minimumOrder: 0 },
  delivery: { deliveryType: "", correios: emptyCorreios(), zones: [], pickupInstructions: "" },
  paymentMode: "",
  schedule: usualSchedule(),
  localization: localizationOf(undefined),
  googleAnalyticsId: "",
  facebookPixelId: "",
  enableChat: false,
  chatProvider: "",
  chatEmbedCode: "",
  metaTitle: "",
  metaDescription: "",
  storeFavicon: "",
  enableCoupons: true,
});

/** A record in the form in which it is saved; the one that is held stays as it is. */
export function sanitizedStore(record: EcommerceJson): EcommerceJson {
  // A deep copy, so that nested changes cannot reach the held record. structuredClone throws on
  // functions and on Proxy objects, so a reactive record must be unwrapped before it comes here.
  const copy = structuredClone(record);
  // The copy is spread first so that the three settled fields replace their raw values. The slug
  // is only trimmed and put in lowercase: " Minha-Loja " becomes "minha-loja", but accents remain,
  // and it is slugFault that reports them.
  return {
    ...copy,
    storeSlug: normalizeSlug(copy.storeSlug),
    domainId: String(copy.domainId ?? "").trim(),
    catalogDisplayConfig: displayConfigOf(copy.catalogDisplayConfig),
  };
}

/**
 * The random part keeps apart sections created within the same millisecond, as happens when a
 * template brings several at once.
 */
export const newSectionId = (): string => `s${Date.now()}-${Math.random().toString(36).slice(2)}`;
