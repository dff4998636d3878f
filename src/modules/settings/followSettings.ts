import { subscribeRealtime } from "@/core/realtime";
import { useConfigStore } from "@/core/stores/config";

/** Tills and other pages that stay open all day go by what the company has set meanwhile. */
export function followSettings(org: string): () => void {
  const refresh = () => useConfigStore().refresh(org);
  return subscribeRealtime("settings", { params: { org }, onMessage: refresh, onReconnect: refresh });
}
