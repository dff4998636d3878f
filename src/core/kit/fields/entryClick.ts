/** The click that enters a field selects what stands there, so that typing replaces it; later ones set the cursor. */
export function entryClick(select: () => void) {
  let isEntering = false;
  return {
    onFocus: () => void (isEntering = true),
    onClick({ target }: MouseEvent) {
      const { selectionStart, selectionEnd, value } = target as HTMLInputElement;
      const isMarking = selectionStart !== selectionEnd && (selectionStart !== 0 || selectionEnd !== value?.length);
      // A click into a selection takes it away a moment later.
      if (isEntering && !isMarking) setTimeout(select);
      isEntering = false;
    },
  };
}
