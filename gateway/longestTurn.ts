/** For tests: how long everybody else waits while something is at work, on a machine of any speed and however busy it is. */
import { setImmediate as breath } from "node:timers/promises";

const spent = () => {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
};

const numbers = Array.from({ length: 200_000 }, (_, index) => index * 7.25);

/** What writing and reading 200,000 numbers takes here, which is some 20 ms in 2026. */
function unit(): number {
  const times = Array.from({ length: 5 }, () => {
    const before = spent();
    JSON.parse(JSON.stringify(numbers));
    return spent() - before;
  });
  return times.toSorted((one, other) => one - other)[2]!;
}

/** The longest time, in milliseconds of such a machine, in which this thread heard nobody. */
export async function longestTurn(work: () => Promise<unknown>): Promise<number> {
  const measure = 20 / unit();
  let longest = 0;
  let isDone = false;
  const ended = work().finally(() => (isDone = true));
  for (let before = spent(); !isDone;) {
    await breath();
    const now = spent();
    longest = Math.max(longest, now - before);
    before = now;
  }
  await ended;
  return longest * measure;
}
