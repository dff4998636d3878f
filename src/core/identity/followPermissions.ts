import { subscribeRealtime } from "@/app/realtime";
import { loadOrgLoginData } from "@/app/session/orgs";
import { useAppStore } from "@/app/stores/app";

/** Keeps what the user may do in step with his group, also after a reload, which brings back an older session. */
export function followPermissions(org: string): () => void {
  async function refresh() {
    const record = await loadOrgLoginData(org);
    const store = useAppStore();
    if (record?.permissions && store.currentOrg.id === org) store.currentOrg.permissions = record.permissions;
  }
  void refresh();
  return subscribeRealtime("permissions", { params: { org }, onMessage: refresh, onReconnect: refresh });
}
