import { getCurrentScope, onScopeDispose, shallowReactive } from "vue";
import { whenShown } from "./drawnAhead";
import { type Failed, tell, type Telling, wordsFor } from "./useWork";

export interface Load {
  isBusy: boolean;
  /** Message of the last failure, if it is shown in place. */
  failure: string;
  /**
   * Loads and passes the answer to `take`, unless a newer call was made meanwhile. True if it was taken. `lost` clears what must not stay after a
   * failure, such as figures of another period. Without `take`, `read` stores the answer itself.
   */
  run<T>(read: () => T | Promise<T>, take?: (answer: T) => unknown, options?: LoadOptions): Promise<boolean>;
  /** Cancels: ignores the running call, and clears the failure. */
  drop(): void;
}

interface LoadOptions {
  failed?: Failed;
  lost?: (failure: unknown) => unknown;
}

/**
 * Loads data for a screen. Only the latest call counts, and none after the screen is closed: `const load = useLoad()`, then `load.run(() =>
 * service.usage(month.value), (answer) => (usage.value = answer))`, with `load.isBusy` and `load.failure` in the template. With a heading,
 * failures are shown like those of `useWork`.
 */
export function useLoad(heading = "", telling: Telling = heading ? "alert" : "inPlace"): Load {
  let newest = 0;
  const shown = whenShown();
  const load: Load = shallowReactive({
    isBusy: false,
    failure: "",
    async run(read, take, { failed = "Não foi possível carregar. Tente de novo.", lost } = {}) {
      const own = ++newest;
      load.isBusy = true;
      load.failure = "";
      try {
        const waiting = shown();
        if (waiting) {
          await waiting;
          if (own !== newest) return false;
        }
        const answer = await read();
        if (own !== newest) return false;
        take?.(answer);
        return true;
      } catch (failure) {
        if (own !== newest) return false;
        lost?.(failure);
        if (telling === "inPlace") load.failure = wordsFor(failure, failed);
        else tell(telling, heading, failure, failed);
        return false;
      } finally {
        if (own === newest) load.isBusy = false;
      }
    },
    drop() {
      newest++;
      load.isBusy = false;
      load.failure = "";
    },
  });
  if (getCurrentScope()) onScopeDispose(load.drop);
  return load;
}
