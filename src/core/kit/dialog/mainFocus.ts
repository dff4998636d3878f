import { focusFirstField, isShown } from "./focus";
import { openWindows } from "./topWindow";

const MAIN_FIELDS = "input[data-main-field], [data-main-field] input";
const MAIN_BUTTONS = ".f-button.is-primary.is-contained";

const usable = (place: Element, selector: string) =>
  [...place.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !element.matches(":disabled") && isShown(element),
  );

/** The field in which the work of a screen goes on, such as that of the next item: it, or what is around it, is marked `data-main-field`. */
export function mainField(place: Element): HTMLElement | undefined {
  // On a phone the keyboard would jump up.
  return matchMedia("(pointer: coarse)").matches ? undefined : usable(place, MAIN_FIELDS)[0];
}

/**
 * Puts the focus where people go on: into the main field, else on the main button, in the window in front or on the
 * page. `closing`: a window that is on its way out.
 */
export function focusMain(closing?: Element | null): void {
  const windows = openWindows().filter((frame) => frame !== closing && !closing?.contains(frame));
  const place = windows.at(-1) ?? document.getElementById("content");
  if (!place) return;
  const target = mainField(place) ?? usable(place, MAIN_BUTTONS).at(-1);
  if (target) target.focus({ preventScroll: true });
  else if (windows.length) focusFirstField(place, place.querySelector<HTMLElement>(".f-dialog__content") ?? place);
}

/** Lists draw their rows anew, and find the focus again by themselves. */
const CELLS = "[role=row], [role=gridcell], [role=columnheader]";

/** The element was removed, hidden, or is a button that can no longer be pressed. Fields that wait for an answer come back. */
const isGone = (element: HTMLElement) =>
  !element.matches(CELLS) && (!element.isConnected || !isShown(element) || element.matches("button:disabled"));

/**
 * When the element that had the focus is gone, what is typed or scanned next would reach nobody. Whoever clicks beside a
 * field has left it himself.
 */
export function keepFocus(): void {
  let last: HTMLElement | undefined;
  const settle = () => {
    if (document.activeElement !== document.body || !last || !isGone(last)) return;
    last = undefined;
    focusMain();
  };
  document.addEventListener("focusin", ({ target }) => (last = target as HTMLElement));
  // Many screens know themselves where to go on, once they are drawn.
  document.addEventListener("focusout", ({ relatedTarget }) => relatedTarget || setTimeout(settle, 80));
  // Some browsers say nothing when an element is removed. The key still reaches what takes the focus now.
  document.addEventListener("keydown", settle, true);
}
