// All checks: types, lint and unit tests side by side, then the journeys in a real browser.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "./chromium.js";
import { Failure, generate, install, main, node, run, runAside } from "./project.js";

const checks = [
  ["Types of the client", "scripts/types.js"],
  ["Types of the gateway", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "gateway"],
  ["Types of the journeys", "node_modules/typescript/bin/tsc", "--noEmit", "-p", "e2e"],
  ["Format", "scripts/format.js", "--check"],
  ["Lint", "node_modules/eslint/bin/eslint.js", ".", "--max-warnings", "0"],
  ["Unit tests", "node_modules/vitest/vitest.mjs", "run"],
  ["The built client", "--input-type=module", "--eval", 'import { build } from "./scripts/project.js"; build();'],
];

const FEW = 5;
/** Each has a server and a browser of its own: one for every core would keep all of them waiting. */
const SIDE_BY_SIDE = Math.ceil(availableParallelism() * 0.6);

/** Whether all journeys work. On a busy machine one may run out of time: a few are tried once more, by themselves. */
function journeysWork(browser) {
  const folder = mkdtempSync(join(tmpdir(), "orbiva-journeys-"));
  const failures = join(folder, "failed");
  const reporters = [
    "--test-reporter=spec",
    "--test-reporter-destination=stdout",
    "--test-reporter=./scripts/failedFiles.js",
    `--test-reporter-destination=${failures}`,
  ];
  const work = (files, workers) => {
    const args = [
      "--disable-warning=ExperimentalWarning",
      "--test",
      `--test-concurrency=${workers}`,
      "--test-timeout=180000",
      ...reporters,
    ];
    try {
      run(node, [...args, ...files], { env: { ORBIVA_CHROMIUM: browser }, what: "The journeys" });
      return true;
    } catch (error) {
      if (error instanceof Failure) return false;
      throw error;
    }
  };
  try {
    if (work(["e2e/*.test.ts"], SIDE_BY_SIDE)) return true;
    const failed = readFileSync(failures, "utf8").split("\n").filter(Boolean);
    if (failed.length === 0 || failed.length > FEW) return false;
    console.log(`\nOnce more, by themselves: ${failed.join(", ")}`);
    return work(failed, 1);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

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
  if (!failed.includes("The built client") && !journeysWork(browser)) failed.push("The journeys");
  if (failed.length) throw new Failure(`\nFailed: ${failed.join(", ")}.`);
  console.log("\nEverything passed.");
});
