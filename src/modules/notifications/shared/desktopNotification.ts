/** Notices of the browser that an open page shows itself, such as a customer who waits. */
import { openNotification } from "./clicks";

interface DesktopNotice {
  body?: string;
  /** A later notice with the same tag takes the place of the first, and alerts again. */
  tag?: string;
  actions?: { action: string; title: string }[];
  /** Answered without bringing the page to the front. */
  backgroundActions?: string[];
  /** Stays until somebody acts on it. */
  requireInteraction?: boolean;
  /** Comes back with the click. */
  data?: Record<string, unknown>;
}

const ICON = "/img/icons/android-chrome-192x192.png";
const shown = new Map<string, Notification>();

export const mayNotify = (): boolean => globalThis.Notification?.permission === "granted";

const worker = () => navigator.serviceWorker?.getRegistration();

/** Never fails: a notice is no reason to stop. */
export async function notifyDesktop(
  title: string,
  { body = "", tag, actions = [], backgroundActions = [], requireInteraction = false, data = {} }: DesktopNotice = {},
): Promise<void> {
  if (!mayNotify()) return;
  const pageUrl = location.href;
  const common = { body, icon: ICON, requireInteraction, ...(tag && { tag, renotify: true }) };
  try {
    const registration = await worker();
    if (registration?.active) {
      await registration.showNotification(title, {
        ...common,
        badge: ICON,
        actions,
        data: { ...data, relayToPage: true, pageUrl, backgroundActions },
      } as NotificationOptions);
      return;
    }
    const notice = new Notification(title, common);
    if (tag) shown.set(tag, notice);
    notice.onclick = () => {
      window.focus();
      notice.close();
      void openNotification({ url: pageUrl, data });
    };
  } catch (error) {
    console.warn("[desktopNotification] Falha ao emitir aviso do navegador:", error);
  }
}

/** Closes a notification that was seen elsewhere, or is out of date. */
export async function closeDesktopNotice(tag: string): Promise<void> {
  shown.get(tag)?.close();
  shown.delete(tag);
  try {
    for (const notice of (await (await worker())?.getNotifications({ tag })) ?? []) notice.close();
  } catch {
    // The notification stays, which does no harm.
  }
}

/** Asks once; a browser that was told no is not asked again. */
export async function prepareNotices(): Promise<void> {
  if (globalThis.Notification?.permission === "default") await Notification.requestPermission().catch(() => undefined);
}
