/** Alarms: work that runs at a certain time, such as the end of a ring. They are stored, so that they survive a restart. */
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

/** Sets an alarm. There is one for each name and key: a later one replaces it. */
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
/** The longest delay of a timer in milliseconds: for later alarms it is set again. */
const LONGEST = 3_600_000;

function wait(store: Store, at: number): void {
  const next = waiting.get(store);
  if (next && next.at <= at) return;
  clearTimeout(next?.timer);
  const delay = Math.min(Math.max(at - Date.now(), 0), LONGEST);
  // Run alarms outside of the request that set them.
  const timer = apart(() =>
    setTimeout(() => {
      waiting.delete(store);
      if (store.isOpen) runAlarms(store);
    }, delay),
  );
  timer.unref();
  waiting.set(store, { at, timer });
}

/** Runs the alarms that are due, and sets a timer for the next one. */
export function runAlarms(store: Store): void {
  const due = store.list(KIND, "").filter(({ data }) => Number(data.at) <= Date.now());
  for (const { id, data } of due.toSorted((a, b) => Number(a.data.at) - Number(b.data.at))) {
    // Skip alarms that an earlier one in this loop has cleared or moved.
    if (store.get(KIND, "", id)?.data.at !== data.at) continue;
    const { name, orgId, data: what } = data as unknown as Alarm;
    try {
      store.transaction(() => {
        store.remove(KIND, "", id);
        works.get(name)?.(new Context(store, { orgId }), what);
      });
    } catch (error) {
      console.error(error);
      // Remove a failed alarm: it would fail again and again.
      if (store.get(KIND, "", id)) store.remove(KIND, "", id);
    }
  }
  const times = store.list(KIND, "").map(({ data }) => Number(data.at));
  if (times.length) wait(store, Math.min(...times));
}

atStart((store) => {
  if (!store.readOnly) wait(store, Date.now() + 1000);
});
