import { afterPaint } from "../afterPaint";

const CONTROLS = "a, button, input, [data-action]";
const EVENTS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"];

/** The place in the grid's own rows that stands for one in the first rows. */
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

/** Keeps what a person does to the first rows in `layer`, and does it to the grid's own rows in `frame` later. */
export function holdEvents(layer: HTMLElement, frame: HTMLElement) {
  const missed: Event[] = [];
  const repeated = new WeakSet<Event>();
  let scrolled = 0;
  let isPressed = false;
  const keep = (event: Event) => {
    if (event.type.startsWith("pointer")) isPressed = event.type === "pointerdown";
    if (event instanceof KeyboardEvent) {
      // The browser's own, such as reloading the page.
      if (event.ctrlKey || event.metaKey || event.altKey || /^(Tab|F5|F1[12])$/.test(event.key)) return;
      event.preventDefault();
    }
    missed.push(event);
    event.stopPropagation();
  };
  for (const type of EVENTS) layer.addEventListener(type, keep);

  /** Commands of the whole page, such as deleting what is selected, must not run before the click that selects it. */
  let isRepeating = false;
  const isOurs = (target: EventTarget | null) =>
    layer.contains(target as Node) || (isRepeating && (target === document.body || frame.contains(target as Node)));
  const keepKey = (event: KeyboardEvent) => void (!repeated.has(event) && isOurs(event.target) && keep(event));
  addEventListener("keydown", keepKey, true);
  layer.addEventListener("wheel", (event) => void (scrolled += event.deltaY), { passive: true });

  /** Once `giveWay` has taken the layer away. */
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
      // A key goes on from where the one before has led, which the grid knows a moment later.
      if (isKey) await afterPaint();
      const target = isKey ? document.activeElement : targets.get(event);
      target?.dispatchEvent(again);
      // A repeated event moves no focus by itself.
      if (event.type === "mousedown") target?.closest<HTMLElement>("[tabindex]")?.focus();
    }
    isRepeating = false;
    removeEventListener("keydown", keepKey, true);
  }

  /** A click that has begun in the layer ends there. */
  function afterClick(step: () => void): void {
    if (isPressed) addEventListener("pointerup", () => setTimeout(step), { once: true, capture: true });
    else step();
  }

  return { repeat, afterClick };
}
