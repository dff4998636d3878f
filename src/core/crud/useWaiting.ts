/*
 * Calls `look` eight seconds after waiting begins, and again eight seconds after each finished
 * call while `isWaiting` holds, so that slow answers do not pile up.
 */
import { onBeforeUnmount, watch } from "vue";

const EVERY = 8_000;

/** Polls while a document waits for the authority's answer. */
export function useWaiting(isWaiting: () => boolean, look: () => Promise<unknown>): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isGone = false;
  const stop = () => clearTimeout(timer);
  async function next() {
    await look();
    // Clearing the timer cannot stop a `look` already under way, so both conditions are checked
    // afterwards.
    if (!isGone && isWaiting()) begin();
  }
  function begin() {
    stop();
    timer = setTimeout(() => void next(), EVERY);
  }
  watch(isWaiting, (waits) => (waits ? begin() : stop()), { immediate: true });
  onBeforeUnmount(() => {
    isGone = true;
    stop();
  });
}
