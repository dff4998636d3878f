/*
 * Declares the screens and guests of the notices and ties the inbox to the current company.
 * Entering a company starts a timer, which then follows the session's device and the company's
 * inbox; leaving it undoes the inbox part only. The heavier code is imported on demand.
 */
import { watch } from "vue";
import { defineModule, screen } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

/** The screen that the user waits for comes first. */
const FIRST_SCREEN_MS = 500;

let followsSession = false;

/** The device rings for whoever is signed in, and for nobody after that. */
async function followSession() {
  if (followsSession) return;
  // Set before the await, so that a second company entered during the import does not add a second
  // watcher.
  followsSession = true;
  const { usePushNotifications } = await import("@/modules/notifications/usePushNotifications");
  const { ensureRegistered, unregisterCurrentDevice } = usePushNotifications();
  const store = useAppStore();
  // Nothing stops this watcher: it has to outlive the company, to see the user sign out.
  watch(
    () => store.infoLogin.userId,
    (user) => void (user ? ensureRegistered() : unregisterCurrentDevice()),
    { immediate: true },
  );
}

export default defineModule({
  key: "notifications",
  pages: [
    screen("Notifications", {
      path: "/notificacoes",
      title: "Notificações",
      icon: "ri-notification-3-line",
      load: () => import("./Notifications.vue"),
    }),
    screen("NotificationSettings", {
      path: "/notificacoes/configurar",
      title: "Configurar notificações",
      icon: "ri-notification-badge-line",
      load: () => import("./NotificationSettings.vue"),
    }),
    screen("NotificationBroadcast", {
      path: "/notificacoes/publicar",
      title: "Publicar comunicado",
      icon: "ri-megaphone-line",
      permission: "sistema.config.altera",
      load: () => import("./NotificationBroadcast.vue"),
    }),
  ],
  guests: {
    topbar: [{ key: "notifications", component: () => import("./NotificationBell.vue"), order: 80 }],
    home: [{ key: "notifications", component: () => import("./HomeNotices.vue"), order: 80 }],
  },
  onOrg({ id }) {
    // Clearing the timer is not enough once it has fired: the import may still be under way when
    // the company is left. The flag then keeps follow from starting with nobody to stop it.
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
      // Not awaited, so the page opens without waiting for the server.
      void markNoticeAsRead(String(data.inboxId), String(data.org ?? ""));
    }
    // The notice's address opens as for any other.
    return false;
  },
});
