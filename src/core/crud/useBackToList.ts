import { inject, onBeforeUnmount, type Ref, watch } from "vue";
import { routeLocationKey } from "vue-router";
import { closeTopWindow } from "@/core/kit/dialog/topWindow";
import { hasClosedWindow } from "@/core/pages/backClosesWindow";

interface BackToListOptions {
  /** A record is shown in place of the list. */
  isOpen: Readonly<Ref<boolean>>;
  /** The page is the visible one. */
  isInFront: Readonly<Ref<boolean>>;
  /** Closes the record, unless the user wants to stay. */
  leave: () => Promise<unknown>;
}

/**
 * The browser's Back button leads from an open record to its list. The record gets a history entry of its own with the same address, so the
 * router sees no new page. A record opened by a link has none: there Back leads to the page with the link.
 */
export function useBackToList({ isOpen, isInFront, leave }: BackToListOptions): void {
  const route = inject(routeLocationKey, undefined);
  if (!route) return;
  const isHere = () => isInFront.value && location.pathname === route.path;
  const isEntry = () => Boolean((history.state as { record?: boolean } | null)?.record);
  const addEntry = () => isEntry() || history.pushState({ ...history.state, record: true }, "");
  /** The record was closed on the page, and its history entry is being removed. */
  let isReturning = false;
  /** The user has done something here since the page was shown. */
  let isTouched = false;
  const touch = () => void (isTouched = true);
  watch(isInFront, () => (isTouched = false));

  watch(isOpen, (open) => {
    if (!isHere() || isReturning) return;
    if (open && isTouched) addEntry();
    if (open || !isEntry()) return;
    isReturning = true;
    history.back();
  });

  async function onBack(event: PopStateEvent) {
    if (hasClosedWindow(event)) return;
    const wasReturning = isReturning;
    isReturning = false;
    if (!isHere() || !isOpen.value || isEntry()) return;
    // Close a window over the record first; ignore the event if another record was opened meanwhile.
    if (!wasReturning && !closeTopWindow()) await leave();
    if (isHere() && isOpen.value) addEntry();
  }
  window.addEventListener("popstate", onBack);
  for (const type of ["pointerdown", "keydown"]) window.addEventListener(type, touch, true);
  onBeforeUnmount(() => {
    window.removeEventListener("popstate", onBack);
    for (const type of ["pointerdown", "keydown"]) window.removeEventListener(type, touch, true);
  });
}
