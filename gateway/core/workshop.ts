/** Worker threads for pure functions, such as drawing. They load no records, and start within half a second. */
import { Worker } from "node:worker_threads";
import { invalid, Refusal } from "./errors.ts";
import { Pool, TookTooLong } from "./pool.ts";

/** The function to run, and its input. */
export interface Task {
  file: string;
  name: string;
  input: unknown;
}

export interface Made {
  result?: unknown;
  /** Why the input cannot be used, for the user. */
  unfit?: { message: string; field?: string };
  fault?: string;
}

const MOST_THREADS = 3;
const MOST_SECONDS = 60;
const IDLE = 5 * 60_000;

const tooMuch = () =>
  new Refusal(413, "TOO_LARGE", "Isto é grande ou complicado demais para ser feito de uma vez. Divida-o em partes.");

export class Workshop {
  private readonly pool = new Pool<Task, Made>({
    start: () =>
      new Worker(new URL("./workshopThread.ts", import.meta.url), {
        resourceLimits: { maxYoungGenerationSizeMb: 32, maxOldGenerationSizeMb: 512 },
      }),
    most: MOST_THREADS,
    // One thread at a time for each user.
    mostOfGroup: 1,
    idle: IDLE,
  });

  async run(task: Task, user: string, help?: (need: unknown) => unknown): Promise<unknown> {
    const { result, unfit, fault } = await this.pool
      .ask(task, { user, group: `of ${user}`, seconds: MOST_SECONDS, help })
      .catch((error: unknown) => {
        const isTooMuch =
          error instanceof TookTooLong || (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY";
        throw isTooMuch ? tooMuch() : error;
      });
    if (unfit) throw invalid(unfit.message, unfit.field);
    if (fault) throw new Error(fault);
    return result;
  }

  close(): Promise<void> {
    return this.pool.close();
  }
}
