import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from "vue";

/**
 * Loads a view now, and again soon after it is asked to, such as while somebody types or colleagues change records.
 * While another page is in front it rests, and catches up when it is looked at again.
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
