/**
 * Calls that read much, such as a report over all sales, run in threads beside the others: nobody at a till waits for
 * them, and what they need of memory goes with them. Small companies have none: their reports take less than a thread.
 */
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { runners, works } from "./beside.ts";
import { Context, type Caller } from "./context.ts";
import { Refusal } from "./errors.ts";
import { once as workOnce } from "./once.ts";
import { sendMail, type Mail } from "./outbox.ts";
import type { JsonObject } from "./protoJson.ts";
import { TooMuch, type Store } from "./store.ts";

export interface Call {
  verb: string;
  path: string;
  body: JsonObject;
  texts: JsonObject;
}

/** A whole call, or a piece of work of `beside.ts`. */
export type Question = (Call | { work: string; input: unknown }) & {
  /** Was admitted already. */
  caller: Caller;
};

export interface Reply {
  /** The work has to write: then it is done here. */
  mustWrite?: boolean;
  /** What a piece of work gives; of a call, JSON. */
  answer?: unknown;
  /** To be sent from here, such as a report. */
  mails?: Mail[];
  refusal?: Pick<Refusal, "status" | "code" | "message" | "details" | "more">;
  /** A fault of ours, for the terminal. */
  fault?: string;
  /** The thread holds so much memory by now that a new one is better. */
  isFull?: boolean;
}

/**
 * How much a call reads: "much", such as a report, for minutes; all that a large register's index holds ("search"), for a
 * moment; or a "page", which begins in the usual place and goes on in a thread if it comes to read more.
 */
export type Reading = "much" | "search" | "page";

const MOST_THREADS = 3;
/** One is left for searches: a till must not wait for reports. */
const MOST_REPORTS = MOST_THREADS - 1;
const IDLE = 30 * 60_000;
const LARGE = 64 * 1024 * 1024;

const tooMuch = () =>
  new Refusal(413, "TOO_LARGE", "São dados demais para uma vez só. Escolha um período menor ou outro filtro.");

export class Readers {
  private readonly store: Store;
  private readonly origin: string;
  private readonly from: number;
  private readonly threads = new Set<Worker>();
  /** Threads without work, and what ends them. */
  private readonly idle = new Map<Worker, NodeJS.Timeout>();
  private readonly waiting: { reading: Reading; go: (thread: Worker) => void }[] = [];
  private reports = 0;

  constructor(store: Store, { origin, from = LARGE }: { origin: string; from?: number }) {
    this.store = store;
    this.origin = origin;
    this.from = from;
    // The first page that people open asks for sums: it needn't wait until a thread has read all rules.
    if (this.isWorthIt) this.give(this.start());
    runners.set(store, {
      work: async (work, context, input) => {
        const here = () => works.get(work)!(context, input);
        return this.isWorthIt
          ? this.told({ work, input, caller: { ...context.caller, requestId: undefined } }, here, "much")
          : here();
      },
      call: ({ body, ...call }, { caller }, here) =>
        this.answer({ ...call, body: body as JsonObject, texts: {}, caller }, here, "page"),
    });
  }

  private get isWorthIt(): boolean {
    return this.store.bytes >= this.from;
  }

  /** What a thread answers, or what `here` does where none is worth it. */
  async answer<T>(
    question: Call & { caller: Caller },
    here: () => Promise<T>,
    reading: Reading = "much",
  ): Promise<T | Uint8Array> {
    if (!this.isWorthIt) return here();
    try {
      if (reading === "page") return await this.store.sparing(here);
    } catch (error) {
      if (!(error instanceof TooMuch)) throw error;
    }
    // What only reads is read again when it is asked for again. What has to write after all is done here, and once.
    const { caller, path, body } = question;
    const send = (mails: Mail[]) => {
      const context = new Context(this.store, caller);
      const run = () => (sendMail(context, ...mails), {});
      if (!caller.requestId) return run();
      return workOnce(context, { content: [path, body], run, mayWait: false, finish: (answer) => answer });
    };
    const asked = { ...question, caller: { ...caller, requestId: undefined } };
    return (await this.told(asked, here, reading, send)) as T | Uint8Array;
  }

  private async told(
    question: Question,
    here: () => unknown,
    reading: Reading,
    send: (mails: Mail[]) => unknown = (mails) => sendMail(new Context(this.store, question.caller), ...mails),
  ): Promise<unknown> {
    const { mustWrite, answer, mails = [], refusal, fault } = await this.ask(question, reading);
    if (mustWrite) return here();
    if (refusal) throw new Refusal(refusal.status, refusal.code, refusal.message, refusal.details, refusal.more);
    if (fault) throw new Error(fault);
    if (mails.length) await send(mails);
    return answer;
  }

  private async ask(question: Question, reading: Reading): Promise<Reply> {
    const thread = await this.take(reading);
    try {
      thread.postMessage(question);
      const [reply] = (await once(thread, "message")) as [Reply];
      if (reply.isFull) await this.end(thread);
      return reply;
    } catch (error) {
      await this.end(thread);
      throw (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY" ? tooMuch() : error;
    } finally {
      if (reading === "much") this.reports--;
      this.give(thread);
    }
  }

  private mayRun(reading: Reading): boolean {
    return reading !== "much" || this.reports < MOST_REPORTS;
  }

  private take(reading: Reading): Worker | Promise<Worker> {
    const [thread] = this.idle.keys();
    if (!this.mayRun(reading) || (!thread && this.threads.size >= MOST_THREADS))
      return new Promise((go) => this.waiting.push({ reading, go }));
    if (reading === "much") this.reports++;
    if (!thread) return this.start();
    clearTimeout(this.idle.get(thread));
    this.idle.delete(thread);
    return thread;
  }

  private start(): Worker {
    const thread = new Worker(new URL("./readerThread.ts", import.meta.url), {
      workerData: { folder: this.store.folder, origin: this.origin },
      // By default much more, most of it empty.
      resourceLimits: { maxYoungGenerationSizeMb: 32 },
    });
    this.threads.add(thread);
    // One that fails while nobody asks it anything takes nobody with it, and is asked nothing more.
    thread.on("error", (error) => {
      if (!this.idle.has(thread)) return;
      console.error(error);
      void this.end(thread);
    });
    return thread;
  }

  private give(thread: Worker): void {
    const isOver = !this.threads.has(thread);
    const place = this.waiting.findIndex(({ reading }) => this.mayRun(reading));
    if (place >= 0) {
      const [{ reading, go }] = this.waiting.splice(place, 1);
      if (reading === "much") this.reports++;
      go(isOver ? this.start() : thread);
    } else if (!isOver) {
      // The last one stays: nobody is to wait for a search until a thread has read all rules.
      this.idle.set(thread, setTimeout(() => this.threads.size > 1 && void this.end(thread), IDLE).unref());
    }
  }

  private async end(thread: Worker): Promise<void> {
    clearTimeout(this.idle.get(thread));
    this.idle.delete(thread);
    this.threads.delete(thread);
    await thread.terminate();
  }

  async close(): Promise<void> {
    await Promise.all([...this.threads].map((thread) => this.end(thread)));
  }
}
