import { isShown } from "@/core/kit/dialog/focus";
import { openWindows } from "@/core/kit/dialog/topWindow";

const GAP = 8;
/** A bar that begins further down is one at the foot, such as that of the till on a phone. */
const FOOT = 0.6;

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
  return Math.max(GAP, Math.min(Math.max(start, ...ends) + GAP, innerHeight - height - GAP));
}
