/** For tests: how long a piece of work blocks the event loop, independent of the machine's speed and load. */
import { setImmediate as breath } from "node:timers/promises";

const spent = () => {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
};

const numbers = Array.from({ length: 200_000 }, (_, index) => index * 7.25);

/** The time for writing and reading 200,000 numbers on this machine; some 20 ms on a usual one. */
function unit(): number {
  const times = Array.from({ length: 5 }, () => {
    const before = spent();
    JSON.parse(JSON.stringify(numbers));
    return spent() - before;
  });
  return times.toSorted((one, other) => one - other)[2]!;
}

/**
 * The longest blocking of the event loop, in milliseconds; of a usual machine, where this one is slower. What works in portions takes as long for
 * each on a quick one.
 */
export async function longestTurn(work: () => Promise<unknown>): Promise<number> {
  const measure = Math.min(1, 20 / unit());
  let longest = 0;
  let isDone = false;
  // Work may begin at once, before anybody has had a turn.
  let before = spent();
  const ended = work().finally(() => (isDone = true));
  while (!isDone) {
    await breath();
    const now = spent();
    longest = Math.max(longest, now - before);
    before = now;
  }
  await ended;
  return longest * measure;
}
