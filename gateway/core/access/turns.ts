/**
 * Work that everybody waits for, such as checking a password: who has much of it waiting holds up others for a single piece at most.
 * `most` pieces run at once.
 */
export function makeTurns(most: number) {
  /** By who has asked; whoever was served goes to the end. */
  const waiting = new Map<string, (() => void)[]>();
  let running = 0;
  const next = (): void => {
    const [first] = waiting;
    if (!first || running >= most) return;
    const [sender, [begin, ...rest]] = first;
    waiting.delete(sender);
    if (rest.length) waiting.set(sender, rest);
    running++;
    begin!();
  };
  return async <Result>(sender: string, work: () => Promise<Result>): Promise<Result> => {
    await new Promise<void>((begin) => {
      waiting.set(sender, [...(waiting.get(sender) ?? []), begin]);
      next();
    });
    try {
      return await work();
    } finally {
      running--;
      next();
    }
  };
}
