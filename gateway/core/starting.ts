import type { Store } from "./store.ts";

type Work = (store: Store) => void | Promise<void>;
const works: Work[] = [];

/** What a module does with the stored data at each start, before the first call is answered. Keep it to milliseconds. */
export const atStart = (work: Work): void => void works.push(work);

export async function prepareData(store: Store): Promise<void> {
  for (const work of works) await work(store);
}
