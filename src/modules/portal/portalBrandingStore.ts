/*
 * Holds the company whose portal is being shown. `load` looks it up, stores it through `take` and
 * then remembers its id for the session code, whose listeners, such as the one for the seller,
 * depend on it.
 */
import { defineStore } from "pinia";
import type { PortalCompanyJson } from "#schema/portal/portal_pb.js";
import { PortalService } from "./PortalService";
import { rememberPortalOrg } from "./shared/session";

/** The company as its portal shows it, to visitors too. */
export const usePortalBrandingStore = defineStore("portalBranding", {
  state: () => ({ company: null as PortalCompanyJson | null }),
  getters: {
    // An empty `appName` counts as none, so `||` is needed here.
    name: (state): string => state.company?.appName || state.company?.name || "Portal do cliente",
  },
  actions: {
    take(company: PortalCompanyJson): void {
      this.company = company;
    },
    async load(request: Parameters<typeof PortalService.findCompany>[0]): Promise<void> {
      const company = await PortalService.findCompany(request);
      this.take(company);
      rememberPortalOrg(company.orgId!);
    },
    reset(): void {
      this.company = null;
    },
  },
});
