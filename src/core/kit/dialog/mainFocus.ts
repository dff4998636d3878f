import { focusFirstField, isShown } from "./focus";
import { openWindows } from "./topWindow";

const MAIN_FIELDS = "input[data-main-field], [data-main-field] input";
const MAIN_BUTTONS = ".f-button.is-primary.is-contained";

const usable = (place: Element, selector: string) =>
  [...place.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !element.matches(":disabled") && isShown(element),
  );

/** The field in which work goes on, such as that for the next item. It, or an element around it, is marked `data-main-field`. */
export function mainField(place: Element): HTMLElement | undefined {
  // Not on touch screens, where the keyboard would open.
  return matchMedia("(pointer: coarse)").matches ? undefined : usable(place, MAIN_FIELDS)[0];
}

/** Focuses the main field, else the main button, of the window in front or of the page. `closing` is a window that is about to disappear. */
export function focusMain(closing?: Element | null): void {
  const windows = openWindows().filter((frame) => frame !== closing && !closing?.contains(frame));
  const place = windows.at(-1) ?? document.getElementById("content");
  if (!place) return;
  const target = mainField(place) ?? usable(place, MAIN_BUTTONS).at(-1);
  if (target) target.focus({ preventScroll: true });
  else if (windows.length) focusFirstField(place, place.querySelector<HTMLElement>(".f-dialog__content") ?? place);
}

/** Cells of lists, which restore the focus themselves after a redraw. */
const CELLS = "[role=row], [role=gridcell], [role=columnheader]";

/** Whether the focused element was removed, hidden or disabled. Fields are left out: they are only locked during a request. */
const isGone = (element: HTMLElement) =>
  !element.matches(CELLS) && (!element.isConnected || !isShown(element) || element.matches("button:disabled"));

/** Moves the focus on when its element disappears; otherwise typed or scanned input would be lost. A click beside a field is left alone. */
export function keepFocus(): void {
  let last: HTMLElement | undefined;
  const settle = () => {
    if (document.activeElement !== document.body || !last || !isGone(last)) return;
    last = undefined;
    focusMain();
  };
  document.addEventListener("focusin", ({ target }) => (last = target as HTMLElement));
  // Wait a moment: many screens set the focus themselves after drawing.
  document.addEventListener("focusout", ({ relatedTarget }) => relatedTarget || setTimeout(settle, 80));
  // Some browsers send no event when an element is removed: check again at the next key, which then still reaches the new field.
  document.addEventListener("keydown", settle, true);
}
