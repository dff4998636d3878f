/** The keys of the counter. The browser has other plans for some of them, so it never gets to see them. */
import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from "vue";

export interface PdvKey {
  key: string;
  caption: string;
  run: () => unknown;
  /** What the key switches is on. */
  isOn?: boolean;
  /** Whether the key is available; missing: always. */
  when?: boolean;
}

export const atalhosResumo = (keys: readonly PdvKey[]): string =>
  [
    ...keys.filter(({ when }) => when !== false).map(({ key, caption }) => `${key} ${caption}`),
    "Esc Fechar janela",
  ].join("\n");

/** Whether a dialog is open, not counting one that is just fading out. */
const isDialogOpen = () =>
  [...document.querySelectorAll('[data-overlay-role="dialog"], [role="alertdialog"], dialog[open]')].some(
    (dialog) => dialog.checkVisibility() && !dialog.closest("[class*=-leave-active]"),
  );

/** A lookup opens its register with F3. */
const isLookups = ({ key, target }: KeyboardEvent) =>
  key === "F3" && target instanceof Element && target.matches(".lookup-input, .lookup-input *");

/** What is typed or scanned while a button, a field that nobody sees or nothing at all has the focus. */
function meetsNoField({ key, ctrlKey, altKey, metaKey, target }: KeyboardEvent): boolean {
  if (key.length !== 1 || key === " " || ctrlKey || altKey || metaKey) return false;
  const field = (target as Element).closest?.("input, textarea, select, [contenteditable], [role=menu], [popover]");
  return !field?.checkVisibility();
}

/** A finished paper lies over the till, and nobody is changing its layout. */
const isOverPaper = (target: Element) => target.closest?.(".print-dialog")?.querySelector(".layout-editor") === null;

/** `focusEntry`: where the next item is typed. `leavePaper`: the same, where a finished sale's paper lies over it. */
export function usePdvKeys(
  keys: () => readonly PdvKey[],
  focusEntry: () => void,
  leavePaper: (key: string) => void,
): void {
  function onKeydown(event: KeyboardEvent) {
    if (meetsNoField(event)) {
      if (!isDialogOpen()) focusEntry();
      else if (isOverPaper(event.target as Element)) {
        event.preventDefault();
        leavePaper(event.key);
      }
      return;
    }
    if (
      !/^F([1-9]|10)$/.test(event.key) ||
      event.ctrlKey ||
      event.altKey ||
      event.metaKey ||
      event.shiftKey ||
      isLookups(event)
    )
      return;
    event.preventDefault();
    if (event.repeat || isDialogOpen()) return;
    // The register screens have uses of their own for these keys.
    event.stopPropagation();
    void keys()
      .find(({ key, when }) => key === event.key && when !== false)
      ?.run();
  }
  const start = () => addEventListener("keydown", onKeydown, true);
  const stop = () => removeEventListener("keydown", onKeydown, true);
  onMounted(start);
  onActivated(start);
  onDeactivated(stop);
  onBeforeUnmount(stop);
}
