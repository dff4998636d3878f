import { newUuid } from "@/core/services/records";

const DEVICE_KEY = "deviceId";

/** This browser's identifier, created the first time it is asked for. */
export function getDeviceId(): string {
  let id = localStorage.getItem(DEVICE_KEY);
  if (!id) {
    id = newUuid();
    localStorage.setItem(DEVICE_KEY, id);
  }
  return id;
}

declare global {
  interface Window {
    /** Written into the page if it is served under an organisation's own domain. */
    __ORG_DOMAIN_RESOLUTION__?: {
      orgId?: string;
      /** The address is blocked. */
      blocked?: boolean;
      /** Purpose of the address, such as "DOMAIN_USAGE_TYPE_CUSTOMER_PORTAL". */
      usage?: string;
      /** Name of the store, for the address of a store. */
      slug?: string;
    };
  }
}

/** The organisation to which the page's address belongs, or the empty text. */
export const getOrgFromDomain = (): string => window.__ORG_DOMAIN_RESOLUTION__?.orgId ?? "";

/** Whether this browser is a till: several cashiers share it, so nobody is signed in automatically. */
export const isCashTerminal = (): boolean => localStorage.getItem("modoCaixa") === "true";
export const markCashTerminal = (): void => localStorage.setItem("modoCaixa", "true");
