import {
  addressOf,
  isOver,
  mustAlwaysShow,
  type NoticeData,
  noticeOf,
  readPayload,
  type ShownNotice,
  showsTarget,
} from "./notice";

const windows = (worker: ServiceWorkerGlobalScope) =>
  worker.clients.matchAll({ type: "window", includeUncontrolled: true });

export async function showPush(worker: ServiceWorkerGlobalScope, text: string): Promise<void> {
  const { origin } = worker.location;
  const payload = readPayload(text);
  if (isOver(payload)) return;
  if (!mustAlwaysShow(worker.navigator.userAgent)) {
    const pages = (await windows(worker)).filter((page) => page.visibilityState === "visible");
    // A page that shows the target deals with the notice itself.
    if (pages.some((page) => showsTarget(page.url, payload.actionUrl, origin))) return;
  }
  const shown = payload.tag ? await worker.registration.getNotifications({ tag: payload.tag }) : [];
  const { title, options } = noticeOf(payload, shown as ShownNotice[]);
  await worker.registration.showNotification(title, options);
  await worker.navigator.setAppBadge?.().catch(() => {});
}

/** Tells the page of a click, which decides what it does; opens one when there is none. */
export async function openNotice(
  worker: ServiceWorkerGlobalScope,
  notice: Notification,
  action: string,
): Promise<void> {
  notice.close();
  const data: NoticeData = notice.data ?? {};
  const url = addressOf(data, action, worker.location.origin);
  const inBackground = data.backgroundActions?.includes(action) ?? false;
  const pages = await windows(worker);
  const page = pages.find((candidate) => candidate.url === data.pageUrl) ?? pages[0];
  if (!page) {
    if (!inBackground) await worker.clients.openWindow(url);
    return;
  }
  page.postMessage({ type: "notification-click", action, data, url });
  // A browser may refuse the focus; the page has the click all the same.
  if (!inBackground) await page.focus?.().catch(() => {});
}
