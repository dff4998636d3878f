import { OrgService } from "#schema/org/org_calls.js";
import { getOrgFromDomain } from "@/core/session/device";
import { visitor } from "@/core/visitors/visitor";
import { shellPageSetup } from "./page";
import { setPageBrand } from "./whiteLabel";

/** A blocked white-label address shows a notice and nothing else. */
export const isDomainBlocked = (): boolean => window.__ORG_DOMAIN_RESOLUTION__?.blocked === true;

let ready: Promise<void> | undefined;

/**
 * Applies the brand of the page's address, once; on the product's own address that of the company whose id or link is given. Falls back to the
 * product's brand.
 */
export function applyDomainBrand(owner = ""): Promise<void> {
  ready ??= (async () => {
    shellPageSetup();
    const orgId = getOrgFromDomain() || owner;
    if (!orgId || isDomainBlocked()) return;
    try {
      const { appName: systemName, ...brand } = await visitor.call(OrgService.getOrgBranding, { orgId });
      if (systemName || brand.logoUrl) setPageBrand({ ...brand, systemName });
    } catch (error) {
      console.warn("Marca do endereço não carregada:", (error as Error).message);
    }
  })();
  return ready;
}
