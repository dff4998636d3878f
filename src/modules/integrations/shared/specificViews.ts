import { findScreen } from "@/core/screens";
import { serviceKey } from "./catalog";

/** Screens by the provider that has one of its own. */
export const specificViews: Record<string, string> = { velquor: "WhatsAppWebConfig", whatsapp: "WhatsAppBusinessConnectView" };

/** True when a module has brought that screen. */
export const hasSpecificView = (service?: string): boolean => {
  const name = specificViews[serviceKey(service)];
  return Boolean(name && findScreen(name));
};
