/** Node keeps the memory that it once needed, such as for reading all rules at the start. */
import { getHeapStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

const MUCH = 60_000_000;

let collectGarbage: ((options: object) => void) | undefined;

/** Gives back what lies empty. That takes some hundredths of a second, `thoroughly` some tenths. */
export function giveBackMemory({ thoroughly = false } = {}): void {
  const { total_heap_size: held, used_heap_size: used } = getHeapStatistics();
  if (!thoroughly && held - used < MUCH) return;
  if (!collectGarbage) {
    setFlagsFromString("--expose-gc");
    collectGarbage = runInNewContext("gc") as (options: object) => void;
  }
  collectGarbage({ type: "major", ...(thoroughly && { flavor: "last-resort" }) });
}
