import { subscribeRealtime } from "@/core/realtime";
import { loadOrgLoginData } from "@/core/session/orgs";
import { useAppStore } from "@/core/stores/app";

/** Keeps what the user may do in step with his group, also after a reload, which brings back an older session. */
export function followPermissions(org: string): () => void {
  async function refresh() {
    const record = await loadOrgLoginData(org);
    const store = useAppStore();
    if (record?.permissions && store.currentOrg.id === org) store.currentOrg.permissions = record.permissions;
  }
  void refresh();
  return subscribeRealtime("permissions", {
    params: { org },
    onMessage: refresh,
    onReconnect: refresh,
    // The channel closes when the user loses his access: reload, since the server's answer says why.
    onFailure: ({ retrying }) => void (retrying || refresh()),
  });
}
