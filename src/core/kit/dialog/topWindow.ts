/** Closes the window in front as its own button does; false when none is open. A question stays until it is answered. */
export function closeTopWindow(): boolean {
  const open = [...document.querySelectorAll<HTMLElement>("[data-overlay-role=dialog], dialog[open]")].filter((frame) => frame.checkVisibility());
  const top = open.find((frame) => frame.contains(document.activeElement)) ?? open.at(-1);
  top?.querySelector<HTMLElement>(".el-dialog__headerbtn")?.click();
  return top !== undefined;
}
