import { defineStore } from "pinia";
import { reactive } from "vue";

interface MenuBadge {
  count: number;
  type?: "danger" | "warning" | "success" | "info";
  title?: string;
}

/** Counters on menu entries. The key of an entry is its route ("/chat-interno"). */
export const useMenuBadges = defineStore("menuBadges", () => {
  const badges = reactive<Record<string, MenuBadge>>({});

  function setBadge(key: string, badge: MenuBadge) {
    if (badge.count > 0) badges[key] = badge;
    else delete badges[key];
  }

  function clearBadge(key: string) {
    delete badges[key];
  }

  return { badges, setBadge, clearBadge };
});
