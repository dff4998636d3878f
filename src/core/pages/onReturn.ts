import { onActivated, onDeactivated, onMounted, onUnmounted } from "vue";

const inSight = new Set<() => unknown>();

/** Runs when the user comes back to a page that has stayed open, where others may have changed what it shows. */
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

/** Renews the page in sight, after a dialog over it has changed much of what there is. */
export const renewShown = (): void => inSight.forEach((work) => void work());
