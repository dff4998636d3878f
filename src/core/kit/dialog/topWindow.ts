import { isShown } from "./focus";

/** All open windows, the front one last. */
export const openWindows = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>("[data-overlay-role=dialog], dialog[open]")].filter(isShown);

/** Closes the front window by its own close button; false if there is none. Questions stay open until they are answered. */
export function closeTopWindow(): boolean {
  const open = openWindows();
  const top = open.find((frame) => frame.contains(document.activeElement)) ?? open.at(-1);
  top?.querySelector<HTMLElement>(".el-dialog__headerbtn")?.click();
  return top !== undefined;
}
