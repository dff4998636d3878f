/** Selects the whole text on the click that enters the field, so that typing replaces it; later clicks set the caret. */
export function entryClick(select: () => void) {
  let isEntering = false;
  return {
    onFocus: () => void (isEntering = true),
    onClick({ target }: MouseEvent) {
      const { selectionStart, selectionEnd, value } = target as HTMLInputElement;
      const isMarking = selectionStart !== selectionEnd && (selectionStart !== 0 || selectionEnd !== value?.length);
      // Select after the click: the browser clears a selection that is clicked into.
      if (isEntering && !isMarking) setTimeout(select);
      isEntering = false;
    },
  };
}
