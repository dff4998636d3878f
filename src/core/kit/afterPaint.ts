/**
 * Resolves once the browser has drawn the page. Moving the focus measures the page, which would hold back the rows or
 * the form that the user waits for.
 */
export const afterPaint = (): Promise<void> =>
  new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    // No frames come while the page is in the background.
    setTimeout(resolve, 100);
  });
