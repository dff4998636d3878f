import { isShown } from "./focus";

/** Open windows, the one in front last. */
export const openWindows = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>("[data-overlay-role=dialog], dialog[open]")].filter(isShown);

/** Closes the window in front as its own button does; false when none is open. A question stays until it is answered. */
export function closeTopWindow(): boolean {
  const open = openWindows();
  const top = open.find((frame) => frame.contains(document.activeElement)) ?? open.at(-1);
  top?.querySelector<HTMLElement>(".el-dialog__headerbtn")?.click();
  return top !== undefined;
}
