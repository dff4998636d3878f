/** Example data of a company. Each record is noted, so that the examples can be removed without what people have made their own. */
import { Context } from "../context.ts";
import type { JsonObject } from "../protoJson.ts";
import { followRecords } from "../records.ts";
import type { SampleFile } from "./samples.ts";
import { messages, registerByRecord } from "../schema.ts";
import { NUMBERS, type Store } from "../store.ts";

const EXAMPLES = "gateway.Examples";

/** The kind of each example record, by its id. */
type Examples = Record<string, string>;

const lasting = new Set<string>();
/** Marks records that no company can do without, such as its chart of accounts: they come with the examples, and stay. */
export const keepForGood = (typeName: string): void => void lasting.add(typeName);

let making: { orgId: string; made: Examples } | undefined;
/** Notes an example record that was written past its register; all others are noted automatically. */
export function noteExample(orgId: string, id: string, typeName: string): void {
  if (making?.orgId === orgId && !lasting.has(typeName)) making.made[id] = typeName;
}
followRecords((_store, { typeName }, { org, id, action }) => {
  if (action === "CREATE") noteExample(org, id, typeName);
});

const noted = (store: Store, orgId: string): Examples =>
  Object.fromEntries(
    Object.entries((store.get(EXAMPLES, orgId, orgId)?.data as Examples | undefined) ?? {}).filter(
      ([, kind]) => !lasting.has(kind),
    ),
  );

/** Marks a record that the system derived from an example, such as the next bill of a rent, as an example too. */
export function continueExample({ store, orgId }: Context, fromId: string, id: string): void {
  // Read the stored object without copying it, which would take a minute for thousands of records.
  const made = store.get(EXAMPLES, orgId, orgId)?.data as Examples | undefined;
  if (made?.[fromId]) store.put(EXAMPLES, orgId, { id: orgId, data: { ...made, [id]: made[fromId] } });
}

/** Counters that example records have moved. */
const COUNTERS = "gateway.ExampleNumbers";
const lastNumbers = (store: Store, orgId: string) =>
  new Map(store.list(NUMBERS, orgId).map(({ id, data }) => [id, Number(data.last)]));

function noteCounters(store: Store, orgId: string, before: Map<string, number>): void {
  const moved = [...lastNumbers(store, orgId)].filter(([id, last]) => last !== before.get(id));
  const data = Object.fromEntries(moved.map(([id, last]) => [id, { before: before.get(id) ?? 0, last }]));
  store.put(COUNTERS, orgId, { id: orgId, data });
}

/** Resets the counters of examples that are removed, unless the company has drawn a number since. */
function freeNumbers(store: Store, orgId: string): void {
  const moved = (store.get(COUNTERS, orgId, orgId)?.data ?? {}) as Record<string, { before: number; last: number }>;
  const now = lastNumbers(store, orgId);
  for (const [id, { before, last }] of Object.entries(moved)) {
    if (now.get(id) === last) store.put(NUMBERS, orgId, { id, data: { last: before } });
  }
  store.remove(COUNTERS, orgId, orgId);
}

/** How many examples the company has now. */
export const countExamples = ({ store, orgId }: Context): number =>
  Object.entries(noted(store, orgId)).filter(([id, kind]) => store.get(kind, orgId, id)).length;

/** Adds the examples to the company in one transaction. */
export function addExamples({ store, orgId }: Context, samples: SampleFile[], size: "full" | "small"): void {
  // No user, so that the history shows what people have changed since.
  const context = new Context(store, { orgId });
  const made = noted(store, orgId);
  store.transaction(() => {
    const before = lastNumbers(store, orgId);
    try {
      for (const { default: fill, demoOnly, isExample = !demoOnly } of samples) {
        making = isExample ? { orgId, made } : undefined;
        fill(context, size);
      }
    } finally {
      making = undefined;
    }
    store.put(EXAMPLES, orgId, { id: orgId, data: made });
    noteCounters(store, orgId, before);
  });
}

const looseLinks = new Set<string>();

/**
 * Marks a reference that does not keep an example in use: the first bill of a rent can be removed, though the next one,
 * which names it, was paid.
 */
export const keepNothingBy = (member: string): void => void looseLinks.add(member);

const isTouched = (store: Store, orgId: string, kind: string, id: string) =>
  store.versions(kind, orgId, id).some(({ userId }) => userId);

/** The examples that people have changed, or that records of theirs name. */
function inUse(store: Store, orgId: string, examples: Examples): Set<string> {
  const used = new Set<string>();
  // Records that are named by one in use are in use as well.
  const follow = (record: JsonObject) => {
    for (const [id] of JSON.stringify(record, (member, value) => (looseLinks.has(member) ? undefined : value)).matchAll(
      /\b[0-9a-f]{24}\b/g,
    )) {
      if (!(id in examples) || used.has(id)) continue;
      used.add(id);
      const data = store.get(examples[id], orgId, id)?.data;
      if (data) follow(data);
    }
  };
  // Parts of records, such as the lines of a count, need no register of their own.
  for (const kind of new Set([...registerByRecord.keys(), ...owners.keys()])) {
    for (const data of store.select(messages.get(kind)!, orgId, {})) {
      const id = String(data.id);
      if (!(id in examples) || isTouched(store, orgId, kind, id)) follow(data);
    }
  }
  return used;
}

const owners = new Map<string, (data: JsonObject) => unknown>();

/** Marks records as parts of another one, such as the movements of a product: they are kept or removed with it. */
export const keepWithOwner = (typeName: string, ownerOf: (data: JsonObject) => unknown): void =>
  void owners.set(typeName, ownerOf);

type Successor = (context: Context, kept: readonly string[]) => void;
const successors: Successor[] = [];

/** Registers work that replaces removed examples which the company cannot do without. `kept`: those in use, which stay as they were. */
export const replaceExamples = (work: Successor): void => void successors.push(work);

/** Removes the examples for good, except for those in use, which become the company's own. */
export function removeExamples(context: Context): { removed: number; kept: number } {
  const { store, orgId } = context;
  return store.transaction(() => {
    const examples = noted(store, orgId);
    const used = inUse(store, orgId, examples);
    let removed = 0;
    for (const [id, kind] of Object.entries(examples)) {
      const entry = store.get(kind, orgId, id);
      if (!entry || used.has(id) || used.has(String(owners.get(kind)?.(entry.data)))) continue;
      context.records(messages.get(kind)!).remove(id);
      removed++;
    }
    store.remove(EXAMPLES, orgId, orgId);
    freeNumbers(store, orgId);
    const kept = [...used].filter((id) => !isTouched(store, orgId, examples[id]!, id));
    for (const replace of successors) replace(context, kept);
    return { removed, kept: used.size };
  });
}
