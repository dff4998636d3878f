import type { Router } from "vue-router";
import type { NotificationClick } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

let router: Router | undefined;

/** Goes to the notice's page, in the company that it comes from. */
async function openAddress({ url, data }: NotificationClick, router: Router) {
  const { infoLogin, currentOrg } = useAppStore();
  const target = new URL(url, location.origin);
  if (target.origin !== location.origin) return;
  const org = infoLogin.orgs.find(({ id }) => id === data?.org);
  if (org && org.id !== currentOrg.id) {
    const { switchOrg } = await import("@/core/session/switchOrg");
    if (!(await switchOrg(org.id))) return;
  }
  await router.push(target.pathname + target.search + target.hash);
}

/** A click on any notice, pushed or shown by the page itself. A screen may claim it; otherwise its address opens. */
export async function openNotification(click: NotificationClick): Promise<void> {
  if (!router) return;
  if (useAppStore().isAuthenticated) {
    const { handOverNotificationClick } = await import("@/core/guests");
    if (await handOverNotificationClick(click)) return;
  }
  const silent = (click.data?.backgroundActions ?? []) as string[];
  if (!click.action || !silent.includes(click.action)) await openAddress(click, router);
}

/** Start-up calls this once: the service worker hands its clicks to the page. */
export function followNotificationClicks(appRouter: Router): void {
  router = appRouter;
  navigator.serviceWorker?.addEventListener("message", ({ data }) => {
    if (data?.type === "notification-click") void openNotification(data);
  });
}
