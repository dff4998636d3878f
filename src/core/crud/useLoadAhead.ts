import { nextTick } from "vue";

/** Pages loaded ahead of the visible rows, so that fast scrolling does not reach the end. */
const PAGES_AHEAD = 8;

/** Loads further pages while the list scrolls. Goes on the element around the list, as a capturing scroll listener. */
export function useLoadAhead(more: () => Promise<void>, isComplete: () => boolean) {
  let isRunning = false;

  async function fill(view: HTMLElement) {
    const isNear = () => view.scrollHeight - view.scrollTop - view.clientHeight < PAGES_AHEAD * view.clientHeight;
    while (isNear() && !isComplete() && view.isConnected) {
      const height = view.scrollHeight;
      await more();
      // Wait for the grid to take its new height.
      await nextTick();
      await new Promise(requestAnimationFrame);
      if (view.scrollHeight === height) return;
    }
  }

  return async function onScroll(event: Event): Promise<void> {
    const view = event.target as HTMLElement;
    if (isRunning || view.scrollTop === 0) return;
    isRunning = true;
    try {
      await fill(view);
    } finally {
      isRunning = false;
    }
  };
}
