/** The window in which the first click of a double click was made. */
let first: Element | null = null;

function onMouse(event: MouseEvent) {
  if (event.type === "mousedown" && event.detail <= 1) first = (event.target as Element).closest("[data-overlay-role]");
  if (event.detail <= 1 || !first || (first.isConnected && (first.checkVisibility?.() ?? true))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Ignores the second click of a double click if the first one closed a window: it would hit what lies behind. */
export function holdSecondClicks(): void {
  for (const type of ["mousedown", "mouseup", "click", "dblclick"] as const)
    window.addEventListener(type, onMouse, true);
}
