import type { PinnedTab } from "@/core/stores/app";
import { saveUserPreference } from "./service";

const QUIET_MS = 400;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Stores the pinned tabs with a debounce. */
export function savePinnedTabs(tabs: PinnedTab[]): void {
  clearTimeout(timer);
  const pinnedTabs = tabs.map(({ route, title, iconClass = "", iconImage = "", iconRenderMode = "" }) => ({
    route,
    title,
    iconClass,
    iconImage,
    iconRenderMode,
  }));
  timer = setTimeout(() => {
    // Never join a running identical call: the last order must reach the server.
    saveUserPreference({ pinnedTabs }, { skipDedup: true }).catch((error) => {
      console.error("Erro ao salvar tabs fixadas nas preferências:", error);
    });
  }, QUIET_MS);
}
