import { findScreen } from "@/core/screens";
import { serviceKey } from "./catalog";

/** Screens by the provider that has one of its own. */
export const specificViews: Record<string, string> = { velquor: "WhatsAppWebConfig", whatsapp: "WhatsAppBusinessConnectView" };

/** True when a module has brought that screen; a phone is linked here where none has. */
export const hasSpecificView = (service?: string): boolean => {
  const name = specificViews[serviceKey(service)];
  return serviceKey(service) === "velquor" || Boolean(name && findScreen(name));
};
