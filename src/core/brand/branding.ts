import { settings } from "@/core/settings";
import { PRODUCT_NAME, useWhiteLabel } from "./whiteLabel";

function brand(): { name: string; siteUrl: string } {
  try {
    const { systemName, siteUrl } = useWhiteLabel();
    return { name: systemName.value, siteUrl: siteUrl.value };
  } catch {
    // Public pages may ask before the store exists: show the product's own brand.
    return { name: PRODUCT_NAME, siteUrl: settings.siteUrl };
  }
}

/** The brand in force, for pages outside the signed-in frame. */
export const branding = {
  get name(): string {
    return brand().name;
  },
  get siteUrl(): string {
    return brand().siteUrl;
  },
  get ecommerceUrl(): string {
    return `${brand().siteUrl}/modulos/loja-virtual/`;
  },
};

/** Address of a page on the brand's site. */
export const siteLink = (path = ""): string => branding.siteUrl + (path && !path.startsWith("/") ? "/" : "") + path;
