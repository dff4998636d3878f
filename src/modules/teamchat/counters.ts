/*
 * Mirrors the chat's unread count onto a menu badge until the returned function is called.
 */
import { watch } from "vue";
import { useMenuBadges } from "@/core/stores/menuBadges";
import { useTeamChat } from "./useTeamChat";

/** Puts the number of unread conversations on the menu entry. */
export function startTeamChatCounters(_org: object, key: string): () => void {
  const chat = useTeamChat();
  const badges = useMenuBadges();
  // `immediate` shows the count that is there already, without waiting for a change.
  const end = watch(
    () => chat.unreadCount,
    (count) => badges.setBadge(key, { count, type: "danger", title: "Conversas com mensagem não lida" }),
    { immediate: true },
  );
  // The watcher ends first, so that no later change can bring the badge back.
  return () => {
    end();
    badges.clearBadge(key);
  };
}
