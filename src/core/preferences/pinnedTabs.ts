import type { PinnedTab } from "@/core/stores/app";
import { saveUserPreference } from "./service";

const QUIET_MS = 400;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Stores the pinned tabs once the user has stopped arranging them. */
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
    // Never shared with an identical call in flight: the last order must reach the server.
    saveUserPreference({ pinnedTabs }, { skipDedup: true }).catch((error) => {
      console.error("Erro ao salvar tabs fixadas nas preferências:", error);
    });
  }, QUIET_MS);
}
