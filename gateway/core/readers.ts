/**
 * Calls that read much, such as a report over all sales, run in threads beside the others: nobody at a till waits for
 * them, and what they need of memory goes with them. Small companies have none: their reports take less than a thread.
 */
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { runners, works } from "./beside.ts";
import { Context, type Caller } from "./context.ts";
import { Refusal } from "./errors.ts";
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

/** Nothing at all when the work has to write: then it is done here. */
export interface Reply {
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

const MOST_THREADS = 3;
const IDLE = 30 * 60_000;
const LARGE = 64 * 1024 * 1024;

const tooMuch = () => new Refusal(413, "TOO_LARGE", "São dados demais para uma vez só. Escolha um período menor ou outro filtro.");

export class Readers {
  private readonly store: Store;
  private readonly origin: string;
  private readonly from: number;
  private readonly threads = new Set<Worker>();
  /** Threads without work, and what ends them. */
  private readonly idle = new Map<Worker, NodeJS.Timeout>();
  private readonly waiting: ((thread: Worker) => void)[] = [];

  constructor(store: Store, { origin, from = LARGE }: { origin: string; from?: number }) {
    this.store = store;
    this.origin = origin;
    this.from = from;
    // The first page that people open asks for sums: it needn't wait until a thread has read all rules.
    if (this.isWorthIt) this.give(this.start());
    runners.set(store, {
      work: async (work, context, input) => (this.isWorthIt ? this.told({ work, input, caller: context.caller }) : works.get(work)!(context, input)),
      call: ({ body, ...call }, { caller }, here) => this.answer({ ...call, body: body as JsonObject, texts: {}, caller }, here, false),
    });
  }

  private get isWorthIt(): boolean {
    return this.store.bytes >= this.from;
  }

  /**
   * What a thread answers, or what `here` does where none is worth it. A call that is not known to read much begins here;
   * if it does after all, a thread begins it anew.
   */
  async answer<T>(question: Call & { caller: Caller }, here: () => Promise<T>, isLong = true): Promise<T | Uint8Array> {
    if (question.caller.requestId || !this.isWorthIt) return here();
    try {
      if (!isLong) return await this.store.sparing(here);
    } catch (error) {
      if (!(error instanceof TooMuch)) throw error;
    }
    return ((await this.told(question)) as Uint8Array | undefined) ?? here();
  }

  private async told(question: Question): Promise<unknown> {
    const { answer, mails = [], refusal, fault } = await this.ask(question);
    if (refusal) throw new Refusal(refusal.status, refusal.code, refusal.message, refusal.details, refusal.more);
    if (fault) throw new Error(fault);
    if (mails.length) sendMail(new Context(this.store, question.caller), ...mails);
    return answer;
  }

  private async ask(question: Question): Promise<Reply> {
    const thread = await this.take();
    try {
      thread.postMessage(question);
      const [reply] = (await once(thread, "message")) as [Reply];
      if (reply.isFull) await this.end(thread);
      return reply;
    } catch (error) {
      await this.end(thread);
      throw (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY" ? tooMuch() : error;
    } finally {
      this.give(thread);
    }
  }

  private take(): Worker | Promise<Worker> {
    const [thread] = this.idle.keys();
    if (!thread) return this.threads.size < MOST_THREADS ? this.start() : new Promise((resolve) => this.waiting.push(resolve));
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
    const next = this.waiting.shift();
    if (next) next(isOver ? this.start() : thread);
    else if (!isOver) this.idle.set(thread, setTimeout(() => void this.end(thread), IDLE).unref());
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
