/**
 * Plays random weeks on all cores: `npm run weeks`.
 *
 *   --weeks 500   how many; without it 2000
 *   --cores 4     how many processes
 *   --seed 17     only the week with this number, such as one that went wrong
 *   --first 5000  the number of the first week
 *   --steps sell,payAtTill  only weeks of these steps, such as new ones
 */
import { parseArgs } from "node:util";
import { playAll, work } from "./processes.ts";
import { allSteps } from "./story.ts";
import { playWeek, type Week } from "./weeks.ts";

const [text, list] = [{ type: "string" }, { type: "boolean" }] as const;
const { values } = parseArgs({
  options: { weeks: text, cores: text, seed: text, first: text, steps: text, worker: list },
});
const first = Number(values.seed ?? values.first ?? 1);
const weeks = values.seed ? 1 : Number(values.weeks ?? 2000);
const steps = values.steps?.split(",");

async function lead(): Promise<void> {
  const begun = performance.now();
  const taken = new Map([...(await allSteps()).keys()].map((name) => [name, 0]));
  const stories = new Set<string>();
  let [passed, wrong] = [0, 0];

  const note = (week: Week, seed: number) => {
    for (const name of week.taken) taken.set(name, (taken.get(name) ?? 0) + 1);
    if (!week.fault) return void passed++;
    wrong++;
    // The same story is told once, whatever its numbers are.
    const kind = week.fault.replace(/\d+/g, "");
    if (!stories.has(kind)) console.log(`\n${week.fault}\nAgain: npm run weeks -- --seed ${seed}`);
    stories.add(kind);
  };
  const args = steps ? ["--steps", steps.join()] : [];
  await playAll(import.meta.filename, { first, count: weeks, cores: values.cores }, note, args);

  const minutes = (performance.now() - begun) / 60_000;
  console.log(
    `\n${passed} weeks passed, ${wrong} went wrong, in ${minutes.toFixed(1)} minutes. Steps that were taken:`,
  );
  for (const [name, times] of [...taken].toSorted(([, a], [, b]) => b - a))
    console.log(String(times).padStart(8), name);
  if (wrong) process.exitCode = 1;
}

if (values.worker) work((seed) => playWeek(seed, steps));
else await lead();
