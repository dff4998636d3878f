// The journeys in a real browser: `node scripts/journeys.js [files]`, all of them without names.
import { readdirSync, statSync } from "node:fs";
import { availableParallelism, totalmem } from "node:os";
import { join } from "node:path";
import { run } from "node:test";
import { spec } from "node:test/reporters";
import { build, Failure, main, root, testEnvironment } from "./project.js";

const FEW = 5;
/** A journey has a server and a browser of its own. */
const MEMORY_FOR_ONE = 1.2e9;
/** Each keeps more than one core busy. */
const SIDE_BY_SIDE = Math.max(
  1,
  Math.min(Math.ceil(availableParallelism() * 0.75), Math.floor(totalmem() / MEMORY_FOR_ONE)),
);

/** The longest files first: nobody waits for one that begins when all others have ended. */
const allFiles = () =>
  readdirSync(join(root, "e2e"))
    .filter((name) => name.endsWith(".test.ts"))
    .map((name) => join(root, "e2e", name))
    .sort((one, other) => statSync(other).size - statSync(one).size);

/** The files in which something failed. */
async function work(files, concurrency) {
  const failed = new Set();
  const events = run({ files, concurrency, timeout: 400_000, execArgv: ["--disable-warning=ExperimentalWarning"] });
  events.on("test:fail", ({ file, name }) => failed.add(file ?? name));
  const report = events.compose(spec);
  for await (const text of report) process.stdout.write(text);
  return [...failed];
}

main(async () => {
  Object.assign(process.env, testEnvironment);
  await build();
  const named = process.argv.slice(2);
  let failed = await work(named.length ? named : allFiles(), SIDE_BY_SIDE);
  // On a busy machine one may run out of time: a few are tried once more, by themselves.
  if (failed.length && failed.length <= FEW) {
    console.log(`\nOnce more, by themselves: ${failed.join(", ")}`);
    failed = await work(failed, 1);
  }
  if (failed.length) throw new Failure(`Failed: ${failed.join(", ")}`);
});
