const FIELDS = "input:not([type=hidden]), textarea, select, [contenteditable]:not([contenteditable=false])";

/** Seen by the user, and not in a hidden part of the page. */
export const isShown = (element: Element) => element.checkVisibility?.({ visibilityProperty: true }) ?? true;

function isEditable(field: HTMLElement): boolean {
  return (
    field.tabIndex !== -1 &&
    // A field that only keeps the browser from filling it in ("guarded") can be entered.
    !field.matches(":disabled, [readonly]:not([data-guarded])") &&
    !field.closest(".is-disabled, .is-readonly, [aria-disabled=true], [aria-readonly=true]") &&
    isShown(field)
  );
}

/**
 * Puts the cursor into the first field that can be edited, unless the focus is inside already. What is typed there takes
 * the place of a number, but goes on behind a text. A dialog leaves a lookup alone, a form `entersLookup`. What is
 * marked `data-first-focus`, a button or any field, comes before all others. Without a field the text itself takes the
 * focus, so that the arrow keys scroll it.
 */
export function focusFirstField(dialog: HTMLElement, body: HTMLElement, entersLookup = false): void {
  const active = document.activeElement;
  // The text has it where no field was there yet.
  if (active && active !== dialog && active !== body && dialog.contains(active)) return;
  const chosen = dialog.querySelector<HTMLElement>("[data-first-focus]");
  if (chosen) return (chosen.querySelector<HTMLElement>(FIELDS) ?? chosen).focus();
  const first = [...body.querySelectorAll<HTMLElement>(FIELDS)].find(isEditable);
  if (!first) body.focus({ preventScroll: true });
  else if (entersLookup || !first.classList.contains("lookup-input")) first.focus();
  if (first instanceof HTMLInputElement && first === document.activeElement && first.closest(".f-number"))
    first.select();
}
