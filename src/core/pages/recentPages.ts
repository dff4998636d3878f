import { defineStore } from "pinia";
import { computed, ref, watch } from "vue";
import { HOME, NOT_FOUND } from "@/core/pages/tabs";
import { type PinnedTab, useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";

interface RecentPage extends PinnedTab {
  org: string;
}

const KEPT = 40;
const storageKey = (user: string) => `recentPages:${user}`;

function readKept(user: string): RecentPage[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(storageKey(user)) ?? "[]");
    return Array.isArray(kept) ? kept : [];
  } catch {
    return [];
  }
}

/** The last visited pages in this browser, even if their tabs are closed. */
export const useRecentPages = defineStore("recentPages", () => {
  const app = useAppStore();
  const pages = usePagesStore();
  const all = ref<RecentPage[]>([]);

  watch(
    () => app.infoLogin.userId,
    (user) => (all.value = user ? readKept(user) : []),
    { immediate: true, flush: "sync" },
  );

  // Update the title: a page may learn the name of its record later.
  watch(
    () => [pages.active?.id, pages.active?.title, pages.active?.iconClass],
    () => {
      const page = pages.active;
      if (!page?.title || page.route === HOME || page.location?.name === NOT_FOUND) return;
      const { org, route, title, iconClass, iconImage, iconRenderMode } = page;
      const others = all.value.filter((entry) => entry.org !== org || entry.route !== route);
      all.value = [{ org, route, title, iconClass, iconImage, iconRenderMode }, ...others].slice(0, KEPT);
      try {
        localStorage.setItem(storageKey(app.infoLogin.userId), JSON.stringify(all.value));
      } catch (error) {
        console.warn("Últimas telas não guardadas:", error);
      }
    },
  );

  /** The recent pages of the current company, the last one first. */
  const recent = computed<PinnedTab[]>(() => all.value.filter(({ org }) => org === app.currentOrg.id));

  return { recent };
});
