/*
 * Keeps each user's open tabs in the browser's localStorage as one JSON list under a key with the
 * user's id, and reads them back. Storage that fails costs only the memory of the tabs: both ways
 * log a warning and go on.
 */
import type { PinnedTab } from "@/core/stores/app";

/** An open tab as stored in the browser. */
export interface KeptTab extends PinnedTab {
  org: string;
  address: string;
}

const storageKey = (user: string) => `openTabs:${user}`;

export function keepTabs(user: string, tabs: readonly KeptTab[]): void {
  const kept = tabs.map(({ org, route, address, title, iconClass, iconImage, iconRenderMode }) => ({
    org,
    route,
    address,
    title,
    iconClass,
    iconImage,
    iconRenderMode,
  }));
  try {
    localStorage.setItem(storageKey(user), JSON.stringify(kept));
  } catch (error) {
    console.warn("Abas abertas não guardadas:", error);
  }
}

export function keptTabs(user: string): KeptTab[] {
  try {
    // A user without an entry gets "[]", and JSON that is no array also yields an empty list.
    const kept: unknown = JSON.parse(localStorage.getItem(storageKey(user)) ?? "[]");
    return Array.isArray(kept) ? kept : [];
  } catch (error) {
    console.warn("Abas abertas não restauradas:", error);
    return [];
  }
}
