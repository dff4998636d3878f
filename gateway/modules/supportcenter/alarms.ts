/** What has to happen at a certain second, such as the end of a ring. It is kept, so that a restart forgets none. */
import { Context } from "../../core/context.ts";
import { apart } from "../../core/once.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const KIND = "supportcenter.Alarm";

type Work = (context: Context, data: JsonObject) => void;
const works = new Map<string, Work>();
export const defineAlarm = (name: string, work: Work): void => void works.set(name, work);

interface Alarm {
  at: number;
  name: string;
  orgId: string;
  data: JsonObject;
}

const idOf = (context: Context, name: string, key: string) => `${name} ${context.orgId} ${key}`;

/** One alarm for each name and key; a later one takes its place. */
export function setAlarm(context: Context, name: string, key: string, at: number, data: JsonObject = {}): void {
  const { store, orgId } = context;
  store.put(KIND, "", { id: idOf(context, name, key), data: { at, name, orgId, data } });
  context.afterwards(() => wait(store, at));
}

export function clearAlarm(context: Context, name: string, key: string): void {
  const id = idOf(context, name, key);
  if (context.store.get(KIND, "", id)) context.store.remove(KIND, "", id);
}

export const hasAlarm = (context: Context, name: string, key: string): boolean =>
  Boolean(context.store.get(KIND, "", idOf(context, name, key)));

const waiting = new WeakMap<Store, { at: number; timer: NodeJS.Timeout }>();
/** Timers hold no longer time. */
const LONGEST = 3_600_000;

function wait(store: Store, at: number): void {
  const next = waiting.get(store);
  if (next && next.at <= at) return;
  clearTimeout(next?.timer);
  const delay = Math.min(Math.max(at - Date.now(), 0), LONGEST);
  // What follows by itself is no part of the call that gave rise to it.
  const timer = apart(() =>
    setTimeout(() => {
      waiting.delete(store);
      if (store.isOpen) runAlarms(store);
    }, delay),
  );
  timer.unref();
  waiting.set(store, { at, timer });
}

/** Does what is due, and waits for the rest. */
export function runAlarms(store: Store): void {
  const due = store.list(KIND, "").filter(({ data }) => Number(data.at) <= Date.now());
  for (const { id, data } of due.toSorted((a, b) => Number(a.data.at) - Number(b.data.at))) {
    // Another one may have done away with it.
    if (store.get(KIND, "", id)?.data.at !== data.at) continue;
    const { name, orgId, data: what } = data as unknown as Alarm;
    try {
      store.transaction(() => {
        store.remove(KIND, "", id);
        works.get(name)?.(new Context(store, { orgId }), what);
      });
    } catch (error) {
      console.error(error);
      // An alarm that has failed would fail again, and again.
      if (store.get(KIND, "", id)) store.remove(KIND, "", id);
    }
  }
  const times = store.list(KIND, "").map(({ data }) => Number(data.at));
  if (times.length) wait(store, Math.min(...times));
}

atStart((store) => {
  if (!store.readOnly) wait(store, Date.now() + 1000);
});
