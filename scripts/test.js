// All checks: types, lint and unit tests side by side, then the journeys in a real browser.
import { availableParallelism } from "node:os";
import { chromium } from "./chromium.js";
import { Failure, generate, install, main, node, run, runAside } from "./project.js";

const checks = [
  ["Types of the client", "node_modules/vue-tsc/bin/vue-tsc.js", "--noEmit"],
  ["Types of the gateway", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "gateway"],
  ["Types of the journeys", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "e2e"],
  ["Lint", "node_modules/eslint/bin/eslint.js", ".", "--max-warnings", "0"],
  ["Unit tests", "node_modules/vitest/vitest.mjs", "run"],
  ["The built client", "--input-type=module", "--eval", 'import { build } from "./scripts/project.js"; build();'],
];

main(async () => {
  install();
  generate();
  const browser = chromium();
  const results = await Promise.all(
    checks.map(async ([what, ...args]) => {
      const { status, output } = await runAside(node, args);
      console.log(`\n── ${what}: ${status === 0 ? "ok" : "failed"}\n${output}`);
      return status === 0 ? [] : [what];
    }),
  );
  const failed = results.flat();
  if (!failed.includes("The built client")) {
    const args = ["--disable-warning=ExperimentalWarning", "--test", `--test-concurrency=${availableParallelism()}`, "--test-timeout=180000"];
    try {
      run(node, [...args, "e2e/*.test.ts"], { env: { ORBIVA_CHROMIUM: browser }, what: "The journeys" });
    } catch (error) {
      if (!(error instanceof Failure)) throw error;
      failed.push("The journeys");
    }
  }
  if (failed.length) throw new Failure(`\nFailed: ${failed.join(", ")}.`);
  console.log("\nEverything passed.");
});
