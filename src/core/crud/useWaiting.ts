import { onBeforeUnmount, watch } from "vue";

const EVERY = 8_000;

/** While a document waits for its authority, the page looks now and then what became of it. */
export function useWaiting(isWaiting: () => boolean, look: () => Promise<unknown>): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isGone = false;
  const stop = () => clearTimeout(timer);
  async function next() {
    await look();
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
