// The journeys in a real browser: `node scripts/journeys.js [files]`, all of them without names.
import { availableParallelism, totalmem } from "node:os";
import { startVitest } from "vitest/node";
import { build, Failure, journeyEnvironment, main } from "./project.js";

const FEW = 5;
/** Each worker has a server and a browser. */
const MEMORY_FOR_ONE = 1.2e9;
/** Each worker keeps more than one core busy. */
const SIDE_BY_SIDE = Math.max(
  1,
  Math.min(Math.ceil(availableParallelism() * 0.75), Math.floor(totalmem() / MEMORY_FOR_ONE)),
);

/** The files in which something failed. */
async function work(files, maxWorkers) {
  const runner = await startVitest("test", files, { config: "e2e/vitest.config.ts", watch: false, maxWorkers });
  const failed = runner.state.getFailedFilepaths();
  const isBroken = runner.state.getUnhandledErrors().length > 0;
  await runner.close();
  if (isBroken && !failed.length) throw new Failure("The journeys could not run.");
  return failed;
}

main(async () => {
  Object.assign(process.env, journeyEnvironment);
  await build();
  let failed = await work(process.argv.slice(2), SIDE_BY_SIDE);
  // On a busy machine a file may time out: retry a few failed ones by themselves.
  if (failed.length && failed.length <= FEW) {
    console.log(`\nOnce more, by themselves: ${failed.join(", ")}`);
    failed = await work(failed, 1);
  }
  // The retry succeeded: the run has not failed.
  process.exitCode = 0;
  if (failed.length) throw new Failure(`Failed: ${failed.join(", ")}`);
});
