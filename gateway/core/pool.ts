/** A thread pool whose queue is fair: users take turns, so that one with many requests holds up others for a single one at most. */
import type { Worker } from "node:worker_threads";

/** The work exceeded its time limit. */
export class TookTooLong extends Error {}

export interface Terms {
  /** The user whose turn the work takes. */
  user?: string;
  /** Work of one group never takes all threads: the last one is left for others. */
  group?: string;
  /** Time limit, after which the thread is ended. */
  seconds: number;
  /** Answers questions of the thread while it works. */
  help?: (need: unknown) => unknown;
}

interface Job<Question, Reply> extends Terms {
  question: Question;
  done: (reply: Reply) => void;
  failed: (error: unknown) => void;
}

/** A question of a thread during its work; the answer is sent as `{ given }`, or as `{ failure }`. */
export interface Need {
  need: unknown;
}
const isNeed = (message: unknown): message is Need =>
  typeof message === "object" && message !== null && "need" in message;

interface PoolOptions<Reply> {
  start: () => Worker;
  most: number;
  /** How many threads one group may have. */
  mostOfGroup: number;
  /** Idle threads end after `idle` milliseconds, except for `stay` of them. */
  idle: number;
  stay?: number;
  /** Whether the thread should be replaced after this reply, such as for its use of memory. */
  isWorn?: (reply: Reply) => boolean;
}

const closing = () => new Error("The gateway is closing.");

export class Pool<Question, Reply> {
  private readonly options: PoolOptions<Reply>;
  private readonly threads = new Set<Worker>();
  /** Idle threads, with the timers that end them. */
  private readonly idle = new Map<Worker, NodeJS.Timeout>();
  private waiting: Job<Question, Reply>[] = [];
  private readonly running = new Map<string, number>();
  /** When each waiting user was last served. */
  private readonly served = new Map<string, number>();
  private turn = 0;
  private isClosed = false;

  constructor(options: PoolOptions<Reply>) {
    this.options = options;
  }

  /** Starts a thread before the first request. */
  warm(): void {
    this.rest(this.start());
  }

  ask(question: Question, terms: Terms): Promise<Reply> {
    return new Promise((done, failed) => {
      if (this.isClosed) return failed(closing());
      this.waiting.push({ ...terms, question, done, failed });
      this.next();
    });
  }

  private mayRun({ group }: Terms): boolean {
    return !group || (this.running.get(group) ?? 0) < this.options.mostOfGroup;
  }

  /** Chooses the next piece of work: that of the user who was served longest ago. */
  private choose(): Job<Question, Reply> | undefined {
    let chosen: Job<Question, Reply> | undefined;
    const lastOf = ({ user = "" }: Terms) => this.served.get(user) ?? 0;
    for (const job of this.waiting) if (this.mayRun(job) && (!chosen || lastOf(job) < lastOf(chosen))) chosen = job;
    return chosen;
  }

  private next(): void {
    while (this.idle.size || this.threads.size < this.options.most) {
      const job = this.choose();
      if (!job) break;
      this.waiting = this.waiting.filter((other) => other !== job);
      const [thread = this.start()] = this.idle.keys();
      clearTimeout(this.idle.get(thread));
      this.idle.delete(thread);
      void this.run(job, thread);
    }
    if (!this.waiting.length && this.idle.size === this.threads.size) this.served.clear();
  }

  private async run(job: Job<Question, Reply>, thread: Worker): Promise<void> {
    const { user = "", group = "" } = job;
    const count = (more: number) => this.running.set(group, (this.running.get(group) ?? 0) + more);
    this.served.set(user, ++this.turn);
    count(1);
    try {
      const reply = await this.answer(job, thread);
      if (this.options.isWorn?.(reply)) await this.end(thread);
      job.done(reply);
    } catch (error) {
      await this.end(thread);
      job.failed(error);
    }
    count(-1);
    if (this.threads.has(thread)) this.rest(thread);
    this.next();
  }

  private answer({ question, seconds, help }: Job<Question, Reply>, thread: Worker): Promise<Reply> {
    return new Promise((resolve, reject) => {
      const hear = async (message: Reply | Need) => {
        if (!isNeed(message)) return settle(() => resolve(message));
        try {
          thread.postMessage({ given: await help?.(message.need) });
        } catch (error) {
          settle(() => reject(error));
        }
      };
      const fail = (error: unknown) => settle(() => reject(error));
      const leave = () => fail(new Error("A thread has ended in the middle of its work."));
      const limit = setTimeout(() => fail(new TookTooLong()), seconds * 1000);
      const settle = (end: () => void) => {
        clearTimeout(limit);
        thread.off("message", hear).off("error", fail).off("exit", leave);
        end();
      };
      thread.on("message", hear).on("error", fail).on("exit", leave);
      thread.postMessage(question);
    });
  }

  private start(): Worker {
    const thread = this.options.start();
    this.threads.add(thread);
    // An idle thread that fails is removed from the pool.
    thread.on("error", (error) => {
      if (!this.idle.has(thread)) return;
      console.error(error);
      void this.end(thread);
    });
    return thread;
  }

  private rest(thread: Worker): void {
    const { idle, stay = 0 } = this.options;
    const leave = () => void (this.threads.size > stay && this.end(thread));
    this.idle.set(thread, setTimeout(leave, idle).unref());
  }

  private async end(thread: Worker): Promise<void> {
    clearTimeout(this.idle.get(thread));
    this.idle.delete(thread);
    this.threads.delete(thread);
    await thread.terminate();
  }

  async close(): Promise<void> {
    this.isClosed = true;
    for (const { failed } of this.waiting.splice(0)) failed(closing());
    await Promise.all([...this.threads].map((thread) => this.end(thread)));
  }
}
