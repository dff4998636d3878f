/** A thread of `readers.ts`: the same rules with a read-only store. */
import { getHeapStatistics } from "node:v8";
import { parentPort, workerData } from "node:worker_threads";
import { works } from "./threads.ts";
import { collect } from "./collect.ts";
import { Context } from "./context.ts";
import { Refusal } from "./errors.ts";
import { giveBackMemory } from "./memory.ts";
import { unsent } from "./outbox.ts";
import { setOrigin } from "./pages.ts";
import type { Question, Reply } from "./readers.ts";
import { ReadOnly, Store } from "./store.ts";
import { uncounted } from "./takenAlong.ts";

const MOST_MEMORY = 500_000_000;
/** Milliseconds without work after which a thread frees unused memory. */
const REST = 1000;

const { folder, origin } = workerData as { folder: string; origin: string };
setOrigin(origin);
// The rules load before the routes, and both before the listener at the end is attached. Questions
// posted meanwhile wait in the port.
await collect("rules");
const { findRoute } = await import("./routes.ts");
const store = new Store(folder, undefined, { readOnly: true });
function tidy(): void {
  store.rest();
  giveBackMemory();
}
let resting = setTimeout(tidy, REST);

async function answer(question: Question): Promise<unknown> {
  const context = new Context(store, question.caller);
  if ("work" in question) return works.get(question.work)!(context, question.input);
  const { verb, path, body, texts } = question;
  const result = await findRoute(verb, path)!.route.run(body, texts, context);
  // Bytes go out as they are; any other result becomes JSON in UTF-8, so the main thread need not
  // turn a large object into text.
  return result instanceof Uint8Array ? result : new TextEncoder().encode(JSON.stringify(result));
}

async function reply(question: Question): Promise<Reply> {
  try {
    return {
      answer: await store.snapshot(() => answer(question)),
      mails: unsent.splice(0),
      taken: uncounted.splice(0),
    };
  } catch (error) {
    // Mails and counts gathered before the failure are dropped. Left here, they would leave with
    // the reply to the next question, and work that the main thread repeats after `mustWrite`
    // would send them twice.
    unsent.length = 0;
    uncounted.length = 0;
    if (error instanceof ReadOnly) return { mustWrite: true };
    if (!(error instanceof Refusal)) return { fault: String((error as Error).stack) };
    const { status, code, message, details, more } = error;
    return { refusal: { status, code, message, details, more } };
  }
}

parentPort!.on("message", async (question: Question) => {
  // The timer starts again only after the reply, so that `tidy` does not come due during a long
  // report.
  clearTimeout(resting);
  const told = await reply(question);
  resting = setTimeout(tidy, REST);
  told.isFull = getHeapStatistics().total_heap_size > MOST_MEMORY;
  const { answer: bytes } = told;
  // Small buffers may share their memory with others, and then cannot be transferred.
  const isAlone = bytes instanceof Uint8Array && bytes.byteLength === bytes.buffer.byteLength;
  // A transferred buffer moves without a copy and is empty here afterwards, so nothing may read
  // `bytes` after this line.
  parentPort!.postMessage(told, isAlone ? [bytes.buffer as ArrayBuffer] : []);
});
