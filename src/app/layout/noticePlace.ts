import { isShown } from "@/core/kit/dialog/focus";
import { openWindows } from "@/core/kit/dialog/topWindow";

const GAP = 8;
/** Bars that begin below this part of the window's height are at its foot, such as that of the till on a phone. */
const FOOT = 0.6;

const CONTROLS = "button, input, select, textarea, [role=button], [role=combobox], [role=tab]";

/** The first place from `start` on where the box covers nothing that people press or fill in; else `start` itself. */
function freePlace(start: number, { left, height }: { left: number; height: number }): number {
  const last = innerHeight - height - GAP;
  const taken = [...(openWindows().at(-1) ?? document).querySelectorAll(CONTROLS)]
    .filter((control) => !control.closest(".toasts"))
    .map((control) => control.getBoundingClientRect())
    .filter(({ right, bottom, width }) => width > 0 && right > left && bottom > start)
    .sort((one, other) => one.top - other.top);
  let place = start;
  for (const { top, bottom } of taken) if (top < place + height + GAP && bottom > place) place = bottom + GAP;
  return place <= last ? place : start;
}

/** Smallest width in which a notice can be read. */
const NARROWEST = 200;

/** The room beside the window in front, where notices stand so that they cover nothing of it; nothing where it is too little. */
export function roomBesideWindow(): number | undefined {
  const frame = openWindows().at(-1);
  const room = frame ? innerWidth - frame.getBoundingClientRect().right - 2 * GAP : 0;
  return room >= NARROWEST ? room : undefined;
}

let known: { box?: HTMLElement | null; key: string; place: number } = { key: "", place: 0 };

/**
 * How far down notices stand, at the right edge: below the bars of the page (`data-bar`), whose buttons people need next,
 * and below the corner in which the window in front is closed.
 */
export function topOfNotices(box: HTMLElement | null): number {
  const { width = 0, height = 0 } = box?.getBoundingClientRect() ?? {};
  const header = openWindows().at(-1)?.querySelector(":scope > .el-dialog__header");
  const bars = [...document.querySelectorAll("#content [data-bar]")].filter(isShown).concat(header ?? []);
  const start = document.getElementById("content")?.getBoundingClientRect().top ?? 0;
  const ends = bars
    .map((bar) => bar.getBoundingClientRect())
    .filter(({ top, right }) => top < FOOT * innerHeight && right > innerWidth - width - GAP)
    .map(({ bottom }) => bottom);
  const below = Math.max(GAP, Math.min(Math.max(start, ...ends) + GAP, innerHeight - height - GAP));
  if (!height) return below;
  // Work out the place once for each notice and window: a notice must not move while somebody reads it.
  const key = [below, height, innerWidth, innerHeight, openWindows().length].map(Math.round).join();
  if (box !== known.box || key !== known.key)
    known = { box, key, place: freePlace(below, { left: innerWidth - width - GAP, height }) };
  return known.place;
}
