import type { RouteLocationNormalized } from "vue-router";
import { onPortalSessionEnd } from "./shared/session";

const KEY = "portal_vendedor";

/** A link of a seller names him for the rest of the visit. */
export function capturePortalVendedor({ query }: Pick<RouteLocationNormalized, "query">): void {
  const seller = String([query.vendedor].flat()[0] ?? "").trim();
  if (!seller) return;
  try {
    sessionStorage.setItem(KEY, seller);
  } catch {
    // Without storage the sale has no seller.
  }
}

export function getPortalVendedor(): string {
  try {
    return sessionStorage.getItem(KEY) ?? "";
  } catch {
    return "";
  }
}

/** Another company has other sellers. */
export function forgetPortalVendedor(): void {
  try {
    sessionStorage.removeItem(KEY);
  } catch {
    // Nothing was kept.
  }
}

onPortalSessionEnd(forgetPortalVendedor);
