/**
 * People type on while a form is still being drawn. Until `release`, keys reach nobody; then they go, in their order, into
 * the field that has the cursor. Escape gives up what was typed.
 */
export function holdKeys(): { release: () => void } {
  let held: string[] = [];
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();

  function onKeydown(event: KeyboardEvent) {
    const { key, ctrlKey, altKey, metaKey } = event;
    if (key === "Escape") held = [];
    // Signs such as "@" come with AltGr on some keyboards.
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
        // Enter goes to the next field as well.
        else field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
      }
      held = [];
    },
  };
}
