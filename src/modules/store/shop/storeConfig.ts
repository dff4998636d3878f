/** Which store is open, what it is called and what it looks like. */
import { isRefusal } from "@/core/services/errors";
import { defineStore } from "pinia";
import { computed, ref, shallowRef } from "vue";
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import { StoreService as calls } from "#schema/ecommerce/store_calls.js";
import type {
  PaymentDiscountJson,
  StoreBrandJson,
  StoreCategoryJson,
  StoreConfigResponseJson,
  StoreItemJson,
} from "#schema/ecommerce/store_pb.js";
import { defaultColors, defaultFont, displayConfigOf, localizationOf } from "../shared/model";
import { lettersOn } from "@/core/format/colors";
import { ask, codeOf, failureText } from "./api";

/** What the server wrote into the page. */
interface Written {
  slug: string;
  config: StoreConfigResponseJson;
  products?: StoreItemJson[];
  /** The one that the address names. */
  item?: StoreItemJson;
}

let written: Written | undefined;
export function readWritten(): Written | undefined {
  const text = globalThis.document?.getElementById("store")?.textContent;
  return (written ??= text ? (JSON.parse(text) as Written) : undefined);
}

const textOf = (value: unknown, fallback: string): string => (typeof value === "string" && value ? value : fallback);

export const useStoreConfigStore = defineStore("storeConfig", () => {
  const storeSlug = ref("");
  const loading = ref(false);
  const error = ref<string | null>(null);
  const notFound = ref(false);
  const config = shallowRef<EcommerceJson | null>(null);
  const configLoaded = ref(false);
  const orgId = ref("");
  const categories = shallowRef<StoreCategoryJson[]>([]);
  const brands = shallowRef<StoreBrandJson[]>([]);
  const paymentDiscount = shallowRef<PaymentDiscountJson | null>(null);
  const company = shallowRef<
    Pick<StoreConfigResponseJson, "companyName" | "companyDocument" | "companyAddress" | "companyLine" | "hostname">
  >({});

  const getApiUrl = () => `/api/public/loja/${encodeURIComponent(storeSlug.value)}`;
  let latest = 0;

  async function fetchConfig(): Promise<void> {
    if (!storeSlug.value) return console.warn("A loja não tem endereço.");
    const turn = ++latest;
    loading.value = true;
    error.value = null;
    notFound.value = false;
    config.value = null;
    configLoaded.value = false;
    try {
      const known = readWritten();
      const answer =
        known?.slug === storeSlug.value ? known.config : await ask(calls.config, { slug: storeSlug.value });
      if (turn !== latest) return;
      if (answer.ecommerce) config.value = answer.ecommerce;
      if (answer.orgId) orgId.value = answer.orgId;
      if (answer.categories) categories.value = answer.categories;
      if (answer.brands) brands.value = answer.brands;
      paymentDiscount.value = answer.paymentDiscount ?? null;
      company.value = answer;
      configLoaded.value = true;
    } catch (failure) {
      if (turn !== latest) return;
      if (codeOf(failure) !== "NO_RESPONSE" && isRefusal(failure, "LOJA_DESATIVADA")) {
        config.value = { enabled: false };
        configLoaded.value = true;
      } else if (codeOf(failure) === "NOT_FOUND") notFound.value = true;
      else error.value = failureText(failure);
    } finally {
      if (turn === latest) loading.value = false;
    }
  }

  function getThemeCssVars(): Record<string, string> {
    const { colors = {}, typography = {} } = config.value?.theme ?? {};
    const color = (name: keyof typeof defaultColors) => textOf(colors[name], defaultColors[name]);
    const font = textOf(typography.fontFamily, defaultFont);
    return {
      "--store-primary-color": color("primary"),
      "--store-secondary-color": color("secondary"),
      "--store-accent-color": color("accent"),
      "--store-background-color": color("background"),
      "--store-surface-color": color("surface"),
      "--store-text-color": color("text"),
      "--store-promotion-color": color("promotion"),
      "--store-promotion-text-color": lettersOn(color("promotion")),
      "--store-featured-color": color("featured"),
      "--store-featured-text-color": lettersOn(color("featured")),
      "--store-new-color": color("newItem"),
      "--store-new-text-color": lettersOn(color("newItem")),
      "--store-font-family": font,
      "--store-heading-font": textOf(typography.headingFont, font),
      "--store-primary-text-color": lettersOn(color("primary")),
    };
  }

  const localization = computed(() => localizationOf(config.value?.localization));
  const display = computed(() => displayConfigOf(config.value?.catalogDisplayConfig));
  const icon = (name: string, fallback: string) => `ri-${name || fallback}`;
  return {
    storeSlug,
    loading,
    error,
    notFound,
    config,
    configLoaded,
    orgId,
    categories,
    brands,
    paymentDiscount,
    company,
    getApiUrl,
    fetchConfig,
    getThemeCssVars,
    display,
    setStoreSlug: (slug: string) => void (storeSlug.value = slug),
    isEnabled: computed(() => config.value?.enabled !== false),
    storeName: computed(() => config.value?.storeInfo?.storeName ?? ""),
    metaTitle: computed(() => config.value?.metaTitle ?? ""),
    metaDescription: computed(() => config.value?.metaDescription ?? ""),
    storeFavicon: computed(() => config.value?.storeFavicon ?? ""),
    googleAnalyticsId: computed(() => config.value?.googleAnalyticsId ?? ""),
    facebookPixelId: computed(() => config.value?.facebookPixelId ?? ""),
    enableChat: computed(() => Boolean(config.value?.enableChat)),
    chatEmbedCode: computed(() => config.value?.chatEmbedCode ?? ""),
    chatProvider: computed(() => config.value?.chatProvider ?? ""),
    enableCoupons: computed(() => config.value?.enableCoupons !== false),
    noPhotoProductIconClass: computed(() => icon(display.value.noPhotoProductIcon, "shopping-bag-3-line")),
    noPhotoServiceIconClass: computed(() => icon(display.value.noPhotoServiceIcon, "service-line")),
    baseCurrency: computed(() => localization.value.baseCurrency!),
    currencyRates: computed(() => localization.value.rates ?? []),
    localeCurrencyDefaults: computed(() => localization.value.localeCurrencyDefaults ?? []),
    showConversionNotice: computed(() => localization.value.showConversionNotice !== false),
    conversionNoticeText: computed(() => localization.value.conversionNoticeText ?? ""),
    showsProducts: computed(
      () =>
        config.value?.itemDisplayMode !== "ITEM_DISPLAY_MODE_SERVICE" &&
        config.value?.catalogFilter?.itemTypes !== "CATALOG_ITEM_TYPES_SERVICES",
    ),
    showsServices: computed(
      () =>
        config.value?.itemDisplayMode !== "ITEM_DISPLAY_MODE_PRODUCT" &&
        config.value?.catalogFilter?.itemTypes !== "CATALOG_ITEM_TYPES_PRODUCTS",
    ),
  };
});
