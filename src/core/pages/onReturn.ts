import { onActivated, onDeactivated, onMounted, onUnmounted } from "vue";

const inSight = new Set<() => unknown>();

/** Runs when the user returns to an open page, whose data others may have changed. */
export function onReturn(work: () => unknown): void {
  let wasAway = false;
  const isSeen = () => void inSight.add(work);
  const isGone = () => void inSight.delete(work);
  onMounted(isSeen);
  onUnmounted(isGone);
  onDeactivated(() => {
    wasAway = true;
    isGone();
  });
  onActivated(() => {
    isSeen();
    if (wasAway) void work();
    wasAway = false;
  });
}

/** Reloads the visible page, after a dialog has changed many records. */
export const renewShown = (): void => inSight.forEach((work) => void work());
