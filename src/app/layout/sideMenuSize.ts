/*
 * Holds the width of the side menu and whether it is narrow or a drawer. Width and narrowness are
 * read from localStorage at the start and written back on change; the drawer follows the window's
 * width and is not stored.
 */
import { onScopeDispose, ref, watch } from "vue";

export const MIN = 200;
export const MAX = 380;
const DEFAULT = 240;
const STEP = 16;
const WIDTH_KEY = "sidebarWidth";
const NARROW_KEY = "sidebarNarrow";

/**
 * Keeps a width whole and within the limits: 500 becomes 380, 120 becomes 200.
 */
const held = (width: number) => Math.round(Math.max(MIN, Math.min(MAX, width)));

/** How wide the side menu stands on this device. */
export function useSideMenuSize() {
  // A missing or unreadable entry gives 0 or NaN, and so the default.
  const width = ref(held(Number(localStorage.getItem(WIDTH_KEY)) || DEFAULT));
  const isNarrow = ref(localStorage.getItem(NARROW_KEY) === "1");
  watch(isNarrow, (narrow) => localStorage.setItem(NARROW_KEY, narrow ? "1" : ""));

  const small = matchMedia("(max-width: 860px)");
  const isDrawer = ref(small.matches);
  const update = () => (isDrawer.value = small.matches);
  small.addEventListener("change", update);
  onScopeDispose(() => small.removeEventListener("change", update));

  const store = () => localStorage.setItem(WIDTH_KEY, String(width.value));

  // Listens on the window, so the drag goes on when the pointer leaves the handle. One abort
  // removes all three listeners, and the width is stored only at the end.
  function resize(event: PointerEvent) {
    event.preventDefault();
    const [startX, startWidth] = [event.clientX, width.value];
    const drag = new AbortController();
    const listen = <K extends keyof WindowEventMap>(type: K, handler: (event: WindowEventMap[K]) => void) =>
      window.addEventListener(type, handler, { signal: drag.signal });
    const end = () => {
      drag.abort();
      store();
    };
    // Counts from the start of the drag: from 240 at x 250, a move to x 300 gives 290. Going past
    // a limit and back therefore causes no drift.
    listen("pointermove", (move) => (width.value = held(startWidth + move.clientX - startX)));
    listen("pointerup", end);
    listen("pointercancel", end);
  }

  function resizeByKey(event: KeyboardEvent) {
    const step = { ArrowLeft: -STEP, ArrowRight: STEP }[event.key];
    // Other keys stay with the browser.
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    width.value = held(width.value + step);
    store();
  }

  return { width, isNarrow, isDrawer, resize, resizeByKey, MIN, MAX };
}
