/**
 * For calls that write what they have found by much reading, such as an inventory: the reading runs in a thread where the
 * company is large (`readers.ts`), so that nobody waits for it.
 */
import type { DescMessage, DescMethodUnary, MessageJsonType } from "@bufbuild/protobuf";
import type { Context } from "./context.ts";
import { invalid } from "./errors.ts";
import { callRule } from "./rules.ts";
import { routeOf } from "./schema.ts";
import type { Store } from "./store.ts";
import { Unfit } from "./unfit.ts";
import type { Task } from "./workshop.ts";

/** By name, since threads get no functions. */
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

/** The threads beside a store; without them everything runs here. */
export const runners = new WeakMap<Store, Runner>();

/**
 * Does the work in a thread that reads. It finds the records as they are when it begins and may not write. What goes in and
 * comes out is copied: the fewer objects come out, the shorter everybody else waits.
 */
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
 * Work that grows with what a caller sends, such as drawing a file: in a thread of its own, whatever the company's size
 * (`workshop.ts`). `file` exports a function of this name, which gets what is given here and nothing else, so it imports
 * little and reads no records. What it finds missing on its way it asks `help` for. What cannot be done it says by `Unfit`.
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

/** For a rule that answers as another operation does: that answer, as JSON where a thread has written it. */
export async function answerOf<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  request: MessageJsonType<I>,
  context: Context,
): Promise<MessageJsonType<O> | Uint8Array> {
  const here = () => callRule(method, request, context);
  const { verb, path } = routeOf(method);
  return runners.get(context.store)?.call({ verb, path, body: request as object }, context, here) ?? here();
}
