import { onBeforeUnmount } from "vue";

interface Options {
  /** A record is shown that the user may change, and nobody writes into it yet. */
  isShown: () => boolean;
  /** The record's part of the page. */
  root: () => HTMLElement | null;
  /** The record as it is now is what "not changed" means. */
  settleBaseline: () => void;
  recordChanged: () => boolean;
  edit: () => void;
}

/**
 * A window over a shown record may write into it, such as one with further settings. That begins the editing, as typing
 * into the record's own fields does; else nobody would know that there is something to save.
 */
export function useWindowChanges({ isShown, root, settleBaseline, recordChanged, edit }: Options): void {
  /** Registers inside a window look after their own records. */
  function isInWindow({ target }: Event): boolean {
    const page = root();
    const frame = target instanceof Element && target.closest(".el-dialog, [role=dialog]");
    return Boolean(
      frame && page?.isConnected && !frame.contains(page) && !(target as Element).closest("[data-crud-screen]"),
    );
  }
  const before = (event: Event) => void (isShown() && isInWindow(event) && settleBaseline());
  // What the window does with the click has happened by then.
  const after = (event: Event) =>
    isShown() && isInWindow(event) && setTimeout(() => isShown() && recordChanged() && edit());

  const listeners = [
    ["pointerdown", before],
    ["keydown", before],
    ["click", after],
    ["input", after],
  ] as const;
  for (const [type, listener] of listeners) document.addEventListener(type, listener, true);
  onBeforeUnmount(() => {
    for (const [type, listener] of listeners) document.removeEventListener(type, listener, true);
  });
}
