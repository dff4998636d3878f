import { OrgService } from "#schema/org/org_calls.js";
import { getOrgFromDomain } from "@/core/session/device";
import { visitor } from "@/core/visitors/visitor";
import { shellPageSetup } from "./page";
import { setPageBrand } from "./whiteLabel";

/** A blocked white-label address shows a notice and nothing else. */
export const isDomainBlocked = (): boolean => window.__ORG_DOMAIN_RESOLUTION__?.blocked === true;

let ready: Promise<void> | undefined;

/**
 * Dresses a public page in the brand of its address, once; on the product's own address in that of the company whose id, or
 * link, the page has. Without an answer it wears the product's own.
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
