import { watch } from "vue";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

/** The screen that the user waits for comes first. */
const FIRST_SCREEN_MS = 500;

let followsSession = false;

/** The device rings for whoever is signed in, and for nobody after that. */
async function followSession() {
  if (followsSession) return;
  followsSession = true;
  const { usePushNotifications } = await import("@/modules/notifications/usePushNotifications");
  const { ensureRegistered, unregisterCurrentDevice } = usePushNotifications();
  const store = useAppStore();
  watch(
    () => store.infoLogin.userId,
    (user) => void (user ? ensureRegistered() : unregisterCurrentDevice()),
    { immediate: true },
  );
}

export default defineModule({
  key: "notifications",
  routes: [
    {
      path: "/notificacoes",
      name: "Notifications",
      component: () => import("./Notifications.vue"),
      meta: { title: "Notificações", iconClass: "ri-notification-3-line" },
    },
    {
      path: "/notificacoes/configurar",
      name: "NotificationSettings",
      component: () => import("./NotificationSettings.vue"),
      meta: { title: "Configurar notificações", iconClass: "ri-notification-badge-line" },
    },
    {
      path: "/notificacoes/publicar",
      name: "NotificationBroadcast",
      component: () => import("./NotificationBroadcast.vue"),
      meta: { title: "Publicar comunicado", iconClass: "ri-megaphone-line" },
    },
  ],
  guests: {
    topbar: [{ key: "notifications", component: () => import("./NotificationBell.vue"), order: 80 }],
    home: [{ key: "notifications", component: () => import("./HomeNotices.vue"), order: 80 }],
  },
  onOrg({ id }) {
    let ended = false;
    let stop: (() => void) | undefined;
    const start = setTimeout(async () => {
      void followSession();
      const { useInboxStore } = await import("./inbox");
      if (!ended) stop = useInboxStore().follow(id);
    }, FIRST_SCREEN_MS);
    return () => {
      ended = true;
      clearTimeout(start);
      stop?.();
    };
  },
  async onNotificationClick({ data }) {
    if (data?.inboxId) {
      const { markNoticeAsRead } = await import("./inbox");
      void markNoticeAsRead(String(data.inboxId), String(data.org ?? ""));
    }
    // The notice's address opens as for any other.
    return false;
  },
});
