/**
 * Batch jobs: changes thousands of records in small batches, between which other calls run. Each record is changed once:
 * progress is stored with every batch, and an interrupted job is finished after the next start.
 */
import { setImmediate as breath } from "node:timers/promises";
import { UserSchema } from "#schema/user/user_pb.js";
import { Context } from "./context.ts";
import { invalid, Refusal } from "./errors.ts";
import { defineEvent, notify } from "./notifications.ts";
import { noteRest } from "./once.ts";
import type { JsonObject } from "./protoJson.ts";
import { newId } from "./records.ts";
import { everyMinute, whileRunning } from "./starting.ts";
import type { Entry, Store } from "./store.ts";

/** Kinds of records for the jobs under way, and for the progress of each. */
const PLAN = "gateway.Pieces";
const PLACE = "gateway.PiecesDone";
/** Longest time of a batch in milliseconds, for which other calls have to wait. */
export const PORTION_MS = 80;

/** Changes one record; if it refuses, the record stays as it is. */
type Change = (id: string) => unknown;
type Prepare = (context: Context, request: never) => Change;

const ended = defineEvent({
  key: "sistema.operacao.retomada",
  name: "Operação retomada",
  description: "Uma alteração de muitos registros, que tinha sido interrompida, está completa.",
  group: "sistema",
});

interface Plan {
  name: string;
  orgId: string;
  userId?: string;
  ids: string[];
  request: JsonObject;
}

/**
 * Works through many items in batches, without storing its progress: a stop ends it. Each record is looked up when its turn
 * comes. To store each batch in one go, let `around` be a transaction: `(turn) => context.transaction(turn)`.
 */
export async function inPortions<Item>(
  items: Iterable<Item>,
  work: (item: Item) => void,
  around = (turn: () => void) => turn(),
): Promise<void> {
  const list = items[Symbol.iterator]();
  for (let next = list.next(); !next.done; await breath()) {
    around(() => {
      const end = performance.now() + PORTION_MS;
      do {
        work(next.value as Item);
        next = list.next();
      } while (!next.done && performance.now() < end);
    });
  }
}

/** As `inPortions`, for what each night brings: a fault with one record is logged, and the others get their work. */
export const eachAlone = <Item>(context: Context, items: Iterable<Item>, work: (item: Item) => void): Promise<void> =>
  inPortions(
    items,
    (item) => {
      try {
        context.transaction(() => work(item));
      } catch (error) {
        if (!context.store.isOpen) throw error;
        console.error(`Company ${context.orgId}:`, error);
      }
    },
    (turn) => context.transaction(turn),
  );

/** As `inPortions`, with the results of the work. */
export async function mapInPortions<Item, Result>(
  items: Iterable<Item>,
  work: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  await inPortions(items, (item) => void results.push(work(item)));
  return results;
}

export interface Outcome<Result> {
  results: Result[];
  /** Records whose change was refused. A refusal in the first batch refuses the whole job, unless each record stands alone. */
  refused: { id: string; message: string }[];
}

interface Options {
  /** The records do not depend on each other: a refusal concerns its record alone, also in the first batch. */
  eachAlone?: boolean;
}

const changes = new Map<string, { title: string; prepare: Prepare } & Options>();
const running = whileRunning(new Map<string, Promise<void>>());

/** Changes records until the time of the batch is over, and answers where to go on. */
function makePiece(context: Context, { name, ids, request }: Plan, from: number, outcome: Outcome<unknown>): number {
  const end = performance.now() + PORTION_MS;
  const { prepare, eachAlone } = changes.get(name)!;
  const change = prepare(context, request as never);
  let next = from;
  do {
    const id = ids[next]!;
    try {
      outcome.results.push(context.transaction(() => change(id)));
    } catch (error) {
      if ((from === 0 && !eachAlone) || !(error instanceof Refusal)) throw error;
      outcome.refused.push({ id, message: error.message });
    }
  } while (++next < ids.length && performance.now() < end);
  return next;
}

async function makeRest(
  context: Context,
  id: string,
  plan: Plan,
  start: number,
  outcome: Outcome<unknown>,
): Promise<void> {
  const { store } = context;
  for (let done = start; done < plan.ids.length;) {
    await breath();
    done = context.transaction(() => {
      const next = makePiece(context, plan, done, outcome);
      if (next < plan.ids.length) store.put(PLACE, "", { id, data: { done: next, refused: [...outcome.refused] } });
      else for (const kind of [PLAN, PLACE]) store.remove(kind, "", id);
      return next;
    });
  }
}

function goOn(...rest: Parameters<typeof makeRest>): Promise<void> {
  const [, id] = rest;
  const work = makeRest(...rest).finally(() => running.delete(id));
  running.set(id, work);
  return work;
}

/**
 * `const reprice = inPieces("prices", "Alteração de preços", (context, request) => (id) => …)`, then
 * `await reprice(context, ids, request)`. The title tells the user what was finished after a stop.
 */
export function inPieces<Request extends object, Result>(
  name: string,
  title: string,
  prepare: (context: Context, request: Request) => (id: string) => Result,
  { eachAlone }: Options = {},
) {
  changes.set(name, { title, prepare: prepare as Prepare, eachAlone });
  return async (context: Context, ids: readonly string[], request: Request): Promise<Outcome<Result>> => {
    const outcome: Outcome<Result> = { results: [], refused: [] };
    if (!ids.length) return outcome;
    noteRest("ends");
    const id = newId();
    const plan: Plan = {
      name,
      orgId: context.orgId,
      userId: context.caller.user?.id,
      ids: [...ids],
      request: request as JsonObject,
    };
    const done = context.transaction(() => {
      const next = makePiece(context, plan, 0, outcome);
      if (next < ids.length) {
        context.store.put(PLAN, "", { id, data: plan as unknown as JsonObject });
        context.store.put(PLACE, "", { id, data: { done: next, refused: [...outcome.refused] } });
      }
      return next;
    });
    await goOn(context, id, plan, done, outcome);
    if (eachAlone && !outcome.results.length) throw invalid(outcome.refused[0]!.message);
    return outcome;
  };
}

/** Notifies the user that a job was finished after a stop, since he got no answer. */
function tellEnded(context: Context, { name, userId }: Plan, { refused }: Outcome<unknown>): void {
  if (!userId) return;
  const left = `Ficou sem alteração: ${refused
    .slice(0, 10)
    .map(({ message }) => message)
    .join(" ")}${refused.length > 10 ? ` E mais ${refused.length - 10}.` : ""}`;
  const [end, rest] = refused.length ? ["terminou com recusas", left] : ["completa", "Não é preciso fazer de novo."];
  notify(
    context,
    {
      event: ended,
      title: `${changes.get(name)!.title}: ${end}`,
      body: `O sistema parou no meio e terminou agora. ${rest}`,
    },
    [userId],
  );
}

/** Finishes an interrupted job. */
async function resume(store: Store, { id, data }: Entry): Promise<void> {
  const plan = data as unknown as Plan;
  const place = store.get(PLACE, "", id);
  // The job has ended in the meantime.
  if (!place) return;
  const user = plan.userId ? new Context(store).records(UserSchema, "").find(plan.userId) : undefined;
  const context = new Context(store, { user, orgId: plan.orgId });
  const outcome = { results: [], refused: [...((place.data.refused ?? []) as Outcome<unknown>["refused"])] };
  try {
    await goOn(context, id, plan, Number(place.data.done), outcome);
    tellEnded(context, plan, outcome);
  } catch (error) {
    // An internal fault in one job must not hold up the others.
    console.error(error);
  }
}

everyMinute(async (store) => {
  for (const entry of store.list(PLAN, "")) if (!running.has(entry.id)) await resume(store, entry);
});

/** Waits for the company's earlier jobs of this name, also interrupted ones. Answers nothing if there are none. */
export function earlierPieces({ store, orgId }: Context, name: string): Promise<void> | undefined {
  const earlier = store.list(PLAN, "").filter(({ data }) => data.name === name && data.orgId === orgId);
  const finish = async () => {
    for (const entry of earlier) await (running.get(entry.id)?.catch(() => undefined) ?? resume(store, entry));
  };
  return earlier.length ? finish() : undefined;
}
