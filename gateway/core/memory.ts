/** Node keeps the memory that it once needed, such as for reading all rules at the start. */
import { performance } from "node:perf_hooks";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

let collectGarbage: ((options: object) => void) | undefined;

/** Gives back all that lies empty. That takes some tenths of a second. */
export function giveBackMemory(): void {
  if (!collectGarbage) {
    setFlagsFromString("--expose-gc");
    collectGarbage = runInNewContext("gc") as (options: object) => void;
  }
  collectGarbage({ type: "major", flavor: "last-resort" });
}

const MUCH = 60_000_000;
/** Part of the time in which a process works that is at rest. */
const HARDLY = 0.1;

/** Looks from time to time whether the process rests after work for which it needed much, and gives that back. */
export function giveBackAtRest(interval: number): void {
  let needed = 0;
  let last = performance.eventLoopUtilization();
  const look = () => {
    const now = performance.eventLoopUtilization();
    const { utilization } = performance.eventLoopUtilization(now, last);
    last = now;
    if (utilization > HARDLY || process.memoryUsage.rss() - needed < MUCH) return;
    giveBackMemory();
    needed = process.memoryUsage.rss();
  };
  setInterval(look, interval).unref();
}
