/** Texts are written in Portuguese where they stand; other languages have a table of what they say instead. */
import { ref, shallowRef } from "vue";

export const locale = ref("pt-BR");
const table = shallowRef<Readonly<Record<string, string>>>({});

/** Texts that are looked up by a key, since several places choose among them. */
const named: Readonly<Record<string, string>> = {
  "store.currency.conversionNoticeDefault":
    "Valores em {display_currency} são aproximados. A cobrança é feita em {base_currency}.",
  "store.checkout.serviceOrderNumber": "Ordem de serviço Nº",
  "store.checkout.authorizationNumber": "Autorização Nº",
  "store.checkout.contractNumber": "Contrato Nº",
  "store.checkout.orderNumber": "Pedido Nº",
  "store.checkout.rentalNumber": "Locação Nº",
};

/** "1,25" */
export const numberText = (value: unknown): string =>
  (Number(value) || 0).toLocaleString(locale.value, { maximumFractionDigits: 4 });

export function t(text: string, parameters: Readonly<Record<string, string | number>> = {}): string {
  const known = table.value[text] ?? named[text] ?? text;
  return known.replace(/\{(\w+)\}/g, (whole, name: string) => {
    const value = parameters[name] ?? whole;
    return typeof value === "number" ? numberText(value) : value;
  });
}

/** "1 item", "2 itens" */
export const tn = (count: number, one: string, many: string): string => t(count === 1 ? one : many, { count });

/** How long goods are on their way. */
export const deliveryTime = (days = 0): string =>
  days > 0 ? tn(days, "até {count} dia útil", "até {count} dias úteis") : t("no mesmo dia");

const languages: Record<string, () => Promise<{ default: Record<string, string> }>> = {
  "en-US": () => import("./texts.en-US"),
};
const normal = (name = "") => name.replace("_", "-").toLowerCase();

/** The visitor's own language where the store speaks it, else the store's first one. */
export async function initLocale(
  offered: readonly string[] = [],
  wanted: readonly string[] = navigator.languages,
): Promise<void> {
  const known = offered.length ? offered : ["pt-BR"];
  const found =
    wanted
      .map(
        (name) =>
          known.find((one) => normal(one) === normal(name)) ??
          known.find((one) => normal(one).split("-")[0] === normal(name).split("-")[0]),
      )
      .find(Boolean) ?? known[0];
  locale.value = found;
  document.documentElement.lang = found;
  table.value = (await languages[found]?.().catch(() => undefined))?.default ?? {};
}
