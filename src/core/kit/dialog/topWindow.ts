import { isShown } from "./focus";

/** All open windows, the front one last. */
export const openWindows = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>("[data-overlay-role=dialog], dialog[open]")].filter(isShown);

function topWindow(): HTMLElement | undefined {
  const open = openWindows();
  return open.find((frame) => frame.contains(document.activeElement)) ?? open.at(-1);
}

/** The button that closes a window; questions have none. */
export const closeButton = (frame = topWindow()) => frame?.querySelector<HTMLElement>(".el-dialog__headerbtn");

/** Closes the front window by its own close button; false if there is none. Questions stay open until they are answered. */
export function closeTopWindow(): boolean {
  const top = topWindow();
  closeButton(top)?.click();
  return top !== undefined;
}
