import type { Router } from "vue-router";
import { closeButton } from "@/core/kit/dialog/topWindow";

/** Events by which the browser returns to the page, because a step back has closed a window there. */
const returning = new WeakSet<Event>();
export const hasClosedWindow = (event: Event): boolean => returning.has(event);

/** The browser's Back button closes the window in front, as on any phone, before it leads away from the page below. */
export function backClosesWindow(router: Router): void {
  router.beforeEach((to, from) => {
    // After a step in the history, the browser is there already.
    const isStep = to.path !== from.path && (history.state as { current?: string } | null)?.current === to.fullPath;
    const button = isStep ? closeButton() : undefined;
    if (!button) return true;
    button.click();
    window.addEventListener("popstate", (event) => returning.add(event), { once: true, capture: true });
    return false;
  });
}
