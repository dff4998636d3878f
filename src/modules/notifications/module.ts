import { watch } from "vue";
import { defineModule } from "@/app/module";
import { useAppStore } from "@/app/stores/app";

let followsSession = false;

/** The device rings for whoever is signed in, and for nobody after that. */
async function followSession() {
  if (followsSession) return;
  followsSession = true;
  const { usePushNotifications } = await import("@/app/notifications/usePushNotifications");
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
  },
  onOrg(org) {
    void followSession();
    let stop: (() => void) | undefined;
    let ended = false;
    void import("./inbox").then(({ useInboxStore }) => {
      if (!ended) stop = useInboxStore().follow(org.id);
    });
    return () => {
      ended = true;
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
