import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from "vue";

/**
 * Loads a view now, and again with a debounce when asked to, such as while somebody types or colleagues change records. Behind another page it
 * pauses, and reloads when shown again.
 */
export function useQuietLoading(load: () => unknown, onReturn?: () => unknown): (pause: number) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isShown = true;
  let isOutdated = false;
  onMounted(load);
  onBeforeUnmount(() => clearTimeout(timer));
  onDeactivated(() => (isShown = false));
  onActivated(() => {
    isShown = true;
    if (isOutdated) load();
    else onReturn?.();
    isOutdated = false;
  });
  return (pause) => {
    clearTimeout(timer);
    timer = setTimeout(() => (isShown ? load() : (isOutdated = true)), pause);
  };
}
