import { onBeforeUnmount } from "vue";

const HOLD_TIME = 750;

/** Detects a long press on an entry; use it as the handler of `pointerdown`. Moving or releasing cancels it. */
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
