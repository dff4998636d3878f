/*
 * Fills the app store from this tab's sessionStorage, leaving alone a token or current company
 * that the store already holds.
 */
import { useAppStore } from "@/core/stores/app";

function readSession<T>(key: string): T | undefined {
  const text = sessionStorage.getItem(key);
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    console.warn(`Erro ao fazer parse do ${key}:`, error);
    // Unreadable text is removed, so that the next load finds nothing instead of failing again.
    sessionStorage.removeItem(key);
    return undefined;
  }
}

/** Restores the session of this browser tab after a reload. */
export function setSessionData(): void {
  try {
    const store = useAppStore();
    if (!store.infoLogin.token) {
      const login = readSession<typeof store.infoLogin>("infoLogin");
      if (login) store.setInfoLogin(login);
    }
    if (!store.currentOrg.id) {
      const org = readSession<{ id?: string }>("currentOrg");
      // A stored value without an id, such as {} or null, changes nothing.
      if (org?.id) store.setCurrentOrg(org.id);
    }
  } catch (error) {
    console.error("Erro em setSessionData:", error);
  }
}
