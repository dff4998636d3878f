/*
 * Turns mouse presses on grid rows into drag and drop. A press installs listeners on the whole
 * document and a scroll timer, pointer moves look up the row under the mouse and ask `canDrop`,
 * and the release hands the last permitted place to `drop`. The state of one drag lives in the
 * closure of its press, while the marker element and `stop`, which ends the drag under way, are
 * shared by the composable. The root element must exist when the component is mounted, because the
 * press listener is attached only then.
 */
import { onBeforeUnmount, onMounted } from "vue";
import type { DropZone } from "./tree";

interface TreeDrag {
  root: () => HTMLElement | undefined;
  isOn: () => boolean;
  /** Whether the row may be dropped there. */
  canDrop: (moved: string, target: string, zone: DropZone) => boolean;
  drop: (moved: string, target: string, zone: DropZone) => void;
}

/** A press that moves less than this, in pixels, is still a click. */
const REST = 6;
/** Distance from the edge at which the list scrolls while dragging. */
const EDGE = 36;
const STEP = 10;

/** Lets the mouse drag tree rows onto another row or between two. Touch screens, where dragging scrolls, have other ways. */
export function useTreeDrag({ root, isOn, canDrop, drop }: TreeDrag): void {
  const mark = document.createElement("div");
  mark.className = "f-tree__drop";
  let stop: (() => void) | undefined;

  const rowAt = (element: Element | null) => element?.closest<HTMLElement>(".ag-row[row-id]") ?? undefined;

  function placeAt(x: number, y: number): { row: HTMLElement; target: string; zone: DropZone } | undefined {
    const row = rowAt(document.elementFromPoint(x, y));
    if (!row || !root()?.contains(row)) return undefined;
    const { top, height } = row.getBoundingClientRect();
    const part = (y - top) / height;
    // The outer 28% on either side mean before and after. In a row 40 pixels high, 10 pixels down
    // gives 0.25 and "before", 20 gives 0.5 and "into", 30 gives 0.75 and "after".
    return { row, target: row.getAttribute("row-id")!, zone: part < 0.28 ? "before" : part > 0.72 ? "after" : "into" };
  }

  function show(row: HTMLElement, zone: DropZone) {
    const frame = root()!;
    const [box, outer] = [row.getBoundingClientRect(), frame.getBoundingClientRect()];
    mark.classList.toggle("is-into", zone === "into");
    Object.assign(mark.style, {
      top: `${(zone === "after" ? box.bottom : box.top) - outer.top}px`,
      height: zone === "into" ? `${box.height}px` : "0",
    });
    frame.append(mark);
  }

  function begin(event: PointerEvent) {
    const row = event.target instanceof Element ? rowAt(event.target) : undefined;
    if (
      !isOn() ||
      !row ||
      event.button !== 0 ||
      event.pointerType !== "mouse" ||
      (event.target as Element).closest("[data-action], a, input, button")
    )
      return;
    const moved = row.getAttribute("row-id")!;
    let place: ReturnType<typeof placeAt>;
    let isDragging = false;
    let last = event;
    const move = (now: PointerEvent) => {
      last = now;
      // Once the limit is passed the drag stays on, even when the mouse returns to its start. 4
      // pixels across and 5 down make about 6.4, which is enough.
      isDragging ||= Math.hypot(last.clientX - event.clientX, last.clientY - event.clientY) > REST;
      if (isDragging) follow(last);
    };
    const follow = ({ clientX, clientY }: PointerEvent) => {
      document.body.classList.add("is-dragging-row");
      getSelection()?.removeAllRanges();
      const found = placeAt(clientX, clientY);
      // A refused place is forgotten, so a release there drops nothing.
      place = found && canDrop(moved, found.target, found.zone) ? found : undefined;
      if (place) show(place.row, place.zone);
      else mark.remove();
    };
    const scroller = setInterval(() => {
      const view = root()?.querySelector(".ag-body-viewport");
      if (!isDragging || !view) return;
      const { top, bottom } = view.getBoundingClientRect();
      const by = last.clientY < top + EDGE ? -STEP : last.clientY > bottom - EDGE ? STEP : 0;
      if (!by) return;
      view.scrollTop += by;
      // The rows move under a resting mouse, which sends no event, so the place is worked out
      // again from the last known position.
      follow(last);
    }, 30);
    const end = () => {
      // Cleaning up leaves `place` alone, so it can still be read for the drop.
      stop?.();
      if (place) drop(moved, place.target, place.zone);
    };
    const onKey = ({ key }: KeyboardEvent) => key === "Escape" && stop?.();
    stop = () => {
      clearInterval(scroller);
      document.removeEventListener("pointermove", move);
      document.removeEventListener("pointerup", end);
      document.removeEventListener("pointercancel", stop!);
      document.removeEventListener("keydown", onKey, true);
      document.body.classList.remove("is-dragging-row");
      mark.remove();
      stop = undefined;
    };
    document.addEventListener("pointermove", move);
    document.addEventListener("pointerup", end);
    document.addEventListener("pointercancel", stop);
    document.addEventListener("keydown", onKey, true);
  }

  let frame: HTMLElement | undefined;
  onMounted(() => {
    // Kept so that the listener is later removed from the same element, whatever `root` returns by
    // then.
    frame = root();
    frame?.addEventListener("pointerdown", begin);
  });
  onBeforeUnmount(() => {
    stop?.();
    frame?.removeEventListener("pointerdown", begin);
  });
}
