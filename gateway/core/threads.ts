/**
 * Runs the reading part of a call that also writes, such as an inventory, in a thread if the company is large
 * (`readers.ts`), so that others need not wait.
 */
import type { DescMessage, DescMethodUnary, MessageJsonType } from "@bufbuild/protobuf";
import type { Context } from "./context.ts";
import { invalid } from "./errors.ts";
import { callRule } from "./rules.ts";
import { routeOf } from "./schema.ts";
import type { Store } from "./store.ts";
import { Unfit } from "./unfit.ts";
import type { Task } from "./workshop.ts";

/** Functions for threads, by name, since functions cannot be sent to threads. */
export const works = new Map<string, (context: Context, input: unknown) => unknown>();

interface Runner {
  aside: (task: Task, context: Context, help?: (need: unknown) => unknown) => Promise<unknown>;
  work: (name: string, context: Context, input: unknown) => Promise<unknown>;
  call: <Answer>(
    call: { verb: string; path: string; body: object },
    context: Context,
    here: () => Promise<Answer>,
  ) => Promise<Answer | Uint8Array>;
}

/** The thread pool of a store; without one, work runs in the main thread. */
export const runners = new WeakMap<Store, Runner>();

/** Runs the work in a read-only thread, on the records as they are at its start. Input and result are copied, so keep the result small. */
export function inReaderThread<Input, Result>(
  name: string,
  work: (context: Context, input: Input) => Result | Promise<Result>,
) {
  if (works.has(name)) throw new Error(`Two pieces of work are called "${name}".`);
  works.set(name, work as (context: Context, input: unknown) => unknown);
  return async (context: Context, input: Input): Promise<Result> => {
    const run = runners.get(context.store)?.work;
    return run ? ((await run(name, context, input)) as Result) : work(context, input);
  };
}

/**
 * Runs work that only needs its input, such as drawing a file, in a worker thread (`workshop.ts`), whatever the company's
 * size. `file` exports a function of this name; it should import little, and cannot read records. It can ask `help` for
 * missing data, and throws `Unfit` for unusable input.
 */
export function inWorkerThread<Input, Result, Need = never, Given = never>(file: URL, name: string) {
  return async (context: Context, input: Input, help?: (need: Need) => Given): Promise<Result> => {
    const task = { file: file.href, name, input };
    const run = runners.get(context.store)?.aside;
    if (run) return (await run(task, context, help as (need: unknown) => unknown)) as Result;
    const work = ((await import(task.file)) as Record<string, (input: Input, help: unknown) => unknown>)[name]!;
    try {
      return (await work(input, async (need: Need) => help?.(need))) as Result;
    } catch (error) {
      throw error instanceof Unfit ? invalid(error.message, error.field) : error;
    }
  };
}

/** The answer of another operation, for a rule that passes it on; as JSON if a thread has written it. */
export async function answerOf<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  request: MessageJsonType<I>,
  context: Context,
): Promise<MessageJsonType<O> | Uint8Array> {
  const here = () => callRule(method, request, context);
  const { verb, path } = routeOf(method);
  return runners.get(context.store)?.call({ verb, path, body: request as object }, context, here) ?? here();
}
