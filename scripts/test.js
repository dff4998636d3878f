// All checks: the journeys in a real browser as soon as the client is built, and beside them types, lint and unit tests.
import { availableParallelism, totalmem } from "node:os";
import { chromium, headlessShell } from "./chromium.js";
import { Failure, testEnvironment, generate, install, main, node, runAside } from "./project.js";

/** Those of a row go one after the other: all at once they need more memory than many machines have. */
const checks = [
  [["Unit tests", "node_modules/vitest/vitest.mjs", "run"]],
  [
    ["Types of the client", "scripts/types.js"],
    ["Lint", "node_modules/eslint/bin/eslint.js", ".", "--max-warnings", "0"],
    ["Types of the journeys", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "e2e"],
  ],
  [
    ["Types of the gateway", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "gateway"],
    ["Format", "scripts/format.js", "--check"],
  ],
];
/** For each core, so that the journeys have room beside the checks. */
const MEMORY_FOR_BOTH = 2.5e9;

const preparations = [
  ["The built client", "--input-type=module", "--eval", 'import { build } from "./scripts/project.js"; await build();'],
  [
    "The data of the journeys",
    "--disable-warning=ExperimentalWarning",
    "--input-type=module",
    "--eval",
    'import { prepareSamples } from "./gateway/testData.ts"; await prepareSamples();',
  ],
];

/** The names of those that failed. */
async function workInRow(row) {
  const failed = [];
  for (const [what, ...args] of row) {
    const { status, output } = await runAside(node, args, { env: testEnvironment });
    console.log(`\n── ${what}: ${status === 0 ? "ok" : "failed"}\n${output}`);
    if (status !== 0) failed.push(what);
  }
  return failed;
}
const work = async (rows) => (await Promise.all(rows.map(workInRow))).flat();

async function journeysWork(browser, shell = "") {
  const failed = await work(preparations.map((one) => [one]));
  if (failed.length) return failed;
  const { status } = await runAside(node, ["--disable-warning=ExperimentalWarning", "scripts/journeys.js"], {
    env: { ...testEnvironment, ORBIVA_CHROMIUM: browser, ORBIVA_HEADLESS_SHELL: shell },
    isShown: true,
  });
  return status === 0 ? [] : ["The journeys"];
}

main(async () => {
  install();
  await generate();
  const [browser, shell] = [chromium(), headlessShell()];
  const checking = work(checks);
  if (totalmem() / availableParallelism() < MEMORY_FOR_BOTH) await checking;
  const failed = (await Promise.all([journeysWork(browser, shell), checking])).flat();
  if (failed.length) throw new Failure(`\nFailed: ${failed.join(", ")}.`);
  console.log("\nEverything passed.");
});
