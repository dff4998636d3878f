/** Returns unused memory to the system, which Node would keep, such as that needed for reading all rules at the start. */
import { performance } from "node:perf_hooks";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

let collectGarbage: ((options: object) => void) | undefined;

/** Runs the garbage collector, which takes some tenths of a second. */
export function giveBackMemory(): void {
  if (!collectGarbage) {
    setFlagsFromString("--expose-gc");
    collectGarbage = runInNewContext("gc") as (options: object) => void;
  }
  collectGarbage({ type: "major", flavor: "last-resort" });
}

const MUCH = 60_000_000;
/** Load of the event loop up to which the process counts as idle. */
const HARDLY = 0.1;

/** Checks regularly whether the process is idle after work that needed much memory, and returns that. */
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
