import { inject, onBeforeUnmount, type Ref, watch } from "vue";
import { routeLocationKey } from "vue-router";
import { closeTopWindow } from "@/core/kit/dialog/topWindow";

interface BackToListOptions {
  /** A record has taken the place of the list. */
  isOpen: Readonly<Ref<boolean>>;
  /** The page is the one in sight. */
  isInFront: Readonly<Ref<boolean>>;
  /** Leaves the record, unless the user wants to stay. */
  leave: () => Promise<unknown>;
}

/**
 * The browser's Back button leads from an open record to its list. The record has an entry of its own in the history,
 * with the same address: the router sees no other page. A record that the page itself opened, such as the one that a link
 * asked for, has none: from there Back leads to where the link stood.
 */
export function useBackToList({ isOpen, isInFront, leave }: BackToListOptions): void {
  const route = inject(routeLocationKey, undefined);
  if (!route) return;
  const isHere = () => isInFront.value && location.pathname === route.path;
  const isEntry = () => Boolean((history.state as { record?: boolean } | null)?.record);
  const addEntry = () => isEntry() || history.pushState({ ...history.state, record: true }, "");
  /** The record was closed on the page, and its entry is on its way out. */
  let isReturning = false;
  /** Somebody has done something here since the page came to the front. */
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

  async function onBack() {
    const wasReturning = isReturning;
    isReturning = false;
    if (!isHere() || !isOpen.value || isEntry()) return;
    // Another record was opened meanwhile; or a window over the record is what the user wants to leave.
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
