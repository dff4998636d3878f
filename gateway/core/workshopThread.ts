/** A thread of `workshop.ts`; it loads each module when it is first needed. */
import { once } from "node:events";
import { parentPort } from "node:worker_threads";
import "./zone.ts";
import { Unfit } from "./unfit.ts";
import type { Made, Task } from "./workshop.ts";

async function ask(need: unknown): Promise<unknown> {
  parentPort!.postMessage({ need });
  const [{ given }] = (await once(parentPort!, "message")) as [{ given: unknown }];
  return given;
}

async function make({ file, name, input }: Task): Promise<Made> {
  try {
    const work = ((await import(file)) as Record<string, (input: unknown, help: typeof ask) => unknown>)[name]!;
    return { result: await work(input, ask) };
  } catch (error) {
    const { message, stack } = error as Error;
    return error instanceof Unfit ? { unfit: { message, field: error.field } } : { fault: String(stack) };
  }
}

parentPort!.on("message", async (message: Task | { given: unknown }) => {
  if ("given" in message) return;
  const made = await make(message);
  parentPort!.postMessage(made);
});
