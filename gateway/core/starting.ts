import { AsyncLocalStorage } from "node:async_hooks";
import { today } from "../../src/core/money/days.ts";
import type { Day } from "../../src/core/money/dueDates.ts";
import { Context } from "./context.ts";
import { isTimeFor } from "./night.ts";
import type { Store } from "./store.ts";

type Work = (store: Store) => void | Promise<void>;
const works: Work[] = [];

/** Registers work on the stored data for each start, before the first call is answered. Keep it to milliseconds. */
export const atStart = (work: Work): void => void works.push(work);

export async function prepareData(store: Store): Promise<void> {
  for (const work of works) await work(store);
}

const clockWorks: Work[] = [];

/** Registers work for every minute while the gateway runs, and for its start, such as for plans that are due. */
export const everyMinute = (work: Work): void => void clockWorks.push(work);

type CompanyWork = (context: Context) => unknown;

/** Does the work for each active company. A fault in one of them is logged, and the others get theirs all the same. */
export async function forEachCompany(store: Store, work: CompanyWork): Promise<void> {
  for (const { id: orgId = "" } of new Context(store).orgs.list({ match: { status: "STATUS_ACTIVE" } })) {
    try {
      await work(new Context(store, { orgId }));
    } catch (error) {
      if (!store.isOpen) return;
      console.error(`Company ${orgId}:`, error);
    }
  }
}

const dayWorks: CompanyWork[] = [];
const DAY_DONE = "gateway.TitlesDay";
const morningWorks: CompanyWork[] = [];
const MORNING_DONE = "gateway.Morning";
const MORNING = 8;

/** Registers work for each company's day, at the start and after midnight. What was interrupted is done again. */
export const everyDay = (work: CompanyWork): void => void dayWorks.push(work);

/** As `everyDay`, for what writes to customers: it waits for the morning, and wakes nobody. */
export const everyMorning = (work: CompanyWork): void => void morningWorks.push(work);

const lastDone = ({ store, orgId }: Context, done: string) => store.get(done, "", orgId)?.data.day as Day | undefined;
/** The last day whose work is done: the gateway may have been off since. */
export const lastDayOfWork = (context: Context): Day | undefined => lastDone(context, DAY_DONE);
/** The last day that had its morning's work. */
export const lastMorning = (context: Context): Day | undefined => lastDone(context, MORNING_DONE);

const underWay = new AsyncLocalStorage<true>();
/** Whether this belongs to what each day brings, for which nobody has to be woken up. */
export const isWorkOfDay = (): boolean => underWay.getStore() === true;

const onceADay = (store: Store, works: readonly CompanyWork[], done: string): Promise<void> =>
  forEachCompany(store, async (context) => {
    // Work that midnight overtakes counts for the day on which it began; the new day gets its own.
    const day = today();
    if (lastDone(context, done) === day) return;
    for (const work of works) {
      try {
        await underWay.run(true, () => work(context));
      } catch (error) {
        if (!store.isOpen) return;
        console.error(`Company ${context.orgId}:`, error);
      }
    }
    store.put(done, "", { id: context.orgId, data: { day } });
  });
export const workOfDay = (store: Store): Promise<void> => onceADay(store, dayWorks, DAY_DONE);
export const workOfMorning = (store: Store): Promise<void> => onceADay(store, morningWorks, MORNING_DONE);
everyMinute(workOfDay);
everyMinute((store) => (isTimeFor(MORNING) ? workOfMorning(store) : undefined));

/** Does what is due in this minute; a fault in one work does not hold up the others. */
export async function workOfMinute(store: Store): Promise<void> {
  for (const work of clockWorks) {
    // Work that is interrupted by the closing of the gateway goes on at the next start.
    if (!store.isOpen) break;
    try {
      await work(store);
    } catch (error) {
      if (store.isOpen) console.error(error);
    }
  }
}

/** Starts the minute's work; returns the function that stops it and waits for work under way. */
export function startClock(store: Store): () => Promise<void> {
  let isBusy = false;
  const tick = async () => {
    isBusy = true;
    await workOfMinute(store);
    isBusy = false;
  };
  let round = tick();
  // Skip a minute while earlier work is still running.
  const clock = setInterval(() => void (isBusy || (round = tick())), 60_000);
  return () => {
    clearInterval(clock);
    return round;
  };
}

const states: { clear(): void }[] = [];

/** Registers state that is kept in memory only, such as calls under way, presence, and failed attempts. */
export function whileRunning<State extends { clear(): void }>(state: State): State {
  states.push(state);
  return state;
}

/** For tests: clears that state, so that the next gateway in this process starts fresh. */
export const forgetAll = (): void => states.forEach((state) => state.clear());
