/** Window in which the first click of a series fell. */
let first: Element | null = null;

function onMouse(event: MouseEvent) {
  if (event.type === "mousedown" && event.detail <= 1) first = (event.target as Element).closest("[data-overlay-role]");
  if (event.detail <= 1 || !first || (first.isConnected && (first.checkVisibility?.() ?? true))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** The second click of a double click belongs to the window that the first one closed, and not to what lies behind it. */
export function holdSecondClicks(): void {
  for (const type of ["mousedown", "mouseup", "click", "dblclick"] as const)
    window.addEventListener(type, onMouse, true);
}
