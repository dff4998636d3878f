/** Prices in a currency that the visitor picks; what is charged stays in the store's own. */
import { computed, ref, watch } from "vue";
import { useStoreConfigStore } from "./storeConfig";
import { locale, t } from "./texts";

const KEY = "ecommerce_currency";
const SYSTEM_CURRENCY = "BRL";

/** "CURRENCY_CODE_BRL" → "BRL" */
const currencyCode = (value: unknown): string => /([A-Z]{3})$/.exec(String(value ?? "").toUpperCase())?.[1] ?? "";
/**
 * Makes locale names comparable: " pt_BR " and "pt-BR" both become "pt-br".
 */
const normal = (name = "") => name.trim().replace("_", "-").toLowerCase();

/**
 * Reading storage can throw where the browser forbids it; that counts as no choice.
 */
const read = (): string => {
  try {
    return localStorage.getItem(KEY) ?? "";
  } catch {
    return "";
  }
};
/**
 * Lives outside the function, so all callers share one choice. It may hold a code that the store
 * does not offer; `currentCurrency` sorts that out.
 */
const chosen = ref(read());
function remember(code: string): void {
  chosen.value = code;
  try {
    if (code) localStorage.setItem(KEY, code);
    else localStorage.removeItem(KEY);
  } catch {
    // Private windows keep nothing; the choice holds for this visit.
  }
}

let follows = false;

export function useStoreCurrency() {
  const store = useStoreConfigStore();
  const baseCurrency = computed(() => currencyCode(store.baseCurrency) || SYSTEM_CURRENCY);
  // The code is reduced to its three letters where possible, otherwise the raw text is kept, so
  // that lookups by `code` work on one form.
  const rates = computed(() =>
    store.currencyRates.map((rate) => ({ ...rate, code: currencyCode(rate.currency) || String(rate.currency ?? "") })),
  );
  // Without any rate the base currency stands alone, so the list is never empty.
  const supportedCurrencies = computed(() => {
    const codes = [...new Set(rates.value.map(({ code }) => code).filter(Boolean))];
    return codes.length ? codes : [baseCurrency.value];
  });
  // The default for the visitor's language counts only if it is supported; otherwise, or without
  // an entry for that language, the base currency holds.
  const localeDefault = computed(() => {
    const own = store.localeCurrencyDefaults.find((entry) => normal(entry.locale) === normal(locale.value));
    const code = currencyCode(own?.defaultCurrency);
    return supportedCurrencies.value.includes(code) ? code : baseCurrency.value;
  });
  const setCurrency = (code: string) => {
    // Without a choice the store's own standard holds again.
    if (!code || supportedCurrencies.value.includes(code)) remember(code);
  };
  const currentCurrency = computed({
    // An unsupported choice is passed over here without being erased, so it takes effect once the
    // rates that contain it have arrived.
    get: () => (supportedCurrencies.value.includes(chosen.value) ? chosen.value : localeDefault.value),
    set: setCurrency,
  });
  if (!follows) {
    follows = true;
    watch(supportedCurrencies, (codes) => {
      // Before the configuration is loaded the list holds just the fallback, and clearing then
      // would lose a valid choice from the last visit.
      if (store.configLoaded && chosen.value && !codes.includes(chosen.value)) remember("");
    });
  }
  // The factor by which `convert` multiplies a base amount: with 0.2, 100 becomes 20. The base
  // currency is 1 whatever the list says, and a missing, zero or unreadable rate also gives 1.
  const rateOf = (code: string): number => {
    if (code === baseCurrency.value) return 1;
    // Both spellings of the field are read, the camel case one first.
    const rate = rates.value.find((entry) => entry.code === code) as
      { rateToBase?: unknown; rate_to_base?: unknown } | undefined;
    return Number(rate?.rateToBase ?? rate?.rate_to_base) || 1;
  };
  const convert = (amount: unknown, code = currentCurrency.value): number => (Number(amount) || 0) * rateOf(code);
  // Converts into the given currency unless `convert` is false, which formats the amount as it
  // stands. The four decimals apply only while prices show in the base currency; a converted price
  // keeps the currency's usual ones.
  const format = (
    amount: unknown,
    { currency = currentCurrency.value, convert: isConverting = true, isPrice = false } = {},
  ): string =>
    new Intl.NumberFormat(locale.value || "pt-BR", {
      style: "currency",
      currency,
      ...(isPrice && !isConverted.value && { maximumFractionDigits: 4 }),
    }).format(isConverting ? convert(amount, currency) : Number(amount) || 0);
  /** A price of one unit, which may have fractions of a cent: "R$ 0,0349". */
  const formatPrice = (price: unknown) => format(price, { isPrice: true });
  // `format` above reads this constant, which works because it is called only after this function
  // has run through.
  const isConverted = computed(() => currentCurrency.value !== baseCurrency.value);
  return {
    baseCurrency,
    supportedCurrencies,
    currentCurrency,
    chosen,
    setCurrency,
    convert,
    format,
    formatPrice,
    isConverted,
    currentRate: computed(() => rateOf(currentCurrency.value)),
    showConversionNotice: computed(() => store.showConversionNotice && isConverted.value),
    conversionNoticeText: computed(() => {
      // The store's own text has its placeholders replaced by hand; the standard text gets the
      // same codes through `t`.
      const codes = { display_currency: currentCurrency.value, base_currency: baseCurrency.value };
      const own = store.conversionNoticeText.trim();
      return own
        ? own
            .replaceAll("{display_currency}", codes.display_currency)
            .replaceAll("{base_currency}", codes.base_currency)
        : t("store.currency.conversionNoticeDefault", codes);
    }),
  };
}
