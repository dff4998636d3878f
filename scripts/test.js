// All checks: types, lint and unit tests while the client is built, then the journeys in a real browser.
import { chromium, headlessShell } from "./chromium.js";
import { Failure, generate, install, journeyEnvironment, main, node, runAside, testEnvironment } from "./project.js";

/** What reads the files as they are written: it begins before anything is generated. */
const readings = [
  [["Lint", "node_modules/eslint/bin/eslint.js", ".", "--max-warnings", "0"]],
  [["Format", "scripts/format.js", "--check"]],
];
/** The checks of a row go one after the other: all at once they need more memory than many machines have. */
const checks = [
  [["Unit tests", "node_modules/vitest/vitest.mjs", "run"]],
  [["Types of the client", "scripts/types.js"]],
  [
    ["Types of the gateway", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "gateway"],
    ["Types of the journeys", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "e2e"],
  ],
];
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
async function workInRow(row, env) {
  const failed = [];
  for (const [what, ...args] of row) {
    const { status, output } = await runAside(node, args, { env });
    console.log(`\n── ${what}: ${status === 0 ? "ok" : "failed"}\n${output}`);
    if (status !== 0) failed.push(what);
  }
  return failed;
}
const work = async (rows, env = testEnvironment) => (await Promise.all(rows.map((row) => workInRow(row, env)))).flat();

const journeys = async (browser, shell = "") => {
  const { status } = await runAside(node, ["--disable-warning=ExperimentalWarning", "scripts/journeys.js"], {
    env: { ...journeyEnvironment, ORBIVA_CHROMIUM: browser, ORBIVA_HEADLESS_SHELL: shell },
    isShown: true,
  });
  return status === 0 ? [] : ["The journeys"];
};

main(async () => {
  install();
  const isRead = work(readings);
  await generate();
  const [browser, shell] = [chromium(), headlessShell()];
  // Not all at once: beside everything else a journey takes several times as long, and in the end so does the whole.
  const isPreparing = work(
    preparations.map((one) => [one]),
    journeyEnvironment,
  );
  const failed = [...(await work(checks)), ...(await isPreparing), ...(await isRead)];
  const isPrepared = !preparations.some(([what]) => failed.includes(what));
  if (isPrepared) failed.push(...(await journeys(browser, shell)));
  if (failed.length) throw new Failure(`\nFailed: ${failed.join(", ")}.`);
  console.log("\nEverything passed.");
});
