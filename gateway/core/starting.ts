import type { Store } from "./store.ts";

type Work = (store: Store) => void | Promise<void>;
const works: Work[] = [];

/** What a module does with the stored data at each start, before the first call is answered. Keep it to milliseconds. */
export const atStart = (work: Work): void => void works.push(work);

export async function prepareData(store: Store): Promise<void> {
  for (const work of works) await work(store);
}

const clockWorks: Work[] = [];

/** What a module looks after each minute while the gateway runs, and once at its start: plans that are due. */
export const everyMinute = (work: Work): void => void clockWorks.push(work);

/** Returns the call that stops it, and that ends when the work which runs has ended. */
export function startClock(store: Store): () => Promise<void> {
  let isBusy = false;
  const tick = async () => {
    isBusy = true;
    for (const work of clockWorks) {
      // What is cut off when the gateway closes goes on at the next start.
      if (!store.isOpen) break;
      try {
        await work(store);
      } catch (error) {
        if (store.isOpen) console.error(error);
      }
    }
    isBusy = false;
  };
  let round = tick();
  // Work that takes longer than a minute is not begun a second time beside itself.
  const clock = setInterval(() => void (isBusy || (round = tick())), 60_000);
  return () => {
    clearInterval(clock);
    return round;
  };
}

const states: { clear(): void }[] = [];

/** What the gateway knows only while it runs: calls under way, who is there, how often somebody tried. */
export function whileRunning<State extends { clear(): void }>(state: State): State {
  states.push(state);
  return state;
}

/** For tests: the next gateway of this process knows nothing of the last one. */
export const forgetAll = (): void => states.forEach((state) => state.clear());
