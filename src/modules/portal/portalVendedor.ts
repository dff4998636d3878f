import type { RouteLocationNormalized } from "vue-router";
import { getStoredPortalOrgId, onPortalOrg } from "./shared/session";

const KEY = "portal_vendedor";
/** The seller's company; empty until the link has told which one it is. */
const ORG_KEY = "portal_vendedor_org";

/** A link of a seller names him for the rest of the visit. */
export function capturePortalVendedor({ query, params }: Pick<RouteLocationNormalized, "query" | "params">): void {
  const seller = String([query.vendedor].flat()[0] ?? "").trim();
  if (!seller) return;
  try {
    sessionStorage.setItem(KEY, seller);
    sessionStorage.setItem(ORG_KEY, params.identification || query.empresa ? "" : getStoredPortalOrgId());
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

function forgetPortalVendedor(): void {
  try {
    sessionStorage.removeItem(KEY);
    sessionStorage.removeItem(ORG_KEY);
  } catch {
    // Nothing was kept.
  }
}

/** Forget the seller when the company changes. */
onPortalOrg((orgId) => {
  try {
    const own = sessionStorage.getItem(ORG_KEY);
    if (own && own !== orgId) forgetPortalVendedor();
    else if (orgId && getPortalVendedor()) sessionStorage.setItem(ORG_KEY, orgId);
  } catch {
    // Nothing was kept.
  }
});
