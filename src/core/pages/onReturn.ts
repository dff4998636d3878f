import { onActivated, onDeactivated } from "vue";

/** Runs when the user comes back to a page that has stayed open, where others may have changed what it shows. */
export function onReturn(work: () => unknown): void {
  let wasAway = false;
  onDeactivated(() => void (wasAway = true));
  onActivated(() => {
    if (wasAway) void work();
    wasAway = false;
  });
}
