import { onBeforeUnmount } from "vue";

interface Options {
  /** The record is shown and may be edited, but editing has not begun. */
  isShown: () => boolean;
  /** Element of the record's form. */
  root: () => HTMLElement | null;
  /** Takes the current record as unchanged. */
  settleBaseline: () => void;
  recordChanged: () => boolean;
  edit: () => void;
}

/** Starts editing when a window over the record, such as one with further settings, changes it. Otherwise the user would not be asked to save. */
export function useWindowChanges({ isShown, root, settleBaseline, recordChanged, edit }: Options): void {
  /** Whether the event comes from a window of this form; registers in a window handle their own records. */
  function isInWindow({ target }: Event): boolean {
    const page = root();
    const frame = target instanceof Element && target.closest(".el-dialog, [role=dialog]");
    return Boolean(
      frame && page?.isConnected && !frame.contains(page) && !(target as Element).closest("[data-crud-screen]"),
    );
  }
  const before = (event: Event) => void (isShown() && isInWindow(event) && settleBaseline());
  // Compare the record only after the window has handled the click.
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
