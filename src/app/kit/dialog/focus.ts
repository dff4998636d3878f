const FIELDS = "input:not([type=hidden]), textarea, select, [contenteditable]:not([contenteditable=false])";

const isShown = (element: HTMLElement) => element.checkVisibility?.({ visibilityProperty: true }) ?? true;

function isEditable(field: HTMLElement): boolean {
  return (
    field.tabIndex !== -1 &&
    !field.matches(":disabled, [readonly]:not([data-guarded]), [aria-disabled=true], [aria-readonly=true]") &&
    !field.closest("[aria-disabled=true], [aria-readonly=true], .is-disabled") &&
    isShown(field)
  );
}

/**
 * Puts the cursor into the first field that can be edited, unless the focus is inside already. A lookup is left alone:
 * its list would open by itself.
 */
export function focusFirstField(dialog: HTMLElement, body: HTMLElement): void {
  const active = document.activeElement;
  if (active && active !== dialog && dialog.contains(active)) return;
  const first = [...body.querySelectorAll<HTMLElement>(FIELDS)].find(isEditable);
  if (first && !first.classList.contains("lookup-input")) first.focus();
}
