/** Resolves after the browser has painted. Moving the focus earlier would force a layout, and delay what the user waits for. */
export const afterPaint = (): Promise<void> =>
  new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    // Fallback: in the background there are no animation frames.
    setTimeout(resolve, 100);
  });
