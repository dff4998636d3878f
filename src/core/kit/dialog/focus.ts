const FIELDS = "input:not([type=hidden]), textarea, select, [contenteditable]:not([contenteditable=false])";

/** Seen by the user, and not in a hidden part of the page. */
export const isShown = (element: Element) => element.checkVisibility?.({ visibilityProperty: true }) ?? true;

function isEditable(field: HTMLElement): boolean {
  return (
    field.tabIndex !== -1 &&
    // Fields that are read-only only against autofill ("guarded") can be edited.
    !field.matches(":disabled, [readonly]:not([data-guarded])") &&
    !field.closest(".is-disabled, .is-readonly, [aria-disabled=true], [aria-readonly=true]") &&
    isShown(field)
  );
}

/**
 * Focuses the first editable field, unless the focus is inside already. Numbers are selected, so that typing replaces them; in texts the caret
 * goes to the end. Lookups are skipped, except in forms (`entersLookup`). An element marked `data-first-focus` comes first. Without a field the
 * text gets the focus, so that arrow keys scroll it.
 */
export function focusFirstField(dialog: HTMLElement, body: HTMLElement, entersLookup = false): void {
  const active = document.activeElement;
  // The focus may be on the text if there was no field before.
  if (active && active !== dialog && active !== body && dialog.contains(active)) return;
  const chosen = dialog.querySelector<HTMLElement>("[data-first-focus]");
  const first = chosen
    ? (chosen.querySelector<HTMLElement>(FIELDS) ?? chosen)
    : [...body.querySelectorAll<HTMLElement>(FIELDS)].find(isEditable);
  if (!first) body.focus({ preventScroll: true });
  else if (chosen || entersLookup || !first.classList.contains("lookup-input")) first.focus();
  if (first instanceof HTMLInputElement && first === document.activeElement && first.closest(".f-number"))
    first.select();
}
