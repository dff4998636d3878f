import { onBeforeUnmount } from "vue";

const HOLD_TIME = 750;

/** Handler of `pointerdown` on an entry: reports the entry that was held. Moving or letting go ends it. */
export function longPress(onHold: (index: number, event: PointerEvent) => void) {
  let timer: ReturnType<typeof setTimeout>;
  const end = () => clearTimeout(timer);
  onBeforeUnmount(end);
  return (event: PointerEvent, index: number) => {
    end();
    timer = setTimeout(() => onHold(index, event), HOLD_TIME);
    for (const type of ["pointerup", "pointercancel", "pointermove"])
      window.addEventListener(type, end, { once: true });
  };
}
