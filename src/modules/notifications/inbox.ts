import { defineStore } from "pinia";
import { computed, ref, shallowRef, toRef, watch } from "vue";
import type { NotificationJson } from "#schema/notification/notification_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { NotificationInboxService } from "@/modules/notifications/NotificationInboxService";
import { usePushNotifications } from "@/modules/notifications/usePushNotifications";
import { subscribeRealtime } from "@/core/realtime";
import { useAppStore } from "@/core/stores/app";

const LATEST = 8;

/** What the hub tells of a new notice. */
interface Arrival {
  unread_count: number;
  title?: string;
  body?: string;
  priority?: string;
}

/** The unread notices of the current company, as the bell and the inbox share them. */
export const useInboxStore = defineStore("notificationInbox", () => {
  const unreadCount = ref(0);
  const latest = shallowRef<NotificationJson[]>([]);
  /** The current company's notices are not loaded yet. */
  const isUnknown = ref(true);
  const load = useLoad();
  const isLoading = computed(() => load.isBusy || isUnknown.value);
  /** Grows with each change that another page or the server made. */
  const changes = ref(0);
  const service = new NotificationInboxService();

  async function refresh() {
    const org = useAppStore().currentOrg.id;
    await load.run(
      () => service.listInbox({ pageSize: LATEST }),
      (answer) => {
        // Meanwhile the user may have entered another company.
        if (org !== useAppStore().currentOrg.id) return;
        latest.value = answer.notifications ?? [];
        unreadCount.value = answer.unreadCount ?? 0;
        isUnknown.value = false;
      },
      { lost: () => (isUnknown.value = false) },
    );
  }

  async function markAsRead(ids: string[]) {
    const answer = await service.markAsRead(ids);
    unreadCount.value = answer.unreadCount ?? 0;
    latest.value = latest.value.map((notice) => (ids.includes(notice.id!) ? { ...notice, read: true } : notice));
  }

  async function markAllAsRead(category?: string) {
    const answer = await service.markAllAsRead(category);
    unreadCount.value = answer.unreadCount ?? 0;
    await refresh();
  }

  function onMessage({ unread_count, title = "", body = "", priority }: Arrival, event: string) {
    unreadCount.value = unread_count;
    changes.value++;
    if (event !== "notification") return;
    void refresh();
    // With push on, the device shows it.
    if (document.visibilityState !== "visible" || usePushNotifications().enabled.value) return;
    const isUrgent = priority === "PRIORITY_HIGH" || priority === "PRIORITY_URGENT";
    $showMessage({ title, message: body, type: isUrgent ? "warning" : "info" });
  }

  /** Follows the inbox of one company until the returned function is called. */
  function follow(org: string): () => void {
    void refresh();
    const user = useAppStore().infoLogin.userId;
    // Whatever kept the notices away may have kept the channel away too.
    const onConnect = () => void (load.failure && refresh());
    const stop = subscribeRealtime("notifications", {
      params: { org, user },
      onMessage,
      onConnect,
      onReconnect: refresh,
    });
    return () => {
      stop();
      unreadCount.value = 0;
      latest.value = [];
      isUnknown.value = true;
    };
  }

  // The number on the installed application's icon.
  watch(unreadCount, (count) => {
    const badge = count ? navigator.setAppBadge?.(count) : navigator.clearAppBadge?.();
    badge?.catch(() => {});
  });

  /** Why the newest notices are missing. */
  const failure = toRef(load, "failure");
  return { unreadCount, latest, isLoading, failure, changes, refresh, markAsRead, markAllAsRead, follow };
});

/** Marks the notice behind a click, which may belong to another company than the current one. */
export async function markNoticeAsRead(id: string, org: string): Promise<void> {
  const { HEADERS } = new NotificationInboxService().getGrpcOption({ HEADERS: { org } });
  const service = new NotificationInboxService({ getHeaders: () => HEADERS });
  await service.markAsRead([id]).catch((error) => console.warn("Notificação não marcada como lida:", error.message));
}
