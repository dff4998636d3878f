import { type MaybeRefOrGetter, onActivated, onBeforeUnmount, toValue } from "vue";

/** Messages move on within seconds; nobody watches them more closely than this. */
const PAUSE = 10_000;

/** Asks again and again while somebody sees the element, and at once when he comes back to it. */
export function useFollow(
  element: MaybeRefOrGetter<Element | null | undefined>,
  ask: () => Promise<unknown> | undefined,
) {
  let isAsking = false;

  async function follow() {
    if (isAsking || document.visibilityState === "hidden" || !toValue(element)?.checkVisibility()) return;
    isAsking = true;
    try {
      await ask();
    } catch (error) {
      // What is shown stays, and the next time may go better.
      console.warn("Mensagens não atualizadas:", error);
    }
    isAsking = false;
  }

  const timer = setInterval(follow, PAUSE);
  document.addEventListener("visibilitychange", follow);
  onActivated(follow);
  onBeforeUnmount(() => {
    clearInterval(timer);
    document.removeEventListener("visibilitychange", follow);
  });
}
