/** A thread of `readers.ts`: the same rules over a store that only reads. */
import { getHeapStatistics } from "node:v8";
import { parentPort, workerData } from "node:worker_threads";
import { collect } from "./collect.ts";
import { Context } from "./context.ts";
import { Refusal } from "./errors.ts";
import { setOrigin } from "./pages.ts";
import type { Question, Reply } from "./readers.ts";
import { ReadOnly, Store } from "./store.ts";

const MOST_MEMORY = 500_000_000;

const { folder, origin } = workerData as { folder: string; origin: string };
setOrigin(origin);
await collect("rules");
const { findRoute } = await import("./routes.ts");
const store = new Store(folder, undefined, { readOnly: true });

async function reply({ verb, path, body, texts, caller }: Question): Promise<Reply> {
  try {
    const run = () => findRoute(verb, path)!.route.run(body, texts, new Context(store, caller));
    return { answer: new TextEncoder().encode(JSON.stringify(await store.snapshot(run))) };
  } catch (error) {
    if (error instanceof ReadOnly) return {};
    if (!(error instanceof Refusal)) return { fault: String((error as Error).stack) };
    const { status, code, message, details, more } = error;
    return { refusal: { status, code, message, details, more } };
  }
}

parentPort!.on("message", async (question: Question) => {
  const answer = await reply(question);
  answer.isFull = getHeapStatistics().total_heap_size > MOST_MEMORY;
  parentPort!.postMessage(answer, answer.answer ? [answer.answer.buffer as ArrayBuffer] : []);
});
