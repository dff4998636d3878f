/**
 * Plays random weeks on all cores: `npm run weeks`.
 *
 *   --weeks 500   how many; without it 2000
 *   --cores 4     how many processes
 *   --seed 17     only the week with this number, such as one that went wrong
 *   --first 5000  the number of the first week
 *   --steps sell,payAtTill  only weeks of these steps, such as new ones
 */
import { fork, type ChildProcess } from "node:child_process";
import { availableParallelism } from "node:os";
import { parseArgs } from "node:util";
import { allSteps } from "./story.ts";
import { playWeek, type Week } from "./weeks.ts";

const [text, list] = [{ type: "string" }, { type: "boolean" }] as const;
const { values } = parseArgs({
  options: { weeks: text, cores: text, seed: text, first: text, steps: text, worker: list },
});
const first = Number(values.seed ?? values.first ?? 1);
const weeks = values.seed ? 1 : Number(values.weeks ?? 2000);
const steps = values.steps?.split(",");
const cores = Math.min(weeks, Number(values.cores ?? availableParallelism()));

/** Plays the weeks whose numbers it gets, one by one. */
function work(): void {
  process.on("message", (seed: number) => void playWeek(seed, steps).then((week) => process.send!(week)));
  process.send!("ready");
}

async function lead(): Promise<void> {
  const begun = performance.now();
  const taken = new Map([...(await allSteps()).keys()].map((name) => [name, 0]));
  const stories = new Set<string>();
  let [next, passed, wrong] = [first, 0, 0];

  const note = (seed: number, week: Week) => {
    for (const name of week.taken) taken.set(name, (taken.get(name) ?? 0) + 1);
    if (!week.fault) return void passed++;
    wrong++;
    // The same story is told once, whatever its numbers are.
    const kind = week.fault.replace(/\d+/g, "");
    if (!stories.has(kind)) console.log(`\n${week.fault}\nAgain: npm run weeks -- --seed ${seed}`);
    stories.add(kind);
  };
  const play = (worker: ChildProcess) =>
    new Promise<void>((resolve) => {
      let seed = 0;
      worker.on("message", (answer: Week | "ready") => {
        if (answer !== "ready") note(seed, answer);
        if (next >= first + weeks) return void worker.kill();
        worker.send((seed = next++));
      });
      worker.on("exit", () => resolve());
    });
  const workers = Array.from({ length: cores }, () =>
    fork(import.meta.filename, ["--worker", ...(steps ? ["--steps", steps.join()] : [])]),
  );
  process.on("SIGINT", () => workers.forEach((worker) => worker.kill()));
  await Promise.all(workers.map(play));

  const minutes = (performance.now() - begun) / 60_000;
  console.log(
    `\n${passed} weeks passed, ${wrong} went wrong, in ${minutes.toFixed(1)} minutes. Steps that were taken:`,
  );
  for (const [name, times] of [...taken].toSorted(([, a], [, b]) => b - a))
    console.log(String(times).padStart(8), name);
  process.exitCode = wrong ? 1 : 0;
}

if (values.worker) work();
else await lead();
