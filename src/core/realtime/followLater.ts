/** Follows something of the current company, but lets the screen that the user waits for come first. Returns what ends it. */
export function followLater(follow: () => Promise<() => void>): () => void {
  let hasEnded = false;
  let stop: (() => void) | undefined;
  const start = setTimeout(async () => {
    stop = await follow();
    if (hasEnded) stop();
  }, 1000);
  return () => {
    hasEnded = true;
    clearTimeout(start);
    stop?.();
  };
}
