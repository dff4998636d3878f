import { getCurrentScope, onScopeDispose, shallowReactive } from "vue";
import { type Failed, tell, type Telling, wordsFor } from "./useWork";

export interface Load {
  isBusy: boolean;
  /** Why the last one failed, where it is told in place. */
  failure: string;
  /**
   * Reads, and takes the answer if nothing newer was asked meanwhile. True once it was taken. `lost` is for what must not
   * stand there any more after a failure: figures of another period would pass for those of this one. A read that keeps
   * its answer itself has no `take`.
   */
  run<T>(read: () => T | Promise<T>, take?: (answer: T) => unknown, options?: LoadOptions): Promise<boolean>;
  /** The question is taken back: what is still on its way no longer counts, nor does what failed. */
  drop(): void;
}

interface LoadOptions {
  failed?: Failed;
  lost?: (failure: unknown) => unknown;
}

/**
 * What a screen reads from the server. Only the newest question counts, and none once the screen is gone:
 * `const load = useLoad()`, then `load.run(() => service.usage(month.value), (answer) => (usage.value = answer))`, with
 * `load.isBusy` and `load.failure` in the template. With a heading, failures are told like those of `useWork`.
 */
export function useLoad(heading = "", telling: Telling = heading ? "alert" : "inPlace"): Load {
  let newest = 0;
  const load: Load = shallowReactive({
    isBusy: false,
    failure: "",
    async run(read, take, { failed = "Não foi possível carregar. Tente de novo.", lost } = {}) {
      const own = ++newest;
      load.isBusy = true;
      load.failure = "";
      try {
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
