/**
 * Idempotency: a caller who got no answer sends the same `requestId` again, and gets the first answer instead of a second
 * order, payment or note. Answers are stored only for work that has written something; reading can simply be repeated.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { createHash } from "node:crypto";
import type { Caller, Context } from "./context.ts";
import { Refusal } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import type { Entry, Store } from "./store.ts";
import { seal, unseal } from "./vault.ts";
import { whileRunning } from "./starting.ts";

const KIND = "gateway.once";
const HOUR = 3_600_000;
const KEPT_FOR = 24 * HOUR;

interface Kept {
  at: number;
  /** Digest of the request. */
  content: string;
  /** The answer, encrypted, since some answers hold a key that is shown only once. Missing if the gateway stopped during the work. */
  sealed?: string;
  rest?: Rest;
}

/**
 * What becomes of work that was interrupted by a stop: it "ends" by itself after the next start, or runs "again" when it is
 * asked for again, and finds what is there already.
 */
type Rest = "ends" | "again";

/** Calls under way; an equal one that arrives meanwhile waits for their end. */
const running = whileRunning(new Map<string, Promise<unknown>>());
const tidied = whileRunning(new Map<string, number>());

/**
 * Most answers kept for each network address of visitors. They need idempotency too, since a lost answer would charge them
 * twice, but they choose their ids themselves.
 */
const MOST_OF_VISITORS = 200;
const ofVisitors = whileRunning(new Map<string, string[]>());

function keepFewOf(store: Store, { ip = "" }: Caller, org: string, id: string): void {
  const ids = [...(ofVisitors.get(ip) ?? []).filter((known) => known !== id), id];
  for (const old of ids.splice(0, Math.max(0, ids.length - MOST_OF_VISITORS))) store.remove(KIND, org, old);
  ofVisitors.set(ip, ids);
  if (ofVisitors.size > 10_000) ofVisitors.delete(ofVisitors.keys().next().value!);
}

/** The request whose work is running. Work that waits for something commits in several steps, and each of them notes that it has begun. */
const begun = new AsyncLocalStorage<{ key: string; note: () => void; noteRest: (rest: Rest) => void }>();
export const noteCommit = (): void => begun.getStore()?.note();
/** Work in many steps calls this before the first one, to say what happens to it after a stop. */
export const noteRest = (rest: Rest): void => begun.getStore()?.noteRest(rest);
/** Runs follow-up work outside the request, so that its commits do not count as steps of the request. */
export const apart = <Result>(work: () => Result): Result => begun.exit(work);

function tidy(store: Store, org: string): void {
  if (Date.now() - (tidied.get(org) ?? 0) < HOUR) return;
  tidied.set(org, Date.now());
  const isOver = ({ data }: Entry) => (data as unknown as Kept).at < Date.now() - KEPT_FOR;
  store.transaction(() => {
    for (let oldest = store.oldest(KIND, org); oldest && isOver(oldest); oldest = store.oldest(KIND, org))
      store.remove(KIND, org, oldest.id);
  });
}

/** The stored answer; none if the data were moved here without the key that decrypts it. */
function answerOf(store: Store, { sealed }: Kept): JsonObject | undefined {
  try {
    return sealed ? (JSON.parse(unseal(store, "answer", sealed)) as JsonObject) : undefined;
  } catch {
    return undefined;
  }
}

function repeat(store: Store, kept: Kept, asked: string): JsonObject {
  const { at, content, rest } = kept;
  const answer = answerOf(store, kept);
  if (answer && content === asked) return answer;
  const time = new Date(at).toLocaleTimeString("pt-BR", { hour: "2-digit", minute: "2-digit" });
  const text = answer
    ? `Esta operação já foi concluída às ${time}, com os dados de antes da alteração. Confira o que está gravado.`
    : rest === "ends"
      ? `Esta operação foi interrompida às ${time} e termina sozinha. Não a faça de novo: em instantes, uma notificação diz que ela está completa.`
      : `Esta operação foi iniciada às ${time} e interrompida. Confira o que está gravado antes de fazê-la de novo.`;
  throw new Refusal(409, "ALREADY_DONE", text, [], answer && { answer });
}

export interface Work {
  /** The operation and its request, to tell whether an id was used for something else. */
  content: [name: string, request: JsonObject];
  run: () => JsonObject | Promise<JsonObject>;
  /** Whether the work may wait for something. If not, it is stored with its answer in one transaction. */
  mayWait: boolean;
  /** Converts the result into the answer that the caller gets. */
  finish: (answer: JsonObject) => JsonObject;
  /** Whether what it had made was deleted since: who asks again wants it made anew. */
  isGone?: (answer: JsonObject) => boolean;
}

async function runAndKeep(
  { store, caller }: Context,
  [org, id]: [string, string],
  content: string,
  { run, mayWait, finish }: Work,
): Promise<JsonObject> {
  let rest: Rest | undefined;
  const keep = (answer?: JsonObject) =>
    store.put(KIND, org, {
      id,
      data: {
        at: Date.now(),
        content,
        ...(answer ? { sealed: seal(store, "answer", JSON.stringify(answer)) } : rest && { rest }),
      },
    });
  const complete = (result: JsonObject, hasWritten: boolean) => {
    const answer = finish(result);
    if (!hasWritten) return answer;
    store.transaction(() => {
      keep(answer);
      if (!caller.user && !caller.customer && !caller.partner) keepFewOf(store, caller, org, id);
    });
    return answer;
  };
  // Each committed step has noted that the work has begun.
  const hasBegun = () => Boolean(store.get(KIND, org, id));
  const start = () => {
    const result = run();
    return { result: result instanceof Promise ? result : complete(result, store.hasWritten || hasBegun()) };
  };
  const note = () => void (store.get(KIND, org, id) ?? keep());
  const noteRest = (said: Rest) => {
    // Too late once a step has been committed.
    if (!store.get(KIND, org, id)) rest = said;
  };
  try {
    return await begun.run({ key: `${org} ${id}`, note, noteRest }, async () => {
      const { result } = mayWait ? start() : store.transaction(start);
      return result instanceof Promise ? complete(await result, hasBegun()) : result;
    });
  } catch (error) {
    // After a refusal the id can be used again; after an internal fault nobody knows how much was done.
    if (error instanceof Refusal && store.get(KIND, org, id)) store.remove(KIND, org, id);
    throw error;
  }
}

const idOf = ({ user, customer, partner }: Caller, requestId = ""): string =>
  `${user?.id ?? customer?.id ?? partner?.id ?? ""} ${requestId}`;

/** When the caller's work under this `requestId` was done, in milliseconds. */
export const doneAt = ({ store, caller }: Context, requestId: string): number | undefined =>
  (store.get(KIND, caller.orgId ?? "", idOf(caller, requestId))?.data as Kept | undefined)?.at;

/** Does the work of a call that carries a `requestId`, or repeats what it answered the first time. */
export async function once(context: Context, work: Work): Promise<JsonObject> {
  const { store, caller } = context;
  const org = caller.orgId ?? "";
  const id = idOf(caller, caller.requestId);
  const key = `${org} ${id}`;
  // A nested call belongs to the running request, and must not wait for its end.
  if (begun.getStore()?.key === key) return work.finish(await work.run());
  const content = createHash("sha256").update(JSON.stringify(work.content)).digest("base64url");
  while (running.has(key)) await running.get(key);
  tidy(store, org);
  const kept = store.get(KIND, org, id)?.data as Kept | undefined;
  const isDoneAgain =
    kept && ((kept.rest === "again" && kept.content === content) || work.isGone?.(answerOf(store, kept) ?? {}));
  if (kept && !isDoneAgain) return repeat(store, kept, content);
  const result = runAndKeep(context, [org, id], content, work);
  running.set(
    key,
    result.catch(() => undefined),
  );
  return result.finally(() => running.delete(key));
}
