/** Subscribes for the current company, after the first screen has loaded. Returns the function that unsubscribes. */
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
