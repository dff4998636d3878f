/** Plays numbered weeks or companies in several processes: the file that asks for it runs in each of them, with `--worker`. */
import { fork } from "node:child_process";
import { availableParallelism } from "node:os";

/** In a worker: plays the numbers it gets, one by one. */
export function work<Played>(play: (seed: number) => Promise<Played>): void {
  process.on("message", (seed: number) => void play(seed).then((played) => process.send!({ seed, played })));
  process.send!("ready");
}

interface Numbers {
  first: number;
  count: number;
  /** How many processes; without it as many as the machine has cores. */
  cores?: string;
}

/** `file` is the one that calls `work`. */
export async function playAll<Played>(
  file: string,
  { first, count, cores }: Numbers,
  note: (played: Played, seed: number) => void,
  args: readonly string[] = [],
): Promise<void> {
  let next = first;
  const most = Math.min(count, Number(cores ?? availableParallelism()));
  const workers = Array.from({ length: most }, () => fork(file, ["--worker", ...args]));
  process.on("SIGINT", () => workers.forEach((worker) => worker.kill()));
  const ends = workers.map(
    (worker) =>
      new Promise<void>((resolve) => {
        worker.on("message", (answer: { seed: number; played: Played } | "ready") => {
          if (answer !== "ready") note(answer.played, answer.seed);
          if (next < first + count) worker.send(next++);
          else worker.kill();
        });
        worker.on("exit", (code) => {
          // One that broke off has left its number unplayed.
          if (code) process.exitCode = code;
          resolve();
        });
      }),
  );
  await Promise.all(ends);
}
