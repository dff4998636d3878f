import { globSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vitest/config";

const root = fileURLToPath(new URL("..", import.meta.url));
const files = globSync("e2e/*.test.ts", { cwd: root });
/** They give the gateway rules that hold for them alone. */
const alone = files.filter((name) => /^rule\(/m.test(readFileSync(root + name, "utf8")));

export default defineConfig({
  root,
  test: {
    testTimeout: 400_000,
    hookTimeout: 400_000,
    execArgv: ["--disable-warning=ExperimentalWarning"],
    reporters: ["tree"],
    // Node reads these files as they are.
    experimental: { viteModuleRunner: false },
    projects: [
      // A worker reads the gateway once, for all its files.
      { extends: true, test: { name: "journeys", include: files, exclude: alone, isolate: false } },
      { extends: true, test: { name: "alone", include: alone } },
    ],
  },
});
