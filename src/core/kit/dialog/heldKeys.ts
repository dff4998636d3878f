/** Buffers keys typed while a form is being drawn. `release` sends them to the focused field in their order; Escape discards them. */
export function holdKeys(): { release: () => void } {
  let held: string[] = [];
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();

  function onKeydown(event: KeyboardEvent) {
    const { key, ctrlKey, altKey, metaKey } = event;
    if (key === "Escape") held = [];
    // AltGr, which some keyboards need for "@", also reports Ctrl and Alt.
    const isText = key.length === 1 && (!(ctrlKey || altKey || metaKey) || event.getModifierState("AltGraph"));
    if (!isText && !["Backspace", "Enter", "Tab"].includes(key)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (key === "Backspace") held.pop();
    else held.push(key);
  }
  window.addEventListener("keydown", onKeydown, true);

  return {
    release() {
      window.removeEventListener("keydown", onKeydown, true);
      for (const key of held) {
        const field = document.activeElement;
        if (!(field instanceof HTMLElement) || field === document.body) return;
        if (key.length === 1) document.execCommand("insertText", false, key);
        // Replay Enter too, which goes on to the next field.
        else field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
      }
      held = [];
    },
  };
}
