/**
 * Runs calls that read much, such as a report over all sales, in threads, so that tills need not wait for them, and their
 * memory is freed afterwards. Small companies need none: their reports are quick.
 */
import { Worker } from "node:worker_threads";
import { runners, works } from "./threads.ts";
import { Context, senderOf, type Caller } from "./context.ts";
import { Refusal } from "./errors.ts";
import { once as workOnce } from "./once.ts";
import { sendMail, type Mail } from "./outbox.ts";
import { Pool, TookTooLong } from "./pool.ts";
import type { JsonObject } from "./protoJson.ts";
import { TooMuch, type Store } from "./store.ts";
import { countTaken, type TakenAlong } from "./takenAlong.ts";
import { Workshop } from "./workshop.ts";

export interface Call {
  verb: string;
  path: string;
  body: JsonObject;
  texts: JsonObject;
}

/** Work for a thread: a whole call, or a function of `threads.ts`. */
export type Question = (Call | { work: string; input: unknown }) & {
  /** The caller, whose permission was checked already. */
  caller: Caller;
};

/** What others hear of it. */
interface Told {
  /** Mails that the main thread sends, such as a report. */
  mails: Mail[];
  /** Customers' data that the caller takes along. */
  taken: TakenAlong[];
}

export interface Reply extends Partial<Told> {
  /** The work has to write, and is done again in the main thread. */
  mustWrite?: boolean;
  /** The result; for a call, JSON. */
  answer?: unknown;
  refusal?: Pick<Refusal, "status" | "code" | "message" | "details" | "more">;
  /** An internal fault, for the log. */
  fault?: string;
  /** The thread uses so much memory that it should be replaced. */
  isFull?: boolean;
}

/**
 * How much a call reads: "much" for minutes, such as a report; "search" for a moment, the whole index of a large register;
 * "page" starts in the main thread, and moves to another one if it reads too much.
 */
export type Reading = "much" | "search" | "page";

const MOST_THREADS = 3;
/** Threads for reports; one is left for searches, which tills need. */
const MOST_REPORTS = MOST_THREADS - 1;
/** Time limit of a report in seconds. */
const MOST_SECONDS = 600;
const IDLE = 30 * 60_000;
/** A company that has just begun has 46 MB. With 6 more, a list of all customers would hold up everybody for 0.2 s. */
const LARGE = 52 * 1024 * 1024;

const tooMuch = () =>
  new Refusal(413, "TOO_LARGE", "São dados demais para uma vez só. Escolha um período menor ou outro filtro.");

export class Readers {
  private readonly store: Store;
  private readonly from: number;
  private readonly workshop = new Workshop();
  private readonly pool: Pool<Question, Reply>;

  constructor(store: Store, { origin, from = LARGE }: { origin: string; from?: number }) {
    this.store = store;
    this.from = from;
    this.pool = new Pool<Question, Reply>({
      start: () =>
        new Worker(new URL("./readerThread.ts", import.meta.url), {
          workerData: { folder: store.folder, origin },
          // Node's default is much larger, and mostly unused.
          resourceLimits: { maxYoungGenerationSizeMb: 32 },
        }),
      most: MOST_THREADS,
      mostOfGroup: MOST_REPORTS,
      idle: IDLE,
      // Keep one thread, since a new one has to load all rules first.
      stay: 1,
      isWorn: ({ isFull = false }) => isFull,
    });
    // Start a thread now, since the first page that people open asks for sums.
    if (this.isWorthIt) this.pool.warm();
    runners.set(store, {
      work: async (work, context, input) => {
        const here = () => works.get(work)!(context, input);
        return this.isWorthIt
          ? this.told({ work, input, caller: { ...context.caller, requestId: undefined } }, here, "much")
          : here();
      },
      aside: (task, { caller }, help) => this.workshop.run(task, senderOf(caller), help),
      call: ({ body, ...call }, { caller }, here) =>
        this.answer({ ...call, body: body as JsonObject, texts: {}, caller }, here, "page"),
    });
  }

  private get isWorthIt(): boolean {
    return this.store.bytes >= this.from;
  }

  /** Answers a call from a thread, or by `here` if the company is small. */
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
    // Calls that only read need no idempotency key in the thread; one that has to write is done here with its key.
    const { caller, path, body } = question;
    const tell = (told: Told) => {
      const context = new Context(this.store, caller);
      const run = () => (this.tell(context, told), {});
      if (!caller.requestId) return run();
      return workOnce(context, { content: [path, body], run, mayWait: false, finish: (answer) => answer });
    };
    const asked = { ...question, caller: { ...caller, requestId: undefined } };
    return (await this.told(asked, here, reading, tell)) as T | Uint8Array;
  }

  private async told(
    question: Question,
    here: () => unknown,
    reading: Reading,
    tell = (told: Told): unknown => this.tell(new Context(this.store, question.caller), told),
  ): Promise<unknown> {
    const { mustWrite, answer, mails = [], taken = [], refusal, fault } = await this.ask(question, reading);
    if (mustWrite) return here();
    if (refusal) throw new Refusal(refusal.status, refusal.code, refusal.message, refusal.details, refusal.more);
    if (fault) throw new Error(fault);
    if (mails.length || taken.length) await tell({ mails, taken });
    return answer;
  }

  private tell(context: Context, { mails, taken }: Told): void {
    if (mails.length) sendMail(context, ...mails);
    for (const one of taken) countTaken(context, one);
  }

  private async ask(question: Question, reading: Reading): Promise<Reply> {
    const group = reading === "much" ? "reports" : "";
    try {
      return await this.pool.ask(question, { user: senderOf(question.caller), group, seconds: MOST_SECONDS });
    } catch (error) {
      const isTooMuch =
        error instanceof TookTooLong || (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY";
      throw isTooMuch ? tooMuch() : error;
    }
  }

  async close(): Promise<void> {
    await Promise.all([this.pool.close(), this.workshop.close()]);
  }
}
