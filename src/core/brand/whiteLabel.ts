import { computed, ref, shallowRef } from "vue";
import { settings } from "@/core/settings";
import { useAppStore, type WhiteLabelRecord } from "@/core/stores/app";

export const PRODUCT_NAME = "Orbiva";

/** Brand of the whole page, set by public pages that were reached through a branded address. */
const override = shallowRef<WhiteLabelRecord | null>(null);

export function setPageBrand(brand: WhiteLabelRecord | null): void {
  override.value = brand;
}

const year = ref(new Date().getFullYear());
// Update the year hourly: a till stays open over New Year.
setInterval(() => (year.value = new Date().getFullYear()), 3_600_000);

/** Name, logo, site and rights notice as the user's company sees them. */
export function useWhiteLabel() {
  const store = useAppStore();
  const whiteLabel = computed<WhiteLabelRecord>(() => override.value ?? store.currentOrg.whiteLabel ?? {});
  const valueOf = (name: keyof WhiteLabelRecord, otherwise: () => string = () => "") =>
    computed(() => whiteLabel.value[name] || otherwise());
  const logoUrl = valueOf("logoUrl");
  const logoSmallUrl = valueOf("logoSmallUrl");
  const systemName = valueOf("systemName", () => PRODUCT_NAME);
  return {
    whiteLabel,
    isWhiteLabel: computed(() => Boolean(whiteLabel.value.systemName)),
    systemName,
    logoUrl,
    logoSmallUrl,
    faviconUrl: valueOf("faviconUrl", () => logoSmallUrl.value || logoUrl.value),
    // A white-label brand without a site has no link, instead of one to the product's site.
    siteUrl: valueOf("siteUrl", () => (whiteLabel.value.systemName ? "" : settings.siteUrl)),
    footerText: valueOf("footerText", () => `© ${year.value} ${systemName.value}. Todos os direitos reservados.`),
  };
}
