import { isShown } from "./focus";
import { openWindows } from "./topWindow";

const MAIN_BUTTON = "[data-main-button], .f-button.is-primary.is-contained";
const BEGINS_ANEW = /^(Incluir|Nov[oa])\b/;

const buttonsOf = (place: Element) => [...place.querySelectorAll<HTMLButtonElement>(MAIN_BUTTON)].filter(isShown);

/** Takes what stands half typed in the field, a tag or a choice, as it happens before a click on a button. */
export function settleField(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement)) return;
  field.blur();
  field.focus();
}

/** Does what a click on the main button of the window in front does. False where it has none. */
function finishWindow(frame: Element): boolean {
  const button = buttonsOf(frame).at(-1);
  if (!button) return false;
  settleField();
  // What was taken from the field may be what the button has waited for.
  setTimeout(() => button.click());
  return true;
}

/** Whoever has written something goes on in the next line; in an empty text Enter means the window. */
const isWriting = (field: Element) => field instanceof HTMLTextAreaElement && field.value.trim() !== "";

/**
 * What the keys do wherever the cursor stands: Ctrl+S presses the main button of the window in front, and so does Enter in
 * a field that is marked `data-enter-action="finish"`; F2 begins something new on a page that is no register.
 */
export function useMainKeys(): void {
  window.addEventListener("keydown", (event) => {
    const { key, target } = event;
    if (event.defaultPrevented || event.altKey || event.shiftKey || !(target instanceof Element)) return;
    const isSave = (event.ctrlKey || event.metaKey) && key.toLowerCase() === "s";
    // Looking for windows takes time, which typing does not have.
    if (!isSave && key !== "Enter" && key !== "F2") return;
    const frame = openWindows().at(-1);
    if (frame) {
      const isEnd = key === "Enter" && target.closest("[data-enter-action=finish]") && !isWriting(target);
      if (!isSave && !isEnd) return;
      event.preventDefault();
      if (!event.repeat) finishWindow(frame);
    } else if (key === "F2" && !event.ctrlKey && !event.metaKey) {
      // In an open record it would be about something else.
      const page = target.closest(".crud-detail") ? null : document.getElementById("content");
      const button = page && buttonsOf(page).find(({ textContent }) => BEGINS_ANEW.test(textContent.trim()));
      if (!button) return;
      event.preventDefault();
      if (!event.repeat) button.click();
    }
  });
}
