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
    /** Left on pages that are served under an organisation's own domain. */
    __ORG_DOMAIN_RESOLUTION__?: {
      orgId?: string;
      /** The address may not be used. */
      blocked?: boolean;
      /** What it is for, such as "DOMAIN_USAGE_TYPE_CUSTOMER_PORTAL". */
      usage?: string;
      /** Of a store's own address: the name of the store. */
      slug?: string;
    };
  }
}

/** The organisation to which the page's address belongs, or the empty text. */
export const getOrgFromDomain = (): string => window.__ORG_DOMAIN_RESOLUTION__?.orgId ?? "";

/** True where this browser runs a till: several cashiers share it, so nobody is signed in unasked. */
export const isCashTerminal = (): boolean => localStorage.getItem("modoCaixa") === "true";
export const markCashTerminal = (): void => localStorage.setItem("modoCaixa", "true");
