import { isShown } from "./focus";
import { openWindows } from "./topWindow";

const MAIN_BUTTON = "[data-main-button], .f-button.is-primary.is-contained";
const BEGINS_ANEW = /^(Incluir|Nov[oa])\b/;

const buttonsOf = (place: Element) => [...place.querySelectorAll<HTMLButtonElement>(MAIN_BUTTON)].filter(isShown);

/** Commits a half-typed tag or choice, as a click on a button would. */
export function settleField(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement)) return;
  field.blur();
  field.focus();
}

/** Clicks the main button of the window in front; false if there is none. */
function finishWindow(frame: Element): boolean {
  const button = buttonsOf(frame).at(-1);
  if (!button) return false;
  settleField();
  // Wait: committing the field may enable the button.
  setTimeout(() => button.click());
  return true;
}

/** Whether Enter makes a new line; in an empty text area it finishes the window. */
const isWriting = (field: Element) => field instanceof HTMLTextAreaElement && field.value.trim() !== "";

/**
 * Global keys: Ctrl+S clicks the main button of the window in front, as does Enter in a field marked `data-enter-action="finish"`; F2 creates
 * something on pages without a register.
 */
export function useMainKeys(): void {
  window.addEventListener("keydown", (event) => {
    const { key, target } = event;
    if (event.defaultPrevented || event.altKey || event.shiftKey || !(target instanceof Element)) return;
    const isSave = (event.ctrlKey || event.metaKey) && key.toLowerCase() === "s";
    // Return early: searching for windows at every key would slow down typing.
    if (!isSave && key !== "Enter" && key !== "F2") return;
    const frame = openWindows().at(-1);
    if (frame) {
      const isEnd = key === "Enter" && target.closest("[data-enter-action=finish]") && !isWriting(target);
      if (!isSave && !isEnd) return;
      event.preventDefault();
      if (!event.repeat) finishWindow(frame);
    } else if (key === "F2" && !event.ctrlKey && !event.metaKey) {
      // Not within an open record, where the button would mean something else.
      const page = target.closest(".crud-detail") ? null : document.getElementById("content");
      const button = page && buttonsOf(page).find(({ textContent }) => BEGINS_ANEW.test(textContent.trim()));
      if (!button) return;
      event.preventDefault();
      if (!event.repeat) button.click();
    }
  });
}
