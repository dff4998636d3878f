import { findScreen } from "@/core/screens";
import { serviceKey } from "./catalog";

/** Screens by the provider that has one of its own. */
export const specificViews: Record<string, string> = {
  velquor: "WhatsAppWebConfig",
  whatsapp: "WhatsAppBusinessConnectView",
};

export const hasSpecificView = (service?: string): boolean => {
  const name = specificViews[serviceKey(service)];
  return Boolean(name && findScreen(name));
};
