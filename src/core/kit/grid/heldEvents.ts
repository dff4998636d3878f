import { afterPaint } from "../afterPaint";

const CONTROLS = "a, button, input, [data-action]";
const EVENTS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"];

/** Finds the element of the real grid that corresponds to one in the static rows. */
function sameIn(frame: HTMLElement, target: HTMLElement): HTMLElement | null {
  const cell = target.closest<HTMLElement>("[data-col]");
  if (!cell) return null;
  const row = cell.parentElement!.dataset.row;
  const column = `[col-id="${CSS.escape(cell.dataset.col!)}"]`;
  const own = frame.querySelector<HTMLElement>(
    row ? `.ag-row[row-id="${CSS.escape(row)}"] ${column}` : `.ag-header-cell${column}`,
  );
  const control = target.closest(CONTROLS);
  const inside =
    control && own?.querySelectorAll<HTMLElement>(CONTROLS)[[...cell.querySelectorAll(CONTROLS)].indexOf(control)];
  return inside || own?.querySelector<HTMLElement>(".ag-header-cell-label") || own;
}

/** Buffers clicks and keys on the static rows in `layer`, and replays them on the grid's rows in `frame`. */
export function holdEvents(layer: HTMLElement, frame: HTMLElement) {
  const missed: Event[] = [];
  const repeated = new WeakSet<Event>();
  let scrolled = 0;
  let isPressed = false;
  const keep = (event: Event) => {
    if (event.type.startsWith("pointer")) isPressed = event.type === "pointerdown";
    if (event instanceof KeyboardEvent) {
      // Leave the browser's own shortcuts alone, such as reloading the page.
      if (event.ctrlKey || event.metaKey || event.altKey || /^(Tab|F5|F1[12])$/.test(event.key)) return;
      event.preventDefault();
    }
    missed.push(event);
    event.stopPropagation();
  };
  for (const type of EVENTS) layer.addEventListener(type, keep);

  /** Buffer shortcuts of the page too: deleting the selection must not run before the click that selects. */
  let isRepeating = false;
  const isOurs = (target: EventTarget | null) =>
    layer.contains(target as Node) || (isRepeating && (target === document.body || frame.contains(target as Node)));
  const keepKey = (event: KeyboardEvent) => void (!repeated.has(event) && isOurs(event.target) && keep(event));
  addEventListener("keydown", keepKey, true);
  layer.addEventListener("wheel", (event) => void (scrolled += event.deltaY), { passive: true });

  /** Replays the events after `giveWay` has removed the layer. */
  async function repeat(giveWay: () => void): Promise<void> {
    const targets = new Map(missed.map((event) => [event, sameIn(frame, event.target as HTMLElement)]));
    giveWay();
    const view = frame.querySelector<HTMLElement>(".ag-grid-viewport");
    if (scrolled > 0 && view) view.scrollTop += scrolled;
    isRepeating = true;
    for (let event = missed.shift(); event; event = missed.shift()) {
      const again = new (event.constructor as typeof Event)(event.type, event);
      repeated.add(again);
      const isKey = event instanceof KeyboardEvent;
      // Wait after a key: the grid updates its focus a moment later.
      if (isKey) await afterPaint();
      const target = isKey ? document.activeElement : targets.get(event);
      target?.dispatchEvent(again);
      // A synthetic event does not move the focus.
      if (event.type === "mousedown") target?.closest<HTMLElement>("[tabindex]")?.focus();
    }
    isRepeating = false;
    removeEventListener("keydown", keepKey, true);
  }

  /** Waits for the end of a click that has begun in the layer. */
  function afterClick(step: () => void): void {
    if (isPressed) addEventListener("pointerup", () => setTimeout(step), { once: true, capture: true });
    else step();
  }

  return { repeat, afterClick };
}
