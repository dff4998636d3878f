/** Puts a text into a text area, where its cursor is or was, as if it had been typed. */
export function insertText(area: HTMLTextAreaElement | undefined, text: string): void {
  if (!area) return;
  area.setRangeText(text, area.selectionStart, area.selectionEnd, "end");
  area.dispatchEvent(new Event("input", { bubbles: true }));
  area.focus();
}
