// All checks: the journeys in a real browser as soon as the client is built, and beside them types, lint and unit tests.
import { chromium, headlessShell } from "./chromium.js";
import { Failure, gatewayEnvironment, generate, install, main, node, runAside } from "./project.js";

const checks = [
  ["Unit tests", "node_modules/vitest/vitest.mjs", "run"],
  ["Types of the client", "scripts/types.js"],
  ["Types of the gateway", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "gateway"],
  ["Types of the journeys", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "e2e"],
  ["Lint", "node_modules/eslint/bin/eslint.js", ".", "--max-warnings", "0"],
  ["Format", "scripts/format.js", "--check"],
];
const preparations = [
  ["The built client", "--input-type=module", "--eval", 'import { build } from "./scripts/project.js"; build();'],
  [
    "The data of the journeys",
    "--disable-warning=ExperimentalWarning",
    "--input-type=module",
    "--eval",
    'import { prepareSamples } from "./gateway/testData.ts"; await prepareSamples();',
  ],
];

/** The names of those that failed. */
async function work(list) {
  const results = await Promise.all(
    list.map(async ([what, ...args]) => {
      const { status, output } = await runAside(node, args, { env: gatewayEnvironment });
      console.log(`\n── ${what}: ${status === 0 ? "ok" : "failed"}\n${output}`);
      return status === 0 ? [] : [what];
    }),
  );
  return results.flat();
}

async function journeysWork(browser, shell = "") {
  const failed = await work(preparations);
  if (failed.length) return failed;
  const { status } = await runAside(node, ["--disable-warning=ExperimentalWarning", "scripts/journeys.js"], {
    env: { ...gatewayEnvironment, ORBIVA_CHROMIUM: browser, ORBIVA_HEADLESS_SHELL: shell },
    isShown: true,
  });
  return status === 0 ? [] : ["The journeys"];
}

main(async () => {
  install();
  generate();
  const [browser, shell] = [chromium(), headlessShell()];
  const failed = (await Promise.all([journeysWork(browser, shell), work(checks)])).flat();
  if (failed.length) throw new Failure(`\nFailed: ${failed.join(", ")}.`);
  console.log("\nEverything passed.");
});
